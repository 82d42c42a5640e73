import { errorMessage } from '#shared/core/error-message.ts'
import { asText, optionalText } from '#shared/core/outside-values.ts'
import { asList, asRecord } from '#shared/core/record.ts'
import type { RpcId } from '../processes/json-rpc-process.ts'
import type { NativeToolResult, NativeTurnOutcome, NativeTurnSink } from '../session/driver.ts'
import { BridgeResults, textResult } from '../session/tool-mapping.ts'
import { vendorFailure } from '../session/vendor-failure.ts'
import { AsyncQuestions } from './async-questions.ts'
import { earliestStart, itemCall, itemOutcome, type SubagentTitle } from './items.ts'
import {
  childItemId,
  codexError,
  codexErrorStatus,
  idOf,
  type Notification,
  type Params,
} from './protocol.ts'
import type { Subagent } from './tasks.ts'
import { TurnUsage, usageReport } from './usage.ts'

/** What a subagent does shows in the turn that it works for; what it says shows in its task. */
const CHILD_ITEMS = new Set<unknown>([
  'commandExecution',
  'fileChange',
  'dynamicToolCall',
  'mcpToolCall',
  'webSearch',
])
/** After one of these, something in the thread, such as a picture, may have every later turn refused, too. */
const REFUSALS = new Set<unknown>(['badRequest', 'cyberPolicy', 'other'])
const RECONNECTING = /^Reconnecting\.\.\. (\d+)\/(\d+)$/

/** What a turn needs of its driver. */
export interface TurnThread {
  titleOf: SubagentTitle
  importImage(item: Params): Promise<NativeToolResult>
  /** Ends the commands of a stopped turn, which Codex lets go on. Never rejects. */
  endCommands(turnId: string): Promise<void>
  /** Adds the person's text to the running turn. */
  steer(turnId: string, text: string): Promise<void>
}

export interface TurnSetup {
  sink: NativeTurnSink
  signal: AbortSignal
  /** A planning turn. */
  readOnly: boolean
  /** A compaction that the person asked for, whose start and end the driver reports itself. */
  isCompaction?: boolean
}

/** One turn of Codex as the conversation shows it: its notifications become calls of the sink. */
export class CodexTurn {
  readonly sink: NativeTurnSink
  readonly signal: AbortSignal
  readonly readOnly: boolean
  /** Closes the turn's cards: aborts when the turn is stopped or ends. */
  readonly inputSignal: AbortSignal
  /** The open question requests. */
  readonly inputRequests = new Map<RpcId, AbortController>()
  readonly bridged = new BridgeResults()
  /** The turns that Codex began by itself and that this one took over. */
  readonly absorbed = new Set<string>()
  id?: string
  /** The notifications that came before the answer to "turn/start"; present only until then. */
  pending?: Notification[]
  /** Codex has reported the turn's end. */
  finishing = false
  /** No longer the driver's current turn. */
  isClosed = false

  readonly #thread: TurnThread
  readonly #isCompaction: boolean
  readonly #identified = Promise.withResolvers<void>()
  readonly #outcome = Promise.withResolvers<NativeTurnOutcome>()
  readonly #inputs = new AbortController()
  readonly #asyncQuestions: AsyncQuestions
  readonly #usage: TurnUsage
  /** The imports of generated images, by item id. */
  readonly #images = new Map<string, Promise<void>>()
  #error?: string
  #imageError?: string
  #hookRefusal?: NativeTurnOutcome

  constructor(thread: TurnThread, { sink, signal, readOnly, isCompaction = false }: TurnSetup) {
    this.#thread = thread
    this.sink = sink
    this.signal = signal
    this.readOnly = readOnly
    this.#isCompaction = isCompaction
    this.inputSignal = AbortSignal.any([signal, this.#inputs.signal])
    this.#asyncQuestions = new AsyncQuestions(sink, this.inputSignal, (text) => this.#steer(text))
    this.#usage = new TurnUsage(sink)
  }

  /** Settles once the turn has its id, or was closed without one. */
  get identified(): Promise<void> {
    return this.#identified.promise
  }

  get outcome(): Promise<NativeTurnOutcome> {
    return this.#outcome.promise
  }

  /** Whether tools may run and answers may be given in its name. */
  get isRunning(): boolean {
    return this.id !== undefined && !this.finishing && this.#isShown
  }

  get #isShown(): boolean {
    return !this.isClosed && !this.signal.aborted
  }

  identify(id: string) {
    this.id = id
    this.#identified.resolve()
  }

  owns(turnId: unknown): boolean {
    return (
      this.id !== undefined && typeof turnId === 'string' && (turnId === this.id || this.absorbed.has(turnId))
    )
  }

  close() {
    this.#cancelInputs()
    this.isClosed = true
    this.#identified.resolve()
  }

  /** Only the first outcome counts. */
  settle(outcome: NativeTurnOutcome) {
    this.close()
    this.#outcome.resolve(outcome)
  }

  fail(error: unknown) {
    this.close()
    this.#outcome.reject(error)
  }

  /** Shows a notification of this turn. */
  show({ method, params }: Notification) {
    const item = asRecord(params.item)
    const id = idOf(item)
    switch (method) {
      case 'item/agentMessage/delta':
        return this.#stream('text', params)
      case 'item/reasoning/summaryTextDelta':
      case 'item/reasoning/textDelta':
        return this.#stream('thinking', params)
      case 'item/started':
        if (!id) return
        this.sink.retryRecovered?.()
        if (!this.#asyncQuestions.showAsyncQuestion(id, item)) this.#itemStarted(id, item)
        return
      case 'item/completed':
        if (!id) return
        if (item.type === 'agentMessage' && optionalText(item.text)) this.sink.retryRecovered?.()
        if (!this.#asyncQuestions.showAsyncQuestion(id, item)) this.#itemCompleted(id, item)
        return
      case 'thread/tokenUsage/updated':
        return this.#usage.report(usageReport(params))
      case 'error':
        return this.#showError(params)
      case 'hook/completed':
        this.#hookRefusal ??= hookRefusal(asRecord(params.run))
    }
  }

  /** Shows a notification of a subagent, if that works for this turn. */
  showChild({ threadId, title, rootTurnId }: Subagent, { method, params }: Notification) {
    const item = asRecord(params.item)
    const id = idOf(item)
    if (!this.isRunning || rootTurnId !== this.id || !id || !CHILD_ITEMS.has(item.type)) return
    if (method === 'item/started') this.#itemStarted(childItemId(threadId, id), item, title)
    if (method === 'item/completed') this.#itemCompleted(childItemId(threadId, id), item, title)
  }

  /** Ends the turn as Codex reported it, once everything that it made is in the transcript. Never rejects. */
  async completeTurn(reported: Params) {
    this.finishing = true
    try {
      if (reported.status === 'interrupted') await this.#thread.endCommands(this.id!)
      // A steer that was sent just before the end may still await its answer.
      if (reported.status === 'completed') await this.#asyncQuestions.delivered()
      this.#cancelInputs()
      await Promise.all(this.#images.values())
      if (this.isClosed) return
      this.#usage.finish()
      this.settle(this.#outcomeOf(reported))
    } catch (error) {
      this.fail(error)
    }
  }

  #outcomeOf({ status, error }: Params): NativeTurnOutcome {
    if (status === 'interrupted' || this.signal.aborted) return { status: 'aborted', resumable: true }
    if (status !== 'failed' && !this.#imageError) return this.#hookRefusal ?? { status: 'completed' }
    const reason = this.#imageError || codexError(error) || this.#error || 'Codex could not finish the turn'
    const failure = vendorFailure(reason, codexErrorStatus(error))
    return REFUSALS.has(asRecord(error).codexErrorInfo) ? failure : { ...failure, resumable: true }
  }

  #stream(kind: 'text' | 'thinking', { itemId, delta }: Params) {
    if (typeof itemId !== 'string' || typeof delta !== 'string' || !delta) return
    if (this.#asyncQuestions.has(itemId)) return
    this.sink.retryRecovered?.()
    this.sink[kind](itemId, delta)
  }

  #showError({ error, willRetry }: Params) {
    const message = codexError(error) || 'Codex request failed'
    if (willRetry !== true) {
      this.#error = message
      this.sink.error?.(message)
      return
    }
    const counted = RECONNECTING.exec(message)
    this.sink.retryStart?.({
      errorMessage: message,
      ...(counted && { attempt: Number(counted[1]), maxAttempts: Number(counted[2]) }),
    })
  }

  #itemStarted(id: string, item: Params, label?: string) {
    if (item.type === 'contextCompaction' && !this.#isCompaction) this.sink.compaction('start')
    this.#announce(id, item, label)
    this.sink.toolStarted(id, earliestStart(item))
  }

  #announce(id: string, item: Params, label?: string) {
    const call = itemCall(item, this.#thread.titleOf, label)
    if (call) this.sink.toolCall(id, call.name, call.args)
  }

  #itemCompleted(id: string, item: Params, label?: string) {
    const text = optionalText(item.text)
    switch (item.type) {
      case 'agentMessage':
        return this.sink.textDone(id, text)
      case 'reasoning':
        return this.sink.thinkingDone(id, asList(item.summary).filter(optionalText).join('\n\n') || undefined)
      case 'plan':
        if (text?.trim()) this.sink.proposedPlan(id, text)
        return
      case 'contextCompaction':
        if (!this.#isCompaction) this.sink.compaction('end', {})
        return
      case 'imageGeneration':
        if (!this.isRunning || this.#images.has(id)) return
        this.#itemStarted(id, item)
        this.#images.set(id, this.#deliverImage(id, item))
        return
    }
    const bridged = item.type === 'dynamicToolCall' ? this.bridged.take(id) : undefined
    const outcome = bridged ?? itemOutcome(item, this.#thread.titleOf)
    if (!outcome) return
    this.#announce(id, item, label) // some versions send only the completed item; the sink ignores a repeat
    this.sink.toolResult(id, outcome.result, outcome.isError)
  }

  async #deliverImage(id: string, item: Params) {
    try {
      if (this.readOnly) throw new Error('Cannot import generated images during a planning turn')
      if (item.status !== 'completed' || item.failure)
        throw new Error(`Codex image generation failed (${optionalText(item.status) ?? 'unknown'})`)
      const result = await this.#thread.importImage(item)
      if (this.#isShown) this.sink.toolResult(id, result, false)
    } catch (error) {
      if (!this.#isShown) return
      this.#imageError = `Codex image could not be delivered: ${errorMessage(error)}`
      this.sink.toolResult(id, textResult(this.#imageError), true)
    }
  }

  async #steer(text: string) {
    if (!this.isRunning) throw new Error('The Codex turn has ended')
    await this.#thread.steer(this.id!, text)
  }

  #cancelInputs() {
    this.#inputs.abort()
    this.#asyncQuestions.showUnanswered()
  }
}

/** Codex reports a turn as completed whose message a hook of the person's own has refused, and forgets the message. */
function hookRefusal({ eventName, status, entries }: Params): NativeTurnOutcome | undefined {
  if (eventName !== 'userPromptSubmit' || status !== 'blocked') return undefined
  const reasons = asList(entries).map((entry) => asText(asRecord(entry).text))
  const error = ['UserPromptSubmit operation blocked by hook:', ...reasons].join('\n')
  return { status: 'failed', error, resumable: true, inputAccepted: false, isFinal: true }
}
