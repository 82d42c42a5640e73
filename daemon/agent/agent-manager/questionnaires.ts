/*
 * Puts an agent's questions to the person and keeps the asking call pending until a reply is
 * there. `ask` ties a question to the running turn, enters it in the table of open requests, shows
 * it as a live item and returns a promise. An answer, the countdown, an abort of the asker's
 * signal or the end of the run then all meet in `#finish`, which takes the entry out of the table,
 * completes the item and resolves that promise. Closing goes another way: it empties the table and
 * rejects the promises.
 */
import type { QuestionnaireAnswer, QuestionnaireReply, QuestionnaireRequest } from '#shared/agent/requests.ts'
import type { UserInputRequestItem } from '#shared/agent/turns.ts'
import { conversationKey } from '../conversation-key.ts'
import { USER_INPUT_ENTRY } from '../conversations/conversation-items.ts'
import type { LiveItems } from '../live-items/index.ts'
import {
  questionnaireAnswers,
  questionnaireItemId,
  shownQuestions,
  validateQuestionnaire,
  type AnswerEntry,
} from '../messages/questionnaire.ts'
import type { ActiveTurn } from './active-turn.ts'
import type { LiveState } from './live-state.ts'
import { onAbort, OpenRequests } from './open-requests.ts'
import { AgentRefusal, CLOSING } from './refusal.ts'
import type { SessionPool } from './session-pool.ts'

export interface AskOptions {
  /** Stores question and answers in the session file. The built-in tool doesn't need this: its call is stored anyway. */
  persist?: boolean
  /** Hands the answers to an agent that goes on working; the question closes once they arrived. */
  deliver?(answers: QuestionnaireAnswer[]): Promise<void>
  /**
   * Only an explicit `false` turns the automatic answer off; leaving it out allows one.
   */
  allowAutomatic?: boolean
}

interface Waiting {
  turn: ActiveTurn
  item: UserInputRequestItem
  reply: PromiseWithResolvers<QuestionnaireReply>
  options: AskOptions
  /**
   * True while `deliver` runs, so that a second answer is refused instead of being delivered
   * twice.
   */
  delivering: boolean
  timer?: NodeJS.Timeout
  unlisten: () => void
}

const INACTIVE = 'Questionnaire is no longer active'

/** Questions that the agent put to the person, until they are answered or their run is over. */
export class Questionnaires {
  readonly #state: LiveState
  readonly #sessions: SessionPool
  readonly #items: LiveItems
  readonly #timeoutSeconds: () => number
  readonly #waiting = new OpenRequests<Waiting>()

  constructor(state: LiveState, sessions: SessionPool, items: LiveItems, timeoutSeconds: () => number) {
    this.#state = state
    this.#sessions = sessions
    this.#items = items
    this.#timeoutSeconds = timeoutSeconds
  }

  async ask(
    projectId: string,
    conversationId: string,
    toolCallId: string,
    request: QuestionnaireRequest,
    { signal, ...options }: AskOptions & { signal?: AbortSignal } = {},
  ): Promise<QuestionnaireReply> {
    // From here to the entry in the table there is no `await`, so the turn that was checked can't
    // be closed in between.
    const key = conversationKey(projectId, conversationId)
    const turn = this.#state.turns.get(key)
    if (turn?.status !== 'running' || turn.ended)
      throw new AgentRefusal('No active turn can receive questions')
    // A signal that has already aborted fires no further event, so the listener added below would
    // miss it and the question would stay open.
    signal?.throwIfAborted()
    validateQuestionnaire(request.questions)

    // If a question with tool call id `a` is still open, this one becomes `a:` plus a UUID, so it
    // doesn't overwrite the first in the table.
    const requestId = this.#waiting.freeId(key, toolCallId)
    const questions = shownQuestions(request.questions)
    // In milliseconds: a setting of 30 gives 30000, and 0 leaves `recommended` undefined, so no
    // timer starts.
    const delay = this.#timeoutSeconds() * 1000
    const recommended =
      delay > 0 && options.allowAutomatic !== false ? recommendedAnswers(questions) : undefined
    const waiting: Waiting = {
      turn,
      item: {
        id: questionnaireItemId(turn.turnId, requestId),
        turnId: turn.turnId,
        type: 'userInputRequest',
        requestId,
        status: 'inProgress',
        ...(request.blocking === false && { blocking: false }),
        ...(recommended && { autoAnswerAt: Date.now() + delay }),
        questions,
      },
      reply: Promise.withResolvers(),
      options,
      delivering: false,
      unlisten: onAbort(signal, () => this.#finish(key, waiting, { cancelled: true, answers: [] })),
    }
    // Entered before the item is shown, so that an answer to the shown item finds its request.
    this.#waiting.add(key, waiting)
    if (recommended) {
      waiting.timer = setTimeout(() => {
        if (this.#state.turns.get(key) !== turn || turn.ended) return
        this.#finish(key, waiting, {
          cancelled: false,
          answers: questionnaireAnswers(questions, recommended),
          autoAnswered: true,
        })
      }, delay)
    }
    this.#items.startItem(turn, waiting.item)
    return waiting.reply.promise
  }

  /** Stops the countdown to the automatic answer, because the person has begun to answer. */
  hold(projectId: string, conversationId: string, requestId: string) {
    this.#hold(this.#get(conversationKey(projectId, conversationId), requestId))
  }

  holdAll() {
    for (const waiting of this.#waiting.all()) this.#hold(waiting)
  }

  async answer(
    projectId: string,
    conversationId: string,
    requestId: string,
    entries: readonly AnswerEntry[],
    cancelled: boolean,
  ): Promise<void> {
    const key = conversationKey(projectId, conversationId)
    const waiting = this.#get(key, requestId)
    // Cancelling is refused during a delivery too, since this check comes before `cancelled` is
    // looked at.
    if (waiting.delivering) throw new AgentRefusal('The answer is being sent')
    const answers = cancelled ? [] : questionnaireAnswers(waiting.item.questions, entries)
    if (!cancelled && waiting.options.deliver) {
      waiting.delivering = true
      try {
        await waiting.options.deliver(answers)
      } finally {
        // Also reset when `deliver` throws: the question is then still in the table and can be
        // answered again.
        waiting.delivering = false
      }
    }
    // During the wait for `deliver` an abort or the end of the run may have closed the question;
    // the caller then gets the refusal.
    if (!this.#finish(key, waiting, { cancelled, answers })) throw new AgentRefusal(INACTIVE)
  }

  /** Cancels the open questionnaires of a run that has ended. */
  cancelAll(key: string) {
    for (const waiting of this.#waiting.of(key)) this.#finish(key, waiting, { cancelled: true, answers: [] })
  }

  close() {
    for (const { timer, reply } of this.#waiting.takeAll()) {
      clearTimeout(timer)
      reply.reject(new AgentRefusal(CLOSING))
    }
  }

  #get(key: string, requestId: string): Waiting {
    const waiting = this.#waiting.get(key, requestId)
    if (!waiting || !this.#state.turns.has(key)) throw new AgentRefusal(INACTIVE)
    return waiting
  }

  #hold(waiting: Waiting) {
    clearTimeout(waiting.timer)
    // Without a countdown, or on a second hold, there is nothing to change and no update goes out.
    if (waiting.item.autoAnswerAt === undefined) return
    const { autoAnswerAt: _, ...item } = waiting.item
    // Stored as well as sent, because `#finish` builds the completed item from it.
    waiting.item = item
    this.#items.updateItem(waiting.turn, item)
  }

  /** The only way a questionnaire ends. Returns false when it has already ended. */
  #finish(key: string, waiting: Waiting, reply: QuestionnaireReply): boolean {
    // The table gives up an entry once, so of several endings that compete the first one wins and
    // the later ones change nothing.
    if (!this.#waiting.take(key, waiting)) return false
    clearTimeout(waiting.timer)

    const { autoAnswerAt: _, ...asked } = waiting.item
    const item: UserInputRequestItem = {
      ...asked,
      status: reply.cancelled ? 'cancelled' : 'completed',
      answers: reply.answers,
      ...(reply.autoAnswered && { autoAnswered: true }),
    }
    // When no session is loaded for the conversation, nothing is written, but the question still
    // completes.
    if (waiting.options.persist)
      this.#sessions
        .loaded(key)
        ?.session.sessionManager.appendCustomEntry(USER_INPUT_ENTRY, { version: 1, item })
    this.#items.completeItem(waiting.turn, item)
    waiting.reply.resolve(reply)
    return true
  }
}

/** One answer per question, when each has exactly one recommended choice. */
function recommendedAnswers(questions: UserInputRequestItem['questions']): AnswerEntry[] | undefined {
  // A multi-select question yields no answer, even with a recommended option.
  const answers = questions.flatMap(({ id, options, multiSelect }) => {
    const choice = options.find(({ recommended }) => recommended)
    return choice && !multiSelect ? [{ questionId: id, value: choice.value }] : []
  })
  // All or nothing: with two questions of which one has a recommendation, one answer stands
  // against two questions, so there is no automatic reply.
  return answers.length === questions.length ? answers : undefined
}
