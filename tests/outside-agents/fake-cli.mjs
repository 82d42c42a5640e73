// Stands in for the commands of Codex and Claude Code that probes and sign-ins use. `fake-cli.ts` installs it.
import { appendFileSync, readFileSync } from 'node:fs'
import { connect } from 'node:net'
import { createInterface } from 'node:readline'

const [behaviourFile, ...args] = process.argv.slice(2)
/**
 * Read at each start, so a test can change the behaviour between two runs.
 */
const behaviour = JSON.parse(readFileSync(behaviourFile, 'utf8'))
const command = args.join(' ')
/**
 * Written synchronously, so the call is on record even if the process exits right after.
 */
const note = (call, params) =>
  appendFileSync(
    `${behaviourFile}.calls`,
    `${JSON.stringify({ call, params, pid: process.pid, env: process.env })}\n`,
  )
const send = (message) => console.log(JSON.stringify(message))

// Print mode is noted without its other arguments, to give it one fixed name.
note(args[0] === '-p' ? '-p' : command)
// The order matters: version, status and login still answer when `crash` or `relayPort` is set,
// and a crash wins over a relay.
if (command === '--version') console.log(behaviour.version ?? 'tool 2.5.0')
else if (command.endsWith('status')) console.log(behaviour.status ?? '')
else if (command === 'auth login --claudeai') console.log(behaviour.login ?? '')
else if (behaviour.crash) {
  console.error(behaviour.crash)
  process.exit(2)
} else if (behaviour.relayPort) relay(behaviour.relayPort)
else if (command === 'app-server') await serve(answerAsCodex)
else if (args[0] === '-p') await serve(answerAsClaude)

function relay(port) {
  const socket = connect({ host: '127.0.0.1', port, noDelay: true })
  process.stdin.pipe(socket).pipe(process.stdout)
  // Losing the test's socket ends the tool, as a crash would.
  socket.on('error', () => {}).on('close', () => process.exit(3))
}

async function serve(answer) {
  for await (const line of createInterface({ input: process.stdin })) answer(JSON.parse(line))
}

function answerAsCodex({ id, method, params }) {
  note(method, params)
  const answers = {
    initialize: {},
    'config/read': { config: { mcp_servers: { docs: {} } } },
    'thread/start': { thread: { id: 'probe' }, activePermissionProfile: { id: params?.permissions } },
    'model/list': { data: [{ id: 'sol' }] },
    ...behaviour.answers,
  }
  // A cursor becomes part of the key: page `b` of `model/list` is looked up as `model/list b`,
  // which `behaviour.answers` has to supply.
  const result = answers[params?.cursor ? `${method} ${params.cursor}` : method]
  // A message without an id is a notification, so it is noted but gets no answer.
  if (id !== undefined)
    send(result ? { id, result } : { id, error: { code: -32601, message: 'Method not found' } })
}

function answerAsClaude({ request_id, request: { subtype } }) {
  note(subtype)
  // Any subtype but `initialize` falls back to the model list.
  const response =
    behaviour.answers?.[subtype] ??
    (subtype === 'initialize' ? {} : { models: [{ value: 'sonnet', displayName: 'Sonnet' }] })
  send({ type: 'control_response', response: { request_id, subtype: 'success', response } })
}
