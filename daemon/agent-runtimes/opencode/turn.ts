import { asText, optionalText } from '#shared/core/outside-values.ts'
import { asRecord, definedOnly, isRecord } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { number } from '../../agent/messages/json-values.ts'
import type { NativeTurnOutcome, NativeTurnSink } from '../session/driver.ts'
import { BRIDGE_SERVER_NAME, type BridgeCall, type BridgeOutcome } from '../session/tool-bridge.ts'
import { piToolCall, textResult } from '../session/tool-mapping.ts'
import { vendorFailure } from '../session/vendor-failure.ts'

export const BRIDGE_TOOL_PREFIX = `${BRIDGE_SERVER_NAME}_`
const PART_EVENT = /^session\.(text|reasoning)\.(started|delta|ended)$/

type Fields = Record<string, unknown>

interface TurnOptions {
  sink: NativeTurnSink
  signal: AbortSignal
  readOnly: boolean
  contextWindow: number | undefined
}

/** One turn or compaction: reports the session's events to the sink, until its execution ends. */
export class OpenCodeTurn {
  readonly sink: NativeTurnSink
  readonly readOnly: boolean
  /** Aborts when the turn is stopped or has its outcome. */
  readonly over: AbortSignal
  readonly #options: TurnOptions
  readonly #outcome = Promise.withResolvers<NativeTurnOutcome>()
  readonly #ending = new AbortController()
  readonly #parts = new Map<string, { delivered: number; isDone: boolean }>()
  /** A call has its input once it is announced. */
  readonly #calls = new Map<string, { name: string; input?: Fields }>()
  /** Oldest first. OpenCode's own record of a bridged call holds only its text. */
  readonly #bridged: { call: BridgeCall; outcome: BridgeOutcome }[] = []
  #error: string | undefined

  constructor(options: TurnOptions) {
    this.#options = options
    this.sink = options.sink
    this.readOnly = options.readOnly
    this.over = AbortSignal.any([options.signal, this.#ending.signal])
  }

  get outcome(): Promise<NativeTurnOutcome> {
    return this.#outcome.promise
  }

  /** The first outcome counts, and a stopped turn always ends as aborted. */
  end(outcome: NativeTurnOutcome) {
    const resumable = outcome.status === 'completed' || outcome.resumable // the stop came too late
    this.#outcome.resolve(
      this.#options.signal.aborted ? definedOnly({ status: 'aborted', resumable }) : outcome,
    )
    this.#ending.abort()
  }

  /** What a call was given, as far as it is known by now. */
  inputOf(callId: string | undefined): Fields | undefined {
    return callId === undefined ? undefined : this.#calls.get(callId)?.input
  }

  recordBridged(call: BridgeCall, outcome: BridgeOutcome) {
    this.#bridged.push({ call, outcome })
  }

  receive(type: string, data: Fields) {
    if (this.#ending.signal.aborted) return
    const [, kind, phase] = PART_EVENT.exec(type) ?? []
    if (kind && phase) return this.#part(kind, phase, data)

    switch (type) {
      case 'session.tool.input.started':
        return void this.#calls.set(asText(data.id), { name: asText(data.name) })
      case 'session.tool.called':
        return this.#announceCall(asText(data.id), asRecord(data.input))
      case 'session.tool.success':
        return this.#finishCall(asText(data.id), { result: textResult(data.content), isError: false })
      case 'session.tool.failed':
        return this.#finishCall(asText(data.id), {
          result: textResult(openCodeError(data.error)),
          isError: true,
        })
      case 'session.step.ended':
        this.sink.retryRecovered?.()
        return this.#reportTokens(data.tokens)
      case 'session.step.failed':
        return this.#reportTokens(data.tokens)
      case 'session.compaction.started':
        return this.sink.compaction('start')
      case 'session.compaction.ended':
        return this.sink.compaction('end', {})
      case 'session.compaction.failed':
        this.#error = openCodeError(data.error)
        return this.sink.compaction('end', { error: this.#error })
      case 'session.retry.scheduled':
        return this.sink.retryStart?.(retryDetails(data))
      case 'session.execution.failed':
        return this.end(vendorFailure(openCodeError(data.error), asRecord(data.error).status))
      case 'session.execution.interrupted':
        return this.end({ status: 'aborted', resumable: true })
      case 'session.execution.succeeded':
        return this.end(
          this.#error === undefined ? { status: 'completed' } : { status: 'failed', error: this.#error },
        )
    }
  }

  #part(kind: string, phase: string, data: Fields) {
    const key = `${asText(data.assistantMessageID)}:${kind}:${asText(data.ordinal)}`
    const part = this.#parts.get(key) ?? { delivered: 0, isDone: false }
    if (part.isDone) return
    this.#parts.set(key, part)

    const report = kind === 'text' ? 'text' : 'thinking'
    const whole = optionalText(data.text)
    const added = (phase === 'delta' ? optionalText(data.delta) : undefined) ?? whole?.slice(part.delivered)
    if (added) {
      this.sink.retryRecovered?.()
      part.delivered += added.length
      this.sink[report](key, added)
    }
    if (phase !== 'ended') return
    part.isDone = true
    this.sink[`${report}Done`](key, whole)
  }

  #announceCall(id: string, input: Fields) {
    const call = this.#calls.get(id)
    if (!call || call.input) return
    this.sink.retryRecovered?.()
    call.input = input
    const ours = bridgedName(call.name)
    const { name, args } = ours === undefined ? piToolCall(call.name, input) : { name: ours, args: input }
    this.sink.toolCall(id, name, args)
    this.sink.toolStarted(id)
  }

  #finishCall(id: string, reported: BridgeOutcome) {
    const call = this.#calls.get(id)
    if (!call?.input) return
    this.#calls.delete(id)
    const { result, isError } = this.#takeBridged(bridgedName(call.name), call.input) ?? reported
    this.sink.toolResult(id, result, isError)
  }

  /** OpenCode doesn't tell the bridge its call id, so name and arguments pair the two. */
  #takeBridged(name: string | undefined, input: Fields): BridgeOutcome | undefined {
    const index = this.#bridged.findIndex(
      ({ call }) => call.name === name && sameJson(call.args ?? {}, input),
    )
    return index === -1 ? undefined : this.#bridged.splice(index, 1)[0]!.outcome
  }

  /** A step is one request to the model. Its reasoning is spent, but doesn't stay in the context. */
  #reportTokens(tokens: unknown) {
    if (!isRecord(tokens)) return
    const cache = asRecord(tokens.cache)
    const usage = {
      input: number(tokens.input),
      output: number(tokens.output),
      cacheRead: number(cache.read),
      cacheWrite: number(cache.write),
    }
    this.sink.spent({ ...usage, output: usage.output + number(tokens.reasoning) })
    this.sink.usage(
      usage,
      this.#options.contextWindow,
      usage.input + usage.cacheRead + usage.cacheWrite || undefined,
    )
  }
}

function bridgedName(name: string): string | undefined {
  return name.startsWith(BRIDGE_TOOL_PREFIX) ? name.slice(BRIDGE_TOOL_PREFIX.length) : undefined
}

function retryDetails({ attempt, at, error }: Fields) {
  const delayMs = Math.max(0, number(at) - Date.now())
  return definedOnly({ attempt: number(attempt) || undefined, delayMs, errorMessage: openCodeError(error) })
}

function openCodeError(error: unknown): string {
  const { message, data } = asRecord(error)
  return (
    [message, asRecord(data).message, error].find((each) => typeof each === 'string') ??
    'OpenCode reported an error'
  )
}
