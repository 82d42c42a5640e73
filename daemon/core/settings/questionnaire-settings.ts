/*
 * Keeps the delay for questions in a JSON file and answers from memory once it is read. Reading
 * and changing both go through `get`, which loads the file; until then, or when the file is
 * unusable, the delay counts as 0.
 */
import { join } from 'node:path'
import Type from 'typebox'
import { QUESTION_DELAYS, type QuestionSettings } from '#shared/core/api.ts'
import { SettingsFile } from './settings-file.ts'

const DelaySeconds = Type.Enum(QUESTION_DELAYS)
const QuestionnaireSettings = Type.Object(
  { version: Type.Literal(1), delaySeconds: DelaySeconds },
  { additionalProperties: false },
)

export class QuestionnaireSettingsStore {
  #file: SettingsFile<typeof QuestionnaireSettings>
  /**
   * Without this flag `seconds` would give the initial 180 before the file was read, even if the
   * file says 0.
   */
  #isLoaded = false

  constructor(dataDirectory: string) {
    this.#file = new SettingsFile({
      path: join(dataDirectory, 'questionnaire-settings.json'),
      schema: QuestionnaireSettings,
      initial: { version: 1, delaySeconds: 180 },
      label: 'Question settings',
      compact: true,
    })
  }

  /** The loaded delay. Until a usable file has been read, nothing is answered automatically. */
  get seconds(): number {
    return this.#isLoaded && !this.#file.problem ? this.#file.value.delaySeconds : 0
  }

  async get(): Promise<QuestionSettings> {
    await this.#file.load()
    this.#isLoaded = true
    const { problem } = this.#file
    return { delaySeconds: this.seconds, ...(problem && { problem }) }
  }

  async set(seconds: number): Promise<{ delaySeconds: number }> {
    const delaySeconds = QUESTION_DELAYS.find((delay) => delay === seconds)
    await this.get()
    // With an unusable file this check is skipped, so that `update` rejects with the file's
    // problem instead. It does so before it runs the change, so an undefined delay is never
    // written.
    if (delaySeconds === undefined && !this.#file.problem) throw new Error('Invalid question timeout')
    await this.#file.update((settings) => ({ ...settings, delaySeconds: delaySeconds! }))
    return { delaySeconds: this.seconds }
  }
}
