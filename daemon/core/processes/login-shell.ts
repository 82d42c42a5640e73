import { runProgram } from './run-program.ts'

const LOGIN_SHELL_TIMEOUT = 4000
const MARKER = '__BRIVALTO_PATH__'
const MARKED = new RegExp(`${MARKER}(.*)${MARKER}`)

/** The PATH that the person's shell sets up. An application opened from the Dock inherits only the system's. */
export async function readLoginShellPath(
  home: string,
  { SHELL, USER }: Record<string, string | undefined>,
  timeoutMs = LOGIN_SHELL_TIMEOUT,
): Promise<string | undefined> {
  const shell = SHELL || '/bin/zsh'
  // The markers set the value apart from whatever the startup scripts print.
  const command = `printf '%s%s%s' '${MARKER}' "$PATH" '${MARKER}'`
  const env = { HOME: home, USER, SHELL: shell, TERM: 'dumb' }
  const { stdout } = await runProgram(shell, ['-ilc', command], { env, timeoutMs, until: MARKED })
  return MARKED.exec(stdout)?.[1] || undefined
}
