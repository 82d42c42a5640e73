import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'
import { stripVTControlCharacters } from 'node:util'
import { outputDecoder } from '../../core/processes/output-decoder.ts'

/** How much of the end of a program's output is kept. */
const MAX_ERROR_OUTPUT = 8192
/** How long an ended program's output may still be on its way. */
const OUTPUT_WAIT = 500
/** A chunk this large means that the program is flooding its output; its pipe is then paused to spare the service. */
const FLOOD_LENGTH = 32 * 1024
const FLOOD_PAUSE = 25
const PAGE_ADDRESS = /\b(?:Local|Loopback):?\s+(http:\/\/(?:localhost|127\.0\.0\.1|\[::1\]):\d+)/
/** "http://localhost:3000", "listening on port 3000", "listening on *:3000" */
const NAMED_PORT =
  /(?:http:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\]):|\b(?:on|at|port):? \*?:?)(\d{4,5})\b/gi
const TAKEN_PORT = /\balready\b|\bin use\b|EADDRINUSE/i
/** Node names the port once more, in a line of its own below the stack. */
const REFUSED_PORT = /\bEADDRINUSE\b.*:(\d+)/g
/** Vite, Next.js, Astro and Nuxt serve a folder only once. A second server names the first one, and ends. */
const EARLIER_SERVER =
  /\banother (\S+) dev (?:process for this project|server is already running)\b(?:.*\n){0,2}?.*?(http:\/\/(?:localhost|127\.0\.0\.1|\[::1\]):\d+)(?:(?:.*\n){1,2}?.*?\bDir: +(.*\S))?/i

/** The end of what programs wrote, without their colours. */
export class OutputTail {
  #text = ''

  add(text: string) {
    // Keeps twice the limit, since colour codes are stripped later.
    this.#text = (this.#text + text).slice(-2 * MAX_ERROR_OUTPUT)
  }

  toString() {
    return stripVTControlCharacters(this.#text).slice(-MAX_ERROR_OUTPUT)
  }
}

/** A program that runs for a project, with what it wrote and how it ended. */
export class ProjectProgram {
  #output = new OutputTail()
  /** Why it couldn't run. */
  error: Error | undefined
  /** The signal or code with which it ended. */
  exit: string | undefined
  readonly ended: Promise<void>

  constructor(child: ChildProcess, log: (text: string) => void) {
    for (const stream of [child.stdout, child.stderr]) {
      const decode = outputDecoder()
      stream?.on('data', (bytes: Buffer) => {
        const text = decode(bytes)
        this.#output.add(text)
        log(text)
        if (text.length < FLOOD_LENGTH) return
        stream.pause()
        setTimeout(() => stream.resume(), FLOOD_PAUSE)
      })
    }
    child.on('error', () => {}) // `ended` tells of it
    const closed = once(child, 'close')
    const exited = once(child, 'exit').then(() => delay(OUTPUT_WAIT, undefined, { ref: false }))
    this.ended = Promise.race([closed, exited]).then(
      () => void (this.exit = String(child.signalCode ?? child.exitCode ?? 'unknown')),
      (error: Error) => void (this.error = error),
    )
  }

  get isRunning(): boolean {
    return this.error === undefined && this.exit === undefined
  }

  /** Where it says that it serves its page, in the way of the usual development servers. */
  get printedAddress(): string | undefined {
    return PAGE_ADDRESS.exec(this.#output.toString())?.[1]
  }

  /** The server that it gives way to. Some tools say which folder that one serves. */
  get earlierServer(): { tool: string; address: string; folder?: string } | undefined {
    const [, tool, address, folder] = EARLIER_SERVER.exec(this.#output.toString()) ?? []
    return tool && address ? { tool, address, ...(folder && { folder }) } : undefined
  }

  /** The ports of this computer that it names: where it listens, but maybe also those of servers that it uses. */
  get namedPorts(): Set<string> {
    if (this.earlierServer) return new Set()
    const output = this.#output.toString()
    const usable = output.split('\n').filter((line) => !TAKEN_PORT.test(line))
    return portsIn(usable.join('\n'), NAMED_PORT).difference(portsIn(output, REFUSED_PORT))
  }

  /** The message, followed by the program's last output. */
  withOutput(message: string): string {
    return [message, this.#output.toString().trim()].filter(Boolean).join('\n\n')
  }
}

function portsIn(text: string, pattern: RegExp): Set<string> {
  return new Set(Array.from(text.matchAll(pattern), ([, port]) => port!))
}
