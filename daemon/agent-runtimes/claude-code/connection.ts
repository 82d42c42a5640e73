import { randomUUID } from 'node:crypto'
import { errorMessage } from '#shared/core/error-message.ts'
import { asText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { cliProbeError } from '../compatibility.ts'
import { AgentProcess, processFailure, type AgentProcessOptions } from '../processes/process.ts'

/** On a slow computer, the first start with the person's own MCP servers takes more than a minute. */
const CONTROL_TIMEOUT_MS = 120_000

export interface ControlRequest {
  id: string
  request: Record<string, unknown>
  /** Aborts when the tool cancels the request. */
  withdrawn: AbortSignal
}

interface Handlers {
  /** Every message that isn't part of the control protocol. */
  message(message: Record<string, unknown>): void
  /** A failure is sent back as an error answer. */
  request(request: ControlRequest): Promise<object>
  exit(failure: string): void
}

/** One Claude Code process, with control requests in both directions. */
export class ClaudeConnection {
  readonly process: AgentProcess
  readonly #handlers: Handlers
  readonly #controls = new Map<string, PromiseWithResolvers<Record<string, unknown>>>()
  readonly #inputRequests = new Map<string, AbortController>()
  /** The hooks of the person's own that run now. Meanwhile the tool may answer nothing. */
  readonly #hooks = new Set<unknown>()
  #isClosed = false

  constructor(launch: Omit<AgentProcessOptions, 'onLine' | 'onExit'>, handlers: Handlers) {
    this.#handlers = handlers
    this.process = new AgentProcess({
      ...launch,
      onLine: (line) => this.#receive(line),
      onExit: (...exit) => {
        const failure = processFailure('Claude Code', ...exit)
        this.#close(cliProbeError('Claude Code', failure))
        handlers.exit(failure)
      },
    })
  }

  /** Returns what the tool answers. */
  async control(request: { subtype: string; [field: string]: unknown }): Promise<Record<string, unknown>> {
    if (this.#isClosed) throw new Error('Claude Code is not running')
    const id = `brivalto-${randomUUID()}`
    const answer = Promise.withResolvers<Record<string, unknown>>()
    const giveUp = () => {
      if (this.#hooks.size > 0) timer = setTimeout(giveUp, CONTROL_TIMEOUT_MS)
      else answer.reject(new Error(`Claude Code did not answer ${request.subtype}`))
    }
    let timer = setTimeout(giveUp, CONTROL_TIMEOUT_MS)
    this.#controls.set(id, answer)
    try {
      // If the tool has just died, its exit fails the request with the reason.
      this.process.answer({ type: 'control_request', request_id: id, request })
      return await answer.promise
    } finally {
      clearTimeout(timer)
      this.#controls.delete(id)
    }
  }

  stop(): Promise<void> {
    this.#close(new Error('The agent session was closed'))
    return this.process.stop()
  }

  #receive(line: string) {
    const message = parseJson(line)
    if (!isRecord(message)) return
    if (message.subtype === 'hook_started') this.#hooks.add(message.hook_id)
    if (message.subtype === 'hook_response') this.#hooks.delete(message.hook_id)
    switch (message.type) {
      case 'control_response':
        return this.#settle(asRecord(message.response))
      case 'control_cancel_request':
        return this.#inputRequests.get(asText(message.request_id))?.abort()
      case 'control_request':
        return void this.#answerControl(asText(message.request_id), asRecord(message.request))
      default:
        return this.#handlers.message(message)
    }
  }

  #settle({ request_id, subtype, error, response }: Record<string, unknown>) {
    const pending = this.#controls.get(asText(request_id))
    if (subtype === 'error') pending?.reject(new Error(asText(error) || 'Claude Code refused the request'))
    else pending?.resolve(asRecord(response))
  }

  async #answerControl(id: string, request: Record<string, unknown>) {
    const reply = (answer: object) =>
      this.process.answer({ type: 'control_response', response: { ...answer, request_id: id } })
    const withdrawal = new AbortController()
    this.#inputRequests.set(id, withdrawal)
    try {
      const response = await this.#handlers.request({ id, request, withdrawn: withdrawal.signal })
      reply({ subtype: 'success', response })
    } catch (error) {
      reply({ subtype: 'error', error: errorMessage(error) })
    } finally {
      if (this.#inputRequests.get(id) === withdrawal) this.#inputRequests.delete(id)
    }
  }

  #close(reason: Error) {
    this.#isClosed = true
    for (const pending of this.#controls.values()) pending.reject(reason)
    for (const withdrawal of this.#inputRequests.values()) withdrawal.abort()
  }
}
