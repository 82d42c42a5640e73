import { spawn, type ChildProcess } from 'node:child_process'
import { readFile, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

export interface Report {
  value?: unknown
  error?: string
}

export class SandboxTimeout extends Error {}
/** The message completes the sentence "It …". */
export class SandboxEnded extends Error {}

const ENTRY = fileURLToPath(new URL('sandbox-entry.ts', import.meta.url))
const SDK_FOLDER = fileURLToPath(new URL('../../../game-sdk', import.meta.url))
const HEAP_MEGABYTES = 256
/** Typed arrays live outside the heap, so on Linux the whole process is watched as well. */
const MEMORY_KILOBYTES = 768 * 1024
const MEMORY_POLL = 50
const CPU_SECONDS = 600
/** For Node's own start, which the code under test is not to blame for. */
const START_TIMEOUT = 30_000

/**
 * A child process for a game's code. It writes no file, starts no program and has no variables. It reads only the game,
 * and what links in the game lead to.
 */
export class Sandbox {
  #child: ChildProcess
  #reports: Report[] = []
  #errorOutput = ''
  #isOverMemory = false
  #end: Error | undefined
  #closed = Promise.withResolvers<void>()
  #wake = () => {}

  static async start(task: 'inspect' | 'test', file: string, gameFolder: string, signal?: AbortSignal) {
    const [realFile, realFolder] = await Promise.all([realpath(file), realpath(gameFolder)])
    signal?.throwIfAborted()
    const sandbox = new Sandbox([...nodeOptions(realFolder), ENTRY, task, realFile, realFolder], signal)
    await sandbox.next(START_TIMEOUT).catch(async (cause: unknown) => {
      await sandbox[Symbol.asyncDispose]()
      signal?.throwIfAborted()
      throw new Error(`The process for the rules did not start. ${sandbox.#errorOutput}`.trim(), { cause })
    })
    return sandbox
  }

  private constructor(args: string[], signal: AbortSignal | undefined) {
    const child = spawn(...withCpuLimit(process.execPath, args), {
      env: { ELECTRON_RUN_AS_NODE: '1' },
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
      windowsHide: true,
      killSignal: 'SIGKILL',
      signal,
    })
    this.#child = child
    const watch =
      process.platform === 'linux' ? setInterval(() => void this.#watchMemory(), MEMORY_POLL) : undefined
    child.stderr!.on('data', (chunk) => (this.#errorOutput = (this.#errorOutput + chunk).slice(0, 8000)))
    child.on('message', (report: Report) => {
      this.#reports.push(report)
      this.#wake()
    })
    child.on('error', (error) => (this.#end ??= error))
    child.on('close', (code) => {
      clearInterval(watch)
      this.#end ??= new SandboxEnded(
        this.#isOverMemory || /out of memory|invalid (?:size|table size)/i.test(this.#errorOutput)
          ? 'used too much memory'
          : `ended the process${code === null ? '' : ` with exit code ${code}`}`,
      )
      this.#wake()
      this.#closed.resolve()
    })
  }

  async next(timeout: number): Promise<Report> {
    if (this.#reports.length === 0 && !this.#end) {
      const { promise, resolve } = Promise.withResolvers<void>()
      const timer = setTimeout(resolve, timeout)
      this.#wake = resolve
      await promise
      clearTimeout(timer)
    }
    const report = this.#reports.shift()
    if (report) return report
    throw this.#end ?? new SandboxTimeout()
  }

  async [Symbol.asyncDispose]() {
    this.#child.kill('SIGKILL')
    await this.#closed.promise
  }

  async #watchMemory() {
    const status = await readFile(`/proc/${this.#child.pid}/status`, 'utf8').catch(() => '')
    if (Number(/^VmRSS:\s*(\d+)/m.exec(status)?.[1] ?? 0) <= MEMORY_KILOBYTES) return
    this.#isOverMemory = true
    this.#child.kill('SIGKILL')
  }
}

/** An endless loop never notices that the service was killed, so the system has to end it. */
function withCpuLimit(program: string, args: string[]): [string, string[]] {
  if (process.platform === 'win32') return [program, args]
  // The shell would hand its PWD to the code under test.
  return ['/bin/sh', ['-c', `ulimit -t ${CPU_SECONDS}; unset PWD; exec "$0" "$@"`, program, ...args]]
}

function nodeOptions(gameFolder: string) {
  const readable = [dirname(ENTRY), SDK_FOLDER, gameFolder]
  // A game in a workspace of several packages finds its dependencies further up.
  for (let folder = gameFolder; folder !== dirname(folder); folder = dirname(folder))
    readable.push(join(dirname(folder), 'node_modules'))
  return [
    '--permission',
    ...readable.map((path) => `--allow-fs-read=${path}`),
    '--no-experimental-sqlite', // it opens files past the permission model
    `--max-old-space-size=${HEAP_MEGABYTES}`,
    '--experimental-transform-types',
    '--no-warnings',
  ]
}
