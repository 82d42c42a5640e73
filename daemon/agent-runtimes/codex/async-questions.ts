import type { Question, QuestionnaireAnswer } from '#shared/agent/requests.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import { optionalText } from '#shared/core/outside-values.ts'
import type { NativeTurnSink } from '../session/driver.ts'
import { nativeQuestions } from '../session/native-questions.ts'
import { type Params } from './protocol.ts'

/** The questions that Codex posts as messages of one turn, without waiting. An answer steers the turn. */
export class AsyncQuestions {
  readonly #sink: NativeTurnSink
  readonly #signal: AbortSignal
  readonly #steer: (text: string) => Promise<void>
  /** Every question by item id, with the delivery of its answer once there is one. */
  readonly #deliveries = new Map<string, Promise<void> | undefined>()
  /** The message text of each question whose card is open. */
  readonly #unanswered = new Map<string, string | undefined>()

  /** `signal` closes the cards. */
  constructor(sink: NativeTurnSink, signal: AbortSignal, steer: (text: string) => Promise<void>) {
    this.#sink = sink
    this.#signal = signal
    this.#steer = steer
  }

  has(itemId: string): boolean {
    return this.#deliveries.has(itemId)
  }

  /** Returns whether the item is such a question, in which case it must not be shown as a message. */
  showAsyncQuestion(itemId: string, item: Params): boolean {
    if (item.type !== 'agentMessage') return false
    if (this.has(itemId)) return true
    const questions = item.delivery === 'async' ? readQuestions(item.questions) : undefined
    if (!questions) return false
    this.#deliveries.set(itemId, undefined)
    this.#unanswered.set(itemId, optionalText(item.text))
    void this.#showCard(itemId, questions)
    return true
  }

  async delivered(): Promise<void> {
    await Promise.allSettled(this.#deliveries.values().filter((delivery) => delivery !== undefined))
  }

  /** Keeps the unanswered questions readable in the chat. */
  showUnanswered() {
    for (const itemId of this.#unanswered.keys()) this.#showMessage(itemId)
  }

  async #showCard(itemId: string, questions: Question[]) {
    const deliver = (answers: QuestionnaireAnswer[]) => {
      const delivery = this.#deliver(itemId, questions, answers)
      this.#deliveries.set(itemId, delivery)
      return delivery
    }
    try {
      const { cancelled } = await this.#sink.requestUserInput(
        { questions, blocking: false },
        { callId: itemId, signal: this.#signal, allowAutomatic: false, deliver },
      )
      if (cancelled) this.#showMessage(itemId)
    } catch (error) {
      if (this.#unanswered.has(itemId)) this.#sink.error?.(errorMessage(error))
      this.#showMessage(itemId)
    }
  }

  async #deliver(itemId: string, questions: Question[], answers: QuestionnaireAnswer[]) {
    const replies = answers.map(({ questionId, label }) => ({
      question: questions.find(({ id }) => id === questionId)?.prompt,
      answer: label,
    }))
    await this.#steer(JSON.stringify(replies))
    this.#unanswered.delete(itemId)
  }

  #showMessage(itemId: string) {
    const text = this.#unanswered.get(itemId)
    if (this.#unanswered.delete(itemId)) this.#sink.textDone(itemId, text)
  }
}

function readQuestions(value: unknown): Question[] | undefined {
  try {
    return nativeQuestions(value, 'codex-async').questions
  } catch {
    return undefined // what no card can ask, such as a secret, stays a plain message
  }
}
