import type { ChildProcess } from 'node:child_process'
import type { Socket } from 'node:net'
import type { Readable } from 'node:stream'
import { fileURLToPath } from 'node:url'
import { errorMessage } from '#shared/core/error-message.ts'
import { shortened } from '#shared/core/text-start.ts'
import {
  HOST_CHANNEL_FD,
  HOST_MESSAGE_MAX_CHARS,
  isHostMessage,
  type HostMessage,
  type ServiceMessage,
} from '#shared/plugins/host/extension-host-protocol.ts'
import { LineReader } from '../../../core/processes/line-reader.ts'
import { terminateProjectProcess } from '../../../core/processes/process-lifecycle.ts'
import { projectProcessEnvironment } from '../../../core/processes/project-environment.ts'
import { startNodeWithChannel } from '../../../core/processes/project-process.ts'
import { settlesWithin } from '../../../core/settles-within.ts'

const LOG_LINES = 50
/** The largest honest message is a model request with eight images. */
const MESSAGE_MAX_BYTES = 64 * 1024 * 1024
const UNREAD_MAX_BYTES = 256 * 1024 * 1024
const OUTPUT_LINE_MAX_BYTES = 64 * 1024
/** How long the messages that a host sent just before its exit may take to arrive. */
const LAST_MESSAGES_WAIT = 200
const DROPPED_FLAG = /^--(?:watch|inspect|debug|max[-_]old[-_]space[-_]size)/

export const defaultHostEntry = fileURLToPath(
  new URL('../process/extension-host-process.ts', import.meta.url),
)

export interface HostProgram {
  hostEntry: string
  maxHeapMb: number
  /** How long a host has to answer a cancel, or to exit when asked, before it is killed. */
  cancelGraceMs: number
  /** The service's own. */
  environment: NodeJS.ProcessEnv
}

interface Listener {
  message(message: HostMessage): void
  /** Called once. The reason is a signal's name, an exit code or a start error's message. */
  gone(reason: string): void
}

/**
 * A host's process. The channel is a plain pipe, not Node's own: that one throws an uncaught exception in the service
 * when plugin code writes something to it that isn't JSON.
 */
export class HostChild {
  /** The last lines of its standard output and error. */
  readonly log: string[] = []
  #child: ChildProcess
  #channel: Socket | undefined
  #exited = Promise.withResolvers<string>()

  constructor(program: HostProgram, project: string | undefined, listener: Listener) {
    const flags = hostExecArgv(process.execArgv, program.maxHeapMb)
    const env = { ...projectProcessEnvironment(program.environment), ELECTRON_RUN_AS_NODE: '1' }
    // The folder is no working folder: the flags may name modules relative to the application.
    const args = [...flags, program.hostEntry, ...(project === undefined ? [] : ['--project', project])]
    const child = startNodeWithChannel(args, { env })
    this.#child = child
    child.on('error', (error) => {
      this.note(`Extension host error: ${error.message}`)
      if (child.pid === undefined) this.#exited.resolve(error.message)
    })
    child.once('exit', (code, signal) => this.#exited.resolve(signal ?? String(code)))

    const channelClosed = child.pid === undefined ? Promise.resolve() : this.#read(listener)
    // A host leaves when it loses its channel. One that doesn't could never be reached again.
    void channelClosed.then(async () => {
      if (!(await this.exitsWithin(program.cancelGraceMs))) await this.terminate()
    })
    void this.#exited.promise.then(async (reason) => {
      await settlesWithin(channelClosed, LAST_MESSAGES_WAIT)
      listener.gone(reason)
    })
  }

  get pid(): number | undefined {
    return this.#child.pid
  }

  get hasExited(): boolean {
    return this.#child.exitCode !== null || this.#child.signalCode !== null
  }

  get connected(): boolean {
    return this.#channel?.writable ?? false
  }

  /** Throws when the channel is closed, or JSON can't carry the message. */
  send(message: ServiceMessage) {
    if (!this.#channel?.writable) throw new Error('not connected')
    this.#channel.write(`${JSON.stringify(message)}\n`)
    // A host that asks without ever reading the answers would fill the service's memory.
    if (this.#channel.writableLength > UNREAD_MAX_BYTES) this.#channel.destroy()
  }

  exitsWithin(milliseconds: number): Promise<boolean> {
    return settlesWithin(this.#exited.promise, milliseconds)
  }

  /** Also ends what plugins started, which may outlive the process. */
  async terminate(): Promise<void> {
    await terminateProjectProcess(this.#child).catch((error: unknown) => this.note(errorMessage(error)))
  }

  note(line: string) {
    if (line === '') return
    this.log.push(shortened(line, HOST_MESSAGE_MAX_CHARS))
    if (this.log.length > LOG_LINES) this.log.shift()
  }

  #read(listener: Listener) {
    const channel = this.#child.stdio[HOST_CHANNEL_FD] as Socket
    this.#channel = channel
    for (const output of [this.#child.stdout!, this.#child.stderr!])
      readLines(output, OUTPUT_LINE_MAX_BYTES, (line) => this.note(line))
    readLines(channel, MESSAGE_MAX_BYTES, (line) => {
      // Spares a flood of junk the cost of a parse error per line.
      if (!line.startsWith('{') || !line.endsWith('}')) return
      try {
        const message: unknown = JSON.parse(line)
        if (isHostMessage(message)) listener.message(message)
      } catch {
        // A bad message fails at most its own request, by its time limit.
      }
    })
    return new Promise<void>((resolve) => channel.once('close', () => resolve()))
  }
}

/** The service's own flags, without those for watching, debugging and the heap. */
export function hostExecArgv(own: string[], maxHeapMb: number): string[] {
  const isDropped = (flag = '') => DROPPED_FLAG.test(flag)
  const kept = own.filter((flag, index) => !isDropped(flag.startsWith('-') ? flag : own[index - 1]))
  return [...kept, `--max-old-space-size=${maxHeapMb}`]
}

/** Reads one chunk per turn of the event loop and drops over-long lines, so that a flood can't stall the service. */
function readLines(stream: Readable, maxLineBytes: number, onLine: (line: string) => void) {
  let reader = new LineReader(onLine)
  stream.on('data', (chunk: Buffer) => {
    reader.push(chunk)
    if (reader.pendingBytes > maxLineBytes) reader = new LineReader(onLine)
    stream.pause()
    setImmediate(() => stream.resume())
  })
  stream.on('end', () => reader.end())
  stream.on('error', () => {}) // the process's exit tells what happened
}
