import { errorMessage } from '#shared/core/error-message.ts'
import { optionalText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord, isRecord } from '#shared/core/record.ts'
import { cliProbeError } from '../compatibility.ts'
import { AgentProcess, processFailure } from './process.ts'

export const REQUEST_TIMEOUT_MS = 60_000
const METHOD_NOT_FOUND = -32_601
const HANDLER_FAILED = -32_000

export type RpcId = number | string

export interface JsonRpcHandlers {
  /** Where the process is recorded for crash recovery. */
  processDirectory?: string
  notification?: (method: string, params: Record<string, unknown>) => void
  /** Returns `undefined` for a method that it doesn't know. A failure's `rpcCode` becomes the error's code. */
  request?: (method: string, params: Record<string, unknown>, id: RpcId) => Promise<unknown> | undefined
  exit?: (failure: string) => void
}

export interface JsonRpcLaunch {
  binaryPath: string
  args: readonly string[]
  cwd: string
  env: Record<string, string>
  /** Names the tool in every failure text. */
  name: string
}

interface PendingRequest {
  resolve(result: unknown): void
  reject(error: Error): void
}

/** JSON-RPC 2.0 over a tool's standard streams, one message per line. */
export class JsonRpcProcess {
  readonly name: string
  readonly handlers: JsonRpcHandlers
  readonly process: AgentProcess
  readonly #pending = new Map<number, PendingRequest>()
  #nextId = 1
  #closingError: Error | undefined

  constructor({ name, ...launch }: JsonRpcLaunch, handlers: JsonRpcHandlers = {}) {
    this.name = name
    this.handlers = handlers
    this.process = new AgentProcess({
      ...launch,
      processDirectory: handlers.processDirectory,
      onLine: (line) => this.#receive(line),
      onExit: (...exit) => this.#close(processFailure(name, ...exit)),
    })
  }

  /** `Infinity` sets no timeout. A request that timed out is not cancelled on the wire. */
  async request(method: string, params?: unknown, timeoutMs = REQUEST_TIMEOUT_MS): Promise<unknown> {
    if (this.#closingError) throw this.#closingError
    const id = this.#nextId++
    const response = Promise.withResolvers<unknown>()
    const timer = Number.isFinite(timeoutMs)
      ? setTimeout(() => response.reject(new Error(`${this.name} did not answer ${method}`)), timeoutMs)
      : undefined
    this.#pending.set(id, response)
    try {
      this.process.write({ jsonrpc: '2.0', id, method, params })
      return await response.promise
    } finally {
      clearTimeout(timer)
      this.#pending.delete(id)
    }
  }

  notify(method: string, params?: unknown) {
    this.process.write({ jsonrpc: '2.0', method, params })
  }

  stop(): Promise<void> {
    return this.process.stop()
  }

  /** The error for a request that the tool refused. */
  protected requestError(failure: Error, code?: number): Error {
    return code === undefined ? failure : Object.assign(failure, { rpcCode: code })
  }

  #receive(line: string) {
    const message = parseJson(line)
    if (!isRecord(message)) return // tools also print logs here
    const { id, method } = message
    if (typeof method !== 'string') this.#settle(message)
    else if (id === undefined || id === null) this.handlers.notification?.(method, asRecord(message.params))
    else void this.#serve(method, asRecord(message.params), id as RpcId)
  }

  #settle({ id, result, error }: Record<string, unknown>) {
    const pending = typeof id === 'number' ? this.#pending.get(id) : undefined
    if (!isRecord(error)) return pending?.resolve(result)
    // Some agents put "Internal error" in the message, and the reason here.
    const { details } = asRecord(error.data)
    const message = optionalText(details) || (error.message ?? `${this.name} request failed`)
    const failure = cliProbeError(this.name, typeof message === 'string' ? message : JSON.stringify(message))
    pending?.reject(this.requestError(failure, typeof error.code === 'number' ? error.code : undefined))
  }

  async #serve(method: string, params: Record<string, unknown>, id: RpcId) {
    const refuse = (code: number, message: string) =>
      this.process.answer({ jsonrpc: '2.0', id, error: { code, message } })
    try {
      const handled = this.handlers.request?.(method, params, id)
      if (!handled) return refuse(METHOD_NOT_FOUND, `Unsupported request ${method}`)
      this.process.answer({ jsonrpc: '2.0', id, result: (await handled) ?? null })
    } catch (error) {
      refuse(rpcErrorCode(error) ?? HANDLER_FAILED, errorMessage(error))
    }
  }

  #close(failure: string) {
    this.#closingError = new Error(failure)
    for (const pending of this.#pending.values()) pending.reject(this.#closingError)
    this.handlers.exit?.(failure)
  }
}

/** The JSON-RPC error code of a failed request. */
export function rpcErrorCode(cause: unknown): number | undefined {
  const { rpcCode } = asRecord(cause)
  return typeof rpcCode === 'number' ? rpcCode : undefined
}
