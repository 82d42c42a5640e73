import { isOneOf } from '#shared/core/outside-values.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { number } from '../../agent/messages/json-values.ts'
import type { NativeTurnSink } from '../session/driver.ts'
import { BRIDGE_SERVER_NAME, type BridgeCall, type BridgeOutcome } from '../session/tool-bridge.ts'
import {
  isBridged,
  isDone,
  isReadyToShow,
  isUnclear,
  mergeUpdate,
  READING_KINDS,
  sameInput,
  shownTool,
  toolResult,
  type AcpToolCall,
} from './tool-calls.ts'

const NO_TOKENS = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }

type Fields = Record<string, unknown>

interface TurnOptions {
  sink: NativeTurnSink
  signal: AbortSignal
  readOnly: boolean
  /** The names of the application's tools. */
  ourTools: readonly string[]
}

/** One turn: reports the agent's updates, and the bridge's calls, to the sink. */
export class AcpTurn {
  readonly sink: NativeTurnSink
  readonly signal: AbortSignal
  readonly readOnly: boolean
  /** Aborts when the turn is stopped or has ended. */
  readonly over: AbortSignal
  readonly #ourTools: readonly string[]
  readonly #ending = new AbortController()
  readonly #calls = new Map<string, AcpToolCall>()
  readonly #bridgeCards = new Set<string>()
  readonly #openBlocks = new Map<string, 'text' | 'thinking'>()
  /** Counts the cards, so that text after a tool goes into a new block. */
  #segment = 0

  constructor({ sink, signal, readOnly, ourTools }: TurnOptions) {
    this.sink = sink
    this.signal = signal
    this.readOnly = readOnly
    this.over = AbortSignal.any([signal, this.#ending.signal])
    this.#ourTools = ourTools
  }

  receive(update: Fields) {
    switch (update.sessionUpdate) {
      case 'agent_message_chunk':
        return this.#append('text', `text-${this.#segment}`, asRecord(update.content))
      case 'agent_thought_chunk':
        return this.#append('thinking', `thought-${this.#segment}`, asRecord(update.content))
      case 'tool_call':
      case 'tool_call_update':
        return this.#toolCall(update)
      case 'usage_update':
        return this.sink.usage(NO_TOKENS, count(update.size) || undefined, count(update.used))
    }
  }

  /** Records an update of a tool call without showing it. */
  merge(update: Fields): AcpToolCall | undefined {
    const id = update.toolCallId
    if (typeof id !== 'string') return undefined
    const call = this.#calls.get(id) ?? { id, title: '', content: [] }
    this.#calls.set(id, call)
    mergeUpdate(call, update, this.#ourTools)
    return call
  }

  announce(call: AcpToolCall) {
    if (call.announced) return
    call.announced = true
    const { name, args } = shownTool(call)
    this.#closeSegment()
    this.sink.toolCall(call.id, name, args, isOneOf(READING_KINDS, call.kind))
  }

  /** The agent may run the call now. Some agents report it only when it has ended. */
  begin(call: AcpToolCall) {
    if (isUnclear(call) && !call.announced) return // its report may still turn out to be that of one of our tools
    this.announce(call)
    this.sink.toolStarted(call.id, Date.now())
  }

  /** Shows the bridge's own card, in place of the agent's report of the same call. */
  bridgeStarted(bridgeCall: BridgeCall) {
    const args = asRecord(bridgeCall.args)
    const matches = [...this.#calls.values()].filter((call) => !call.announced && sameInput(call, args))
    // When the report names our tool, another call with the same input is the agent's own.
    const isNamed = matches.some((call) => call.namedOurs && isBridged(call))
    const report = isNamed ? undefined : matches.find((call) => !isBridged(call))
    if (report) report.bridgeArgs = args

    const card = bridgeCard(bridgeCall)
    if (this.#bridgeCards.has(card)) return
    this.#bridgeCards.add(card)
    this.#closeSegment()
    this.sink.toolCall(card, bridgeCall.name, args)
    this.sink.toolStarted(card)
  }

  bridgeFinished(call: BridgeCall, { result, isError }: BridgeOutcome) {
    this.bridgeStarted(call) // the agent's report may have come after the start
    this.sink.toolResult(bridgeCard(call), result, isError)
  }

  reportSpent(usage: unknown) {
    if (!isRecord(usage)) return
    this.sink.spent({
      input: count(usage.inputTokens),
      output: count(usage.outputTokens),
      cacheRead: count(usage.cachedReadTokens),
      cacheWrite: count(usage.cachedWriteTokens),
    })
  }

  end() {
    this.#ending.abort()
    this.#closeText()
  }

  #append(kind: 'text' | 'thinking', key: string, { type, text }: Fields) {
    if (type !== 'text' || typeof text !== 'string') return
    this.#openBlocks.set(key, kind)
    this.sink[kind](key, text)
  }

  #toolCall(update: Fields) {
    const call = this.merge(update)
    if (!call || call.finished) return
    if (!isBridged(call) && isReadyToShow(call)) this.announce(call)
    if (!call.announced) return

    call.finished = isDone(call)
    if (call.status === 'in_progress') this.sink.toolStarted(call.id)
    if (call.finished) this.sink.toolResult(call.id, toolResult(call), call.status === 'failed')
    else if (call.content.length > 0) this.sink.toolUpdate(call.id, toolResult(call))
  }

  #closeSegment() {
    this.#closeText()
    this.#segment++
  }

  #closeText() {
    for (const [key, kind] of this.#openBlocks) this.sink[`${kind}Done`](key)
    this.#openBlocks.clear()
  }
}

function bridgeCard({ callId }: BridgeCall): string {
  return `${BRIDGE_SERVER_NAME}:${callId}`
}

function count(value: unknown): number {
  return Math.max(0, number(value))
}
