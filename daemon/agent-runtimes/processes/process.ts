import { spawn, type ChildProcess } from 'node:child_process'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { LineReader, MAX_LINE_BYTES } from '../../core/processes/line-reader.ts'
import { registerProjectProcess, terminateProjectProcess } from '../../core/processes/process-lifecycle.ts'
import { settlesWithin } from '../../core/settles-within.ts'
import { launchCommand } from './npm-shim.ts'
import { trackAgentProcess } from './process-recovery.ts'

const STDERR_TAIL = 8000
const FAILURE_LINES = 6
/** How long the streams may stay open after the tool's exit, held by a child that inherited them. */
const STREAMS_GRACE = 1000
const EXIT_REPORT_WAIT = 1000

export interface AgentProcessOptions {
  /** Absolute; started without a shell. */
  binaryPath: string
  args: readonly string[]
  cwd: string
  /** The whole environment: nothing is inherited. */
  env: Record<string, string>
  /** Where the process is recorded for crash recovery. */
  processDirectory?: string
  /** When it throws, the tool is stopped and the reason ends the standard-error tail. */
  onLine?: (line: string) => void
  /** Called once. Code and signal are both `null` when the tool couldn't start. */
  onExit?: (code: number | null, signal: string | null, stderr: string) => void
}

const live = new Set<AgentProcess>()

/** A coding agent's tool, leading a process group of its own. A failed start is reported through `onExit`. */
export class AgentProcess {
  /** `undefined` when the system refused the command line itself. */
  readonly child: ChildProcess | undefined
  readonly #options: AgentProcessOptions
  readonly #exit = Promise.withResolvers<void>()
  #lines: LineReader | undefined
  #stderr = ''
  /** Why the service gave up on the tool. */
  #failure: string | undefined
  #stopping: Promise<void> | undefined

  constructor(options: AgentProcessOptions) {
    this.#options = options
    const { binaryPath, cwd, env, processDirectory } = options
    const { file, args } = launchCommand(binaryPath, options.args, env)
    live.add(this)
    try {
      this.child = spawn(file, args, { cwd, env, windowsHide: true, detached: process.platform !== 'win32' })
    } catch (error) {
      // Node throws some failures, such as E2BIG, instead of emitting them.
      process.nextTick(() => this.#reportFailedStart(error))
      return
    }
    registerProjectProcess(this.child)
    if (processDirectory) trackAgentProcess(processDirectory, this.child)
    this.#follow(this.child)
  }

  get running(): boolean {
    const { child } = this
    return child !== undefined && child.exitCode === null && child.signalCode === null && !child.killed
  }

  /** The end of what the tool wrote to standard error. */
  get stderr(): string {
    return this.#failure === undefined ? this.#stderr : `${this.#stderr}\n${this.#failure}`
  }

  write(message: unknown) {
    if (!this.child && live.has(this)) return // the failed start is about to be reported, with its reason
    const input = this.child?.stdin
    if (!input?.writable) throw new Error('The agent process is not running')
    input.write(`${JSON.stringify(message)}\n`)
  }

  /** Like `write`, but dropped when the tool has gone: answers often settle after an interrupted turn. */
  answer(message: unknown) {
    if (this.running && this.child?.stdin?.writable) this.write(message)
  }

  exited(): Promise<void> {
    return this.#exit.promise
  }

  /** Ends the tool with everything it started. Never rejects. */
  stop(): Promise<void> {
    return (this.#stopping ??= this.#stop())
  }

  async #stop() {
    this.child?.stdin?.end()
    await this.#endTree()
    await settlesWithin(this.#exit.promise, EXIT_REPORT_WAIT)
  }

  async #endTree() {
    if (this.child) await terminateProjectProcess(this.child).catch(() => {})
  }

  #follow(child: ChildProcess) {
    const { onLine } = this.#options
    this.#lines = onLine && new LineReader(onLine)
    child.stdin?.on('error', () => {}) // a vanished tool shows in the exit report
    child.stdout?.on('data', (chunk: Buffer) => this.#read((lines) => lines.push(chunk)))
    child.stdout?.once('end', () => this.#read((lines) => lines.end()))
    child.stderr?.setEncoding('utf8').on('data', (text: string) => {
      this.#stderr = (this.#stderr + text).slice(-STDERR_TAIL)
    })
    child.on('error', (error) => this.#reportFailedStart(error))
    child.once('exit', () => void this.#endLeftovers(child))
    child.once('close', (code, signal) => this.#report(code, signal))
  }

  #read(step: (lines: LineReader) => void) {
    const lines = this.#lines
    if (!lines) return
    try {
      step(lines)
      if (lines.pendingBytes > MAX_LINE_BYTES)
        this.#giveUp(`It sent a message larger than ${MAX_LINE_BYTES / 2 ** 20} MiB.`)
    } catch (error) {
      this.#giveUp(`Brivalto could not handle one of its messages: ${errorMessage(error)}`)
    }
  }

  #giveUp(reason: string) {
    this.#failure = reason
    this.#lines = undefined
    void this.stop()
  }

  /** What the tool started must neither outlive it nor delay its exit report. */
  async #endLeftovers(child: ChildProcess) {
    const isReported = await settlesWithin(this.#exit.promise, STREAMS_GRACE)
    if (isReported && process.platform === 'win32') return // its id may already be another process's
    await this.#endTree()
    if (isReported) return
    await nextTurn() // what is still in the pipes is read first
    this.#read((lines) => lines.end())
    child.stdout?.destroy()
    child.stderr?.destroy()
  }

  #reportFailedStart(error: unknown) {
    this.#failure ??= errorMessage(error)
    this.#report(null, null)
  }

  #report(code: number | null, signal: string | null) {
    if (!live.delete(this)) return
    this.#exit.resolve()
    this.#options.onExit?.(code, signal, this.stderr)
  }
}

/** Stops every tool that still runs. */
export async function stopAgentProcesses(): Promise<void> {
  await Promise.all([...live].map((each) => each.stop()))
}

/** The sentence about a tool that has gone, with its last words. */
export function processFailure(
  name: string,
  code: number | null | undefined,
  signal: string | null | undefined,
  stderr: string,
): string {
  const tail = stderr.trim().split('\n').filter(Boolean).slice(-FAILURE_LINES).join('\n')
  const status = signal ? `was stopped (${signal})` : `exited with code ${code ?? 'unknown'}`
  return tail ? `${name} ${status}: ${tail}` : `${name} ${status}`
}
