import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** What a process needs to find programs and temporary space; the last five are Windows' own. */
const INHERITED = /^(PATH|TMPDIR|TEMP|TMP|LANG|SYSTEMROOT|SYSTEMDRIVE|WINDIR|COMSPEC|PATHEXT)$/i

/**
 * The environment of a service that a test or a bench starts, with `variables` on top. It must never find the
 * machine's keys, sign-ins, proxy or coding agents, so it gets an empty home folder and an empty agent search path.
 * Dispose of it to remove that folder.
 */
export function isolatedEnvironment(variables: NodeJS.ProcessEnv = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'brivalto-home-'))
  const home = join(folder, 'home')
  mkdirSync(home)
  const environment: NodeJS.ProcessEnv = {
    ...Object.fromEntries(Object.entries(process.env).filter(([name]) => INHERITED.test(name))),
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, 'AppData', 'Roaming'),
    LOCALAPPDATA: join(home, 'AppData', 'Local'),
    BRIVALTO_AGENT_PATH: '',
    BRIVALTO_KEY_STORE: 'file', // never the computer's credential store
    ...variables,
  }
  return {
    environment,
    [Symbol.dispose]: () => rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 }),
  }
}
