import { readFile } from 'node:fs/promises'
import { basename } from 'node:path'
import type { Static, TObject } from 'typebox'
import { jsonCheck, type JsonCheck } from '#shared/core/json-check.ts'
import { writeFileAtomic } from '../files/atomic-file.ts'
import { isMissing } from '../files/if-missing.ts'

/** A settings file that this version can't read. It is left as it is, and changes are refused until it is mended. */
export class SettingsFileError extends Error {
  statusCode = 409
}

interface SettingsFileOptions<Schema extends TObject> {
  path: string
  /** Must have `version`; a newer version of the file fails the check and is kept untouched. */
  schema: Schema
  /** The settings before any file exists. */
  initial: Static<Schema>
  /** What the file holds, for the sentence shown to the person: "Network settings". */
  label: string
  mode?: number
  /** One line without indentation. */
  compact?: boolean
}

/** One JSON file of settings with one writer: read once, answered from memory, written whole. */
export class SettingsFile<Schema extends TObject> {
  #options: SettingsFileOptions<Schema>
  #check: JsonCheck<Static<Schema>>
  #value: Static<Schema>
  #loading: Promise<void> | undefined
  #tail: Promise<unknown> = Promise.resolve()
  /** Why the file can't be used, as a sentence; `undefined` when it is fine. */
  problem: string | undefined

  constructor(options: SettingsFileOptions<Schema>) {
    this.#options = options
    this.#check = jsonCheck(options.schema)
    this.#value = options.initial
  }

  /** Reads the file once. A damaged one becomes `problem`; it never fails the caller. */
  load(): Promise<void> {
    return (this.#loading ??= this.#read())
  }

  /** The current settings, from memory. */
  get value(): Static<Schema> {
    return this.#value
  }

  /** Applies a change and writes the file. Changes are serialized. */
  update(
    change: (value: Static<Schema>) => Static<Schema> | Promise<Static<Schema>>,
  ): Promise<Static<Schema>> {
    const result = this.#tail.then(async () => {
      await this.load()
      if (this.problem) throw new SettingsFileError(this.problem)
      const next = await change(this.#value)
      const { path, mode, compact } = this.#options
      await writeFileAtomic(path, `${JSON.stringify(next, null, compact ? undefined : 2)}\n`, { mode })
      this.#value = next
      return next
    })
    this.#tail = result.catch(() => {})
    return result
  }

  async #read() {
    const { path, label } = this.#options
    try {
      const { value, problem } = this.#check(JSON.parse(await readFile(path, 'utf8')))
      if (problem !== undefined) throw new Error(problem)
      this.#value = value
    } catch (error) {
      if (isMissing(error)) return
      this.problem = `${label} cannot be read. Fix or remove ${basename(path)} before changing them.`
    }
  }
}
