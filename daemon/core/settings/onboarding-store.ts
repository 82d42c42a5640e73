import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { jsonCheck } from '#shared/core/json-check.ts'
import { INITIAL_ONBOARDING_STATE, OnboardingState } from '#shared/core/onboarding.ts'
import { writeFileAtomic } from '../files/atomic-file.ts'
import { ifMissing } from '../files/if-missing.ts'
import { KeyedQueue } from '../keyed-queue.ts'

const checkState = jsonCheck(OnboardingState)

/** How far the person has come in the first set-up. A damaged file is written anew by the next step. */
export class OnboardingStore {
  #path: string
  #state = INITIAL_ONBOARDING_STATE
  #writes = new KeyedQueue()
  initialized = false

  constructor(dataDirectory: string) {
    this.#path = join(dataDirectory, 'onboarding.json')
  }

  async load(): Promise<void> {
    const text = await readFile(this.#path, 'utf8').catch(ifMissing(undefined))
    if (text === undefined) return
    const { value, problem } = checkState(withCurrentStep(JSON.parse(text)))
    if (problem !== undefined) throw new Error('Invalid onboarding state')
    this.#state = value
    this.initialized = true
    if (!text.includes(`"${value.step}"`)) await this.#write(value).catch(() => {}) // converted again at the next start
  }

  get(): OnboardingState {
    return { ...this.#state }
  }

  update(status: OnboardingState['status'], step: OnboardingState['step']): Promise<OnboardingState> {
    return this.#writes.run(this.#path, () => this.#write({ version: 1, status, step }))
  }

  /** Writes the state only where there is none. */
  initialize(status: OnboardingState['status'], step: OnboardingState['step']): Promise<OnboardingState> {
    return this.#writes.run(this.#path, () =>
      this.initialized ? this.get() : this.#write({ version: 1, status, step }),
    )
  }

  async #write(state: OnboardingState) {
    await writeFileAtomic(this.#path, `${JSON.stringify(state, null, 2)}\n`)
    this.#state = state
    this.initialized = true
    return this.get()
  }
}

/** An earlier set-up of three steps ended at "media" or "start". Legacy: before beta.5.1. */
function withCurrentStep(state: unknown): unknown {
  const { step } = (state ?? {}) as { step?: unknown }
  return step === 'media' || step === 'start' ? { ...(state as object), step: 'connect' } : state
}
