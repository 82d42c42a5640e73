// The `brivalto-mcp` command.
import { setTimeout as delay } from 'node:timers/promises'
import { isRecord } from '#shared/core/record.ts'
import { EXTERNAL_MCP_DISABLED_ENV } from '#shared/mcp/external-mcp.ts'
import { ExternalMcpFiles } from './external-mcp-files.ts'
import { ExternalMcpLauncher } from './external-mcp-launcher.ts'
import { startApp } from './start-app.ts'

const LAST_ANSWERS = 1000
const PARSE_ERROR = { code: -32700, message: 'Parse error' }
const INVALID_REQUEST = { code: -32600, message: 'Invalid Request' }

const dataDirectory = option('--data-dir')
if (process.env[EXTERNAL_MCP_DISABLED_ENV] === '1')
  refuse("Brivalto runs this agent itself and already gives it Brivalto's tools.", 1)
else if (!dataDirectory) refuse('Usage: brivalto-mcp --data-dir <Brivalto data folder>', 2)
else await serve(dataDirectory)

async function serve(folder: string) {
  const launcher = new ExternalMcpLauncher({
    files: new ExternalMcpFiles(folder),
    write,
    startApp: () => startApp(folder, option('--app')),
  })
  process.stdout.on('error', () => {}) // the client has gone, and the end of its input follows
  const answers = new Set<Promise<void>>()
  const receive = (line: string) => {
    if (line.trim() === '') return
    let message: unknown
    try {
      message = JSON.parse(line)
    } catch {
      return write({ jsonrpc: '2.0', id: null, error: PARSE_ERROR })
    }
    if (!isRecord(message)) return write({ jsonrpc: '2.0', id: null, error: INVALID_REQUEST })
    const answer = launcher.receive(message).finally(() => answers.delete(answer))
    answers.add(answer)
  }
  // Not `node:readline`, which also splits at U+2028. JSON allows that inside a string.
  let rest = ''
  for await (const chunk of process.stdin.setEncoding('utf8') as AsyncIterable<string>) {
    const [first = '', ...more] = chunk.split('\n')
    rest += first
    for (const next of more) {
      receive(rest)
      rest = next
    }
  }
  receive(rest)
  await launcher.close()
  // A script may close its end at once and still read the answers. A call that waits for the application isn't one.
  await Promise.race([Promise.all(answers), delay(LAST_ANSWERS)])
  process.exit(0)
}

function write(message: object) {
  process.stdout.write(`${JSON.stringify(message)}\n`)
}

function option(name: string): string | undefined {
  const place = process.argv.indexOf(name)
  return place === -1 ? undefined : process.argv[place + 1]
}

function refuse(reason: string, status: number) {
  process.stderr.write(`${reason}\n`)
  process.exitCode = status
}
