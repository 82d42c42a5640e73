import { existsSync, readFileSync } from 'node:fs'
import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService } from '../support/test-service.ts'

const PROGRAM = fileURLToPath(new URL('fake-cli.mjs', import.meta.url))

export interface CliBehaviour {
  /** What "--version", the sign-in status command and Claude Code's sign-in print. */
  version?: string
  status?: string
  login?: string
  /** Printed to standard error instead of serving the protocol. */
  crash?: string
  /** Leaves the protocol to whoever listens on this port, and exits with code 3 when they hang up. */
  relayPort?: number
  /** By method ("model/list 2" for the cursor "2") or by control request. `null` refuses the method. */
  answers?: Record<string, unknown>
}

interface CliCall {
  /** A command line, or a request of the protocol. */
  call: string
  params?: unknown
  pid: number
  env: Record<string, string>
}

/** Installs a fake coding-agent tool at `path`. Installing it again updates it. */
export async function installFakeCli(path: string, behaviour: CliBehaviour = {}) {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(`${path}.json`, JSON.stringify(behaviour))
  await writeFile(path, `#!/bin/sh\nexec "${process.execPath}" "${PROGRAM}" "${path}.json" "$@"\n`, {
    mode: 0o755,
  })
  return {
    path,
    calls(name?: string): CliCall[] {
      const log = `${path}.json.calls`
      const lines = existsSync(log) ? readFileSync(log, 'utf8').trim().split('\n') : []
      return lines.map((line) => JSON.parse(line) as CliCall).filter(({ call }) => !name || call === name)
    },
  }
}

/** The real service on a computer that has a signed-in Codex. */
export async function startWithCodex() {
  const home = await temporaryFolder()
  const codex = await installFakeCli(join(home, 'bin/codex'), {
    status: 'Logged in using ChatGPT',
    answers: {
      'account/read': { account: { email: 'jo@example.test' } },
      'account/login/start': { authUrl: 'https://example.test/login' },
    },
  })
  const service = await startTestService({
    environment: { HOME: home, BRIVALTO_AGENT_PATH: join(home, 'bin') },
  })
  return { service, codex, home }
}
