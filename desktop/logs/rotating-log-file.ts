import { appendFileSync, mkdirSync } from 'node:fs'
import { mkdir, open, rm, type FileHandle } from 'node:fs/promises'
import { join } from 'node:path'
import type { LogRedactor } from '#shared/core/redaction/log-redaction.ts'
import { replaceFile } from '../../daemon/core/files/atomic-file.ts'
import { LineBuffer } from './line-buffer.ts'

const MAX_BYTES = 5 * 1024 * 1024
const MAX_FILES = 3

interface LogFileOptions {
  directory: string
  name: string
  redact?: LogRedactor
  now?: () => Date
  maxBytes?: number
  /** The current file and its older ones. */
  maxFiles?: number
}

/**
 * A text log that is written in the background and keeps its last few files. When it can't be written it switches
 * itself off: a full disk must not end the application.
 */
export class RotatingLogFile {
  readonly path: string
  #options: LogFileOptions
  #ownLines = this.stream()
  #waiting: Buffer[] = []
  #drain: Promise<void> | undefined
  #file: FileHandle | undefined
  #size = 0
  #hasFailed = false

  constructor(options: LogFileOptions) {
    this.#options = options
    this.path = this.#pathOf(0)
  }

  line(text: string) {
    if (this.#hasFailed) return
    const { redact, now = () => new Date() } = this.#options
    const time = now().toISOString()
    const lines = (redact?.(text) ?? text).split(/\r?\n/)
    this.#waiting.push(Buffer.from(lines.map((line) => `${time} ${line}\n`).join('')))
    // Deferred, so that a `flushSync` right after this call still finds the line.
    this.#drain ??= Promise.resolve().then(() => this.#write())
  }

  write(chunk: string | Uint8Array) {
    this.#ownLines.write(chunk)
  }

  /** A line buffer for one source, so that partial lines of different sources never mix. */
  stream(): LineBuffer {
    return new LineBuffer((text) => this.line(text))
  }

  flush() {
    this.#ownLines.flush()
  }

  async idle(): Promise<void> {
    while (this.#drain) await this.#drain
  }

  /** For a process that is about to end. */
  flushSync() {
    this.flush()
    if (this.#hasFailed || this.#waiting.length === 0) return
    try {
      mkdirSync(this.#options.directory, { recursive: true, mode: 0o700 })
      appendFileSync(this.path, Buffer.concat(this.#waiting.splice(0)), { mode: 0o600 })
    } catch {
      // There is nowhere left to report this.
    }
  }

  async close(): Promise<void> {
    this.flush()
    await this.idle()
    await this.#closeFile()
  }

  async #write() {
    try {
      while (this.#waiting.length > 0) await this.#writeEntries(this.#waiting.splice(0))
    } catch {
      this.#hasFailed = true
      this.#waiting = []
      await this.#closeFile().catch(() => {})
    } finally {
      this.#drain = undefined
    }
  }

  async #writeEntries(entries: Buffer[]) {
    const { maxBytes = MAX_BYTES } = this.#options
    let collected: Buffer[] = []
    let length = 0
    const append = async () => {
      if (length > 0) await this.#file!.appendFile(Buffer.concat(collected, length))
      this.#size += length
      collected = []
      length = 0
    }
    for (const entry of entries) {
      if (!this.#file) await this.#open()
      const filled = this.#size + length
      if (filled > 0 && filled + entry.length > maxBytes) {
        await append()
        await this.#rotate()
      }
      collected.push(entry)
      length += entry.length
    }
    await append()
  }

  async #open() {
    await mkdir(this.#options.directory, { recursive: true, mode: 0o700 })
    this.#file = await open(this.path, 'a', 0o600)
    this.#size = (await this.#file.stat()).size
  }

  async #rotate() {
    await this.#closeFile() // Windows can't rename an open file
    const last = Math.max(1, this.#options.maxFiles ?? MAX_FILES) - 1
    await rm(this.#pathOf(last), { force: true })
    for (let number = last - 1; number >= 0; number--) {
      await replaceFile(this.#pathOf(number), this.#pathOf(number + 1)).catch((error) => {
        if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
      })
    }
    await this.#open()
  }

  async #closeFile() {
    const file = this.#file
    this.#file = undefined
    await file?.close()
  }

  #pathOf(number: number) {
    const { directory, name } = this.#options
    return join(directory, number === 0 ? `${name}.log` : `${name}.${number}.log`)
  }
}
