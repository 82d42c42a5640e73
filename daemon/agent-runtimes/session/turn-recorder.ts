import { randomUUID } from 'node:crypto'
import type {
  AssistantMessage,
  Message,
  TextContent,
  ThinkingContent,
  ToolCall,
  Usage,
} from '@earendil-works/pi-ai'
import type { SessionManager } from '@earendil-works/pi-coding-agent'
import { NATIVE_API, NATIVE_COMPACTION_ENTRY, NATIVE_USAGE_ENTRY } from '#shared/agent/native-entries.ts'
import type { ApprovalDecision, ApprovalRequest } from '#shared/agent/requests.ts'
import { definedOnly } from '#shared/core/record.ts'
import { PROPOSED_PLAN_TOOL } from '../../agent/messages/tool-calls.ts'
import type {
  CompactionResult,
  NativeToolResult,
  NativeTurnOutcome,
  NativeTurnSink,
  NativeUsage,
  TurnFigures,
  UsageLimitWindow,
} from './driver.ts'
import { isReadingTool, textResult } from './tool-mapping.ts'

/** An event in the built-in agent's vocabulary. */
export interface NativeSessionEvent {
  type: string
  [field: string]: unknown
}

export interface RecordedSession {
  runtime: string
  sessionManager: Pick<SessionManager, 'appendCustomEntry'>
  reportLimits(limits: UsageLimitWindow[]): void
  reportUsage(tokens: number, contextWindow: number | undefined): void
  recordNativeSession(sessionId: string): void
  askUserInput: NativeTurnSink['requestUserInput']
  approve(details: ApprovalRequest, toolCallId: string, signal?: AbortSignal): Promise<ApprovalDecision>
  emit(event: NativeSessionEvent): void
  storeMessage(message: Message): void
}

type BlockKind = 'text' | 'thinking'

interface OpenBlock {
  content: TextContent | ThinkingContent
  contentIndex: number
}

interface OpenMessage {
  message: AssistantMessage
  /** By block key: the kind, a colon and the driver's key. */
  blocks: Map<string, OpenBlock>
}

interface AnnouncedCall {
  name: string
  args: Record<string, unknown>
  onlyReads: boolean
  state: 'announced' | 'running' | 'finished'
}

/**
 * Turns a driver's reports into the built-in agent's messages and events, for one turn or one compaction. An assistant
 * message collects text, reasoning and tool calls until a tool starts or the turn ends.
 */
export class TurnRecorder {
  readonly #session: RecordedSession
  readonly #model: string
  readonly #calls = new Map<string, AnnouncedCall>()
  /** Each block key's whole text, which may span several stored messages. */
  readonly #seen = new Map<string, string>()
  #open?: OpenMessage
  #usage: NativeUsage = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }
  #figures?: TurnFigures
  #retrying = false

  constructor(session: RecordedSession, model: string) {
    this.#session = session
    this.#model = model
  }

  sink(): Required<NativeTurnSink> {
    const session = this.#session
    return {
      text: (key, delta) => this.#append('text', key, delta),
      textDone: (key, text) => this.#closeBlock('text', key, text),
      thinking: (key, delta) => this.#append('thinking', key, delta),
      thinkingDone: (key, text) => this.#closeBlock('thinking', key, text),
      toolCall: (...call) => this.#announceCall(...call),
      toolStarted: (callId, began) => void this.#running(callId, { began }),
      toolUpdate: (toolCallId, partialResult) => {
        const call = this.#running(toolCallId)
        if (!call) return
        const { name: toolName, args } = call
        session.emit({ type: 'tool_execution_update', toolCallId, toolName, args, partialResult })
      },
      toolResult: (callId, result, isError) => this.#finishCall(callId, result, isError),
      proposedPlan: (callId, plan) => {
        this.#announceCall(callId, PROPOSED_PLAN_TOOL, { plan }, true)
        this.#finishCall(callId, textResult('The plan is shown to the user.'), false)
      },
      usage: (usage, contextWindow, contextTokens, figures) => {
        this.#usage = usage
        this.#figures = figures ?? this.#figures
        session.reportUsage(contextTokens ?? usage.input + usage.cacheRead + usage.cacheWrite, contextWindow)
      },
      spent: (usage, model) => this.#recordSpent(usage, model),
      compaction: (phase, result) =>
        phase === 'start' ? this.#startCompaction() : this.#endCompaction(result),
      nativeSession: (sessionId) => session.recordNativeSession(sessionId),
      requestUserInput: (request, options) => session.askUserInput(request, options),
      requestApproval: (details, options) =>
        session.approve(
          details,
          options?.callId ?? this.#openCalls().at(-1) ?? randomUUID(),
          options?.signal,
        ),
      limits: (limits) => session.reportLimits(limits),
      error: (message) => {
        this.#retrying = false
        session.emit({ type: 'native_turn_error', message })
      },
      retryStart: (details) => {
        this.#retrying = true
        session.emit({ type: 'native_retry_start', ...details })
      },
      retryRecovered: () => {
        if (!this.#retrying) return
        this.#retrying = false
        session.emit({ type: 'native_retry_recovered' })
      },
    }
  }

  /** Stores the open assistant message, if there is one. */
  closeAssistant(stopReason: AssistantMessage['stopReason'] = 'toolUse', errorMessage?: string) {
    if (!this.#open) return
    const { message, blocks } = this.#open
    this.#open = undefined
    for (const block of blocks.values()) this.#announceEnd(message, block)

    const figures = this.#session.runtime === 'codex-cli' ? this.#figures : undefined
    const closing = {
      stopReason,
      usage: usageRecord(this.#usage),
      responseTokensPerSecond: figures?.tokensPerSecond,
      cacheHitPercent: figures?.cacheHitPercent,
      errorMessage,
    }
    this.#session.storeMessage(Object.assign(message, definedOnly(closing)))
    this.#session.emit({ type: 'message_end', message })
  }

  /** Every turn ends with one assistant message, even an empty one: without it, a reload shows it as interrupted. */
  finish(outcome: NativeTurnOutcome) {
    const reason = outcome.status === 'aborted' ? 'Stopped' : 'The agent did not finish this tool call'
    for (const callId of this.#openCalls()) this.#finishCall(callId, textResult(reason), true)
    this.#open ??= this.#newMessage()
    if (outcome.status === 'failed') this.closeAssistant('error', outcome.error)
    else this.closeAssistant(outcome.status === 'completed' ? 'stop' : 'aborted')
  }

  #append(kind: BlockKind, key: string, delta: string) {
    if (!delta) return
    const { message, blocks } = this.#openMessage()
    const blockKey = `${kind}:${key}`
    this.#seen.set(blockKey, (this.#seen.get(blockKey) ?? '') + delta)

    let block = blocks.get(blockKey)
    if (!block) {
      const content = kind === 'text' ? { type: kind, text: '' } : { type: kind, thinking: '' }
      block = { content, contentIndex: message.content.push(content) - 1 }
      blocks.set(blockKey, block)
      this.#update(message, { type: `${kind}_start`, contentIndex: block.contentIndex })
    }
    setText(block, textOf(block) + delta)
    this.#update(message, { type: `${kind}_delta`, contentIndex: block.contentIndex, delta })
  }

  #closeBlock(kind: BlockKind, key: string, text?: string) {
    const blockKey = `${kind}:${key}`
    if (text && !this.#open?.blocks.has(blockKey)) {
      // Never streamed, or stored when a tool started: only what hasn't been recorded yet is added.
      if (!text.startsWith(this.#seen.get(blockKey) ?? '')) this.#seen.delete(blockKey)
      this.#append(kind, key, text.slice(this.#seen.get(blockKey)?.length))
    }
    const open = this.#open
    const block = open?.blocks.get(blockKey)
    if (!open || !block) return

    if (text !== undefined) {
      const storedEarlier = this.#seen.get(blockKey)!.length - textOf(block).length
      setText(block, text.slice(storedEarlier))
      this.#seen.set(blockKey, text)
    }
    open.blocks.delete(blockKey)
    this.#announceEnd(open.message, block)
  }

  #announceEnd(message: AssistantMessage, block: OpenBlock) {
    const { content, contentIndex } = block
    this.#update(message, { type: `${content.type}_end`, contentIndex, content: textOf(block) })
  }

  #announceCall(id: string, name: string, args: Record<string, unknown>, onlyReads = isReadingTool(name)) {
    if (this.#calls.has(id)) return
    const { message } = this.#openMessage()
    const toolCall: ToolCall = { type: 'toolCall', id, name, arguments: args as ToolCall['arguments'] }
    const contentIndex = message.content.push(toolCall) - 1
    this.#calls.set(id, { name, args, onlyReads, state: 'announced' })
    this.#update(message, { type: 'toolcall_start', contentIndex })
    this.#update(message, { type: 'toolcall_end', contentIndex, toolCall })
  }

  /**
   * Starts the call if needed. `undefined` for a call that was never announced, or has finished. Of one that `hasRun`, the
   * agent hasn't told when it began.
   */
  #running(toolCallId: string, start: { began?: number; hasRun?: true } = {}): AnnouncedCall | undefined {
    const call = this.#calls.get(toolCallId)
    if (call?.state === 'announced') {
      this.closeAssistant()
      call.state = 'running'
      const { name: toolName, args, onlyReads } = call
      this.#session.emit({ type: 'tool_execution_start', toolCallId, toolName, args, onlyReads, ...start })
    }
    return call?.state === 'running' ? call : undefined
  }

  #finishCall(toolCallId: string, result: NativeToolResult, isError: boolean) {
    const call = this.#running(toolCallId, { hasRun: true })
    if (!call) return
    call.state = 'finished'
    const toolName = call.name
    this.#session.emit({ type: 'tool_execution_end', toolCallId, toolName, result, isError })
    const { content, details } = result
    const message = {
      role: 'toolResult',
      toolCallId,
      toolName,
      content,
      details,
      isError,
      timestamp: Date.now(),
    }
    this.#session.storeMessage(definedOnly(message) as Message)
  }

  #openCalls(): string[] {
    return [...this.#calls].filter(([, { state }]) => state !== 'finished').map(([id]) => id)
  }

  #recordSpent({ input, output, cacheRead, cacheWrite }: NativeUsage, model = this.#model) {
    if (input + output + cacheRead + cacheWrite <= 0) return
    const { runtime, sessionManager } = this.#session
    const data = { version: 1, runtime, model, input, output, cacheRead, cacheWrite, at: Date.now() }
    sessionManager.appendCustomEntry(NATIVE_USAGE_ENTRY, data)
  }

  #startCompaction() {
    this.closeAssistant()
    this.#session.emit({ type: 'compaction_start', reason: 'manual' })
  }

  #endCompaction(result: CompactionResult = {}) {
    const { summary, tokensBefore, error, aborted = false } = result
    this.#session.sessionManager.appendCustomEntry(NATIVE_COMPACTION_ENTRY, { version: 1, ...result })
    const isReported = summary !== undefined || tokensBefore !== undefined
    this.#session.emit({
      type: 'compaction_end',
      reason: 'manual',
      ...(isReported && { result: { summary: summary ?? '', tokensBefore: tokensBefore ?? 0 } }),
      aborted,
      willRetry: false,
      ...(error !== undefined && { errorMessage: error }),
    })
  }

  #openMessage(): OpenMessage {
    if (this.#open) return this.#open
    const open = (this.#open = this.#newMessage())
    this.#session.emit({ type: 'message_start', message: open.message })
    return open
  }

  #newMessage(): OpenMessage {
    const message: AssistantMessage = {
      role: 'assistant',
      content: [],
      api: NATIVE_API,
      provider: this.#session.runtime,
      model: this.#model,
      usage: usageRecord(this.#usage),
      stopReason: 'stop',
      timestamp: Date.now(),
    }
    return { message, blocks: new Map() }
  }

  #update(message: AssistantMessage, change: NativeSessionEvent) {
    const assistantMessageEvent = { ...change, partial: message }
    this.#session.emit({ type: 'message_update', message, assistantMessageEvent })
  }
}

/** The cost is always zero: the agent's own account pays. */
function usageRecord({ input, output, cacheRead, cacheWrite }: NativeUsage): Usage {
  const cost = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 }
  return { input, output, cacheRead, cacheWrite, totalTokens: input + output + cacheRead + cacheWrite, cost }
}

function textOf({ content }: OpenBlock): string {
  return content.type === 'text' ? content.text : content.thinking
}

function setText({ content }: OpenBlock, text: string) {
  if (content.type === 'text') content.text = text
  else content.thinking = text
}
