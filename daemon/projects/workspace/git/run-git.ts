import { execFile } from 'node:child_process'

const TIMEOUT = 10_000
const MAX_OUTPUT = 8 * 1024 * 1024

export interface GitOptions {
  timeout?: number
  maxOutput?: number
  /** For git's environment. */
  variables?: Record<string, string>
}

/** Git ended with a failure, or could not be started. */
export class GitError extends Error {
  /** The exit status, or the system's error such as "ENOENT". */
  code: string | number | undefined
  stderr: string

  constructor(message: string, code: string | number | undefined, stderr: string) {
    super(message)
    this.code = code
    this.stderr = stderr
  }
}

const READ_ONLY = [
  'core.fsmonitor=false',
  'core.hooksPath=/dev/null', // even `git diff` writes the index, and then calls a hook
  'safe.bareRepository=explicit', // a folder whose own files look like a repository isn't one
].flatMap((setting) => ['-c', setting])

/** Runs git read-only: no optional locks, no hooks, no file-system monitor, and literal pathspecs. */
export function runGit(
  folder: string,
  args: string[],
  { timeout = TIMEOUT, maxOutput = MAX_OUTPUT, variables = {} }: GitOptions = {},
): Promise<Buffer> {
  const inherited = Object.entries(process.env).filter(([name]) => !name.toUpperCase().startsWith('GIT_'))
  return new Promise((resolve, reject) => {
    const git = execFile(
      'git',
      ['--no-optional-locks', ...READ_ONLY, '-C', folder, ...args],
      {
        env: {
          ...Object.fromEntries(inherited),
          ...variables,
          GIT_LITERAL_PATHSPECS: '1',
          LC_ALL: 'C',
        },
        encoding: 'buffer',
        timeout,
        maxBuffer: maxOutput,
        windowsHide: true,
      },
      (error, stdout, stderr) => {
        if (!error) return resolve(stdout)
        const text = stderr.toString()
        reject(
          new GitError(
            `git ${args[0]} failed: ${text.trim() || error.message}`,
            error.code ?? undefined,
            text,
          ),
        )
      },
    )
    git.stdin?.on('error', () => {}).end()
  })
}
