/*
 * Keeps one JSON file in memory after its first read and writes it whole when it changes. Updates
 * run one after another, so each change function sees the result of the one before. A file that
 * exists but can't be used yields a `problem`, and updates then fail without touching it.
 */
import { readFile } from 'node:fs/promises'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'

export class BrowserStoreError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 400) {
    super(message)
    this.statusCode = statusCode
  }
}

/** A JSON file of version 1, read once. Unlike `SettingsFile` it takes a parser and skips a write that changes nothing. */
export class VersionedFile<Value extends object> {
  #path: string
  #parse: (content: unknown) => Value | undefined
  /**
   * Holds the promise and not its result, so callers that arrive during the first read share it.
   */
  #content: Promise<{ value?: Value; problem?: string }> | undefined
  #updates = new KeyedQueue()

  constructor(path: string, parse: (content: unknown) => Value | undefined) {
    this.#path = path
    this.#parse = parse
  }

  read() {
    return (this.#content ??= this.#load())
  }

  update<Next extends Value | undefined>(change: (current: Value | undefined) => Next): Promise<Next> {
    return this.#updates.run(this.#path, async () => {
      const { value, problem } = await this.read()
      if (problem) throw new BrowserStoreError(`${problem} Fix or remove it to change it.`, 409)
      const next = change(value)
      // Compared by identity: a change function must return the object it was given to skip the
      // write, and a new one to save.
      if (next === undefined || next === value) return next
      await writeFileAtomic(this.#path, `${JSON.stringify({ version: 1, ...next }, null, 2)}\n`)
      // Set after the write has succeeded, so a failed write leaves the former value in place.
      this.#content = Promise.resolve({ value: next })
      return next
    })
  }

  async #load() {
    try {
      const content = parseJson(await readFile(this.#path, 'utf8'))
      // The version is compared first, so the parser doesn't see content such as `{"version":2}`.
      const value = asRecord(content).version === 1 ? this.#parse(content) : undefined
      return value ? { value } : { problem: `${this.#path} isn't a file this version of Brivalto can read.` }
    } catch (error) {
      // A missing file is the normal start: neither value nor problem.
      return isMissing(error) ? {} : { problem: `${this.#path} can't be read.` }
    }
  }
}
