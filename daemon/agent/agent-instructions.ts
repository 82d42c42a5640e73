/*
 * Keeps one text in a JSON file and a copy of it in memory. The first `get`, `problem` or `set`
 * reads the file and later calls share that read, so a change made on disk afterwards isn't
 * noticed. Saves run one after another, and the copy changes only once the file has been written.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import Type from 'typebox'
import { USER_INSTRUCTIONS_MAX_CHARACTERS } from '#shared/agent/agent-instructions.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { writeFileAtomic } from '../core/files/atomic-file.ts'
import { isMissing } from '../core/files/if-missing.ts'

const checkFile = jsonCheck(Type.Object({ version: Type.Literal(1), text: Type.String() }))

export class AgentInstructionsError extends Error {
  statusCode: number

  constructor(message: string, statusCode = 400) {
    super(message)
    this.statusCode = statusCode
  }
}

/** What the person tells every agent in every project. A file that can't be read is never written over. */
export class AgentInstructionsStore {
  #path: string
  #text = ''
  #problem: string | undefined
  #loading: Promise<void> | undefined
  #saves: Promise<unknown> = Promise.resolve()

  constructor(dataDirectory: string) {
    this.#path = join(dataDirectory, 'agent-instructions.json')
  }

  async get(): Promise<string> {
    await this.#load()
    return this.#text
  }

  /** Why the file can't be used, as a sentence. */
  async problem(): Promise<string | undefined> {
    await this.#load()
    return this.#problem
  }

  set(text: string): Promise<string> {
    const saved = this.#saves.then(() => this.#save(text))
    // The chain swallows a failure so that the next save still runs; the caller's `saved` rejects
    // all the same.
    this.#saves = saved.catch(() => {})
    return saved
  }

  async #save(raw: string): Promise<string> {
    await this.#load()
    if (this.#problem)
      throw new AgentInstructionsError(
        `${this.#problem} Fix or remove the file to change your instructions.`,
        409,
      )
    // The optional `\n` makes a `\r\n` pair one line end, not two.
    const text = raw.replace(/\r\n?/g, '\n').trim()
    if (text.length > USER_INSTRUCTIONS_MAX_CHARACTERS)
      throw new AgentInstructionsError(
        `Instructions can be at most ${USER_INSTRUCTIONS_MAX_CHARACTERS} characters.`,
      )
    await writeFileAtomic(this.#path, `${JSON.stringify({ version: 1, text }, null, 2)}\n`)
    this.#text = text
    return text
  }

  #load(): Promise<void> {
    // Keeping the promise, not its result, lets overlapping calls wait for the same read.
    return (this.#loading ??= this.#read())
  }

  async #read() {
    try {
      const content = await readFile(this.#path, 'utf8')
      const stored = checkFile(parseJson(content)).value
      if (stored) this.#text = stored.text
      else this.#problem = `${this.#path} isn't a file this version of Brivalto can read.`
    } catch (error) {
      // A missing file is no problem: the text stays empty and saving is allowed.
      if (!isMissing(error)) this.#problem = `${this.#path} can't be read.`
    }
  }
}
