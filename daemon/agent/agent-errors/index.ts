import type {
  AgentError,
  AgentErrorCause,
  AgentErrorCode,
  AgentErrorDiagnostics,
} from '#shared/agent/agent-error.ts'
import { record } from '../messages/json-values.ts'
import { cleanText, cleanUrl } from './clean-text.ts'
import { classifyAgentError } from './error-codes.ts'

/** Custom type of the session entry that keeps why a turn failed. */
export const AGENT_ERROR_ENTRY = 'brivalto-agent-error'

const UNKNOWN_FAILURE = 'The model request failed'
const MAX_MESSAGE = 4000
const MAX_FIELD = 200
const MAX_CAUSES = 12
const MAX_CAUSE_MESSAGE = 1000
const MAX_CAUSE_FIELD = 100

/** The failures that the person can fix in the settings. */
const FIXABLE_CODES: ReadonlySet<AgentErrorCode> = new Set([
  'model_not_configured',
  'authentication_failed',
  'sign_in_expired',
  'access_denied',
  'quota_exceeded',
  'plan_too_small',
  'rate_limited',
])

/** Only the known diagnostic fields get through, cleaned and bounded; whatever is malformed is dropped. */
export function normalizeAgentError(message: unknown, raw?: unknown): AgentError {
  const text = cleanText(message, MAX_MESSAGE) || UNKNOWN_FAILURE
  const diagnostics = cleanDiagnostics(record(raw) ?? {}, text)
  const code = classifyAgentError(text, diagnostics)
  return {
    message: text,
    ...(code && { code }),
    ...(Object.keys(diagnostics).length > 0 && { diagnostics }),
  }
}

/** Why an assistant message failed, live or read back from a session file. */
export function assistantMessageError(message: object): AgentError {
  const { errorMessage, provider, model, diagnostics, rawStopReason } = message as Record<string, unknown>
  const failure = Array.isArray(diagnostics)
    ? diagnostics.findLast((entry) => FAILURE_DIAGNOSTICS.has(record(entry)?.type))
    : undefined
  return normalizeAgentError(typeof errorMessage === 'string' ? errorMessage : undefined, {
    provider,
    model,
    ...(rawStopReason === 'refusal' && { errorCode: rawStopReason }),
    ...(failure && providerFailureFields(failure)),
  })
}

const FAILURE_DIAGNOSTICS: ReadonlySet<unknown> = new Set(['provider_failure', 'bedrock_response_failure'])

export function thrownAgentError(thrown: unknown): AgentError {
  if (typeof thrown === 'string') return normalizeAgentError(thrown)
  const failure = readFailure(thrown)
  return normalizeAgentError(failure.error.message, providerFailureFields(failure))
}

/** The diagnostic fields of a failure that a model request left behind. */
export function providerFailureFields(diagnostic: unknown): Record<string, unknown> {
  const failure = record(diagnostic)
  const details = record(failure?.details) ?? {}
  const error = record(failure?.error)
  return {
    endpoint: details.endpoint,
    statusCode: details.status,
    transport: details.transport,
    requestId: details.requestId,
    errorCode: details.errorCode ?? error?.code,
    causes: [...(error ? [error] : []), ...(Array.isArray(details.causes) ? details.causes : [])],
  }
}

/** The code of a failure that the person can put right in the settings. */
export function fixableModelError(error: AgentError): AgentErrorCode | undefined {
  return error.code && FIXABLE_CODES.has(error.code) ? error.code : undefined
}

/** Errors stored by earlier releases lack the transport, and carry a false status 200. */
const INTERRUPTED_WEBSOCKET =
  /OpenAI response interrupted after streaming began|OpenAI WebSocket closed before completion/i

function cleanDiagnostics(raw: Record<string, unknown>, message: string): AgentErrorDiagnostics {
  const { statusCode, retryAttempts } = raw
  const transport =
    raw.transport === 'websocket' || raw.transport === 'sse'
      ? raw.transport
      : INTERRUPTED_WEBSOCKET.test(message)
        ? 'websocket'
        : undefined
  const causes = cleanCauses(raw.causes)
  const network = cleanNetwork(raw.network)
  return present({
    provider: cleanText(raw.provider, MAX_FIELD),
    model: cleanText(raw.model, MAX_FIELD),
    requestId: cleanText(raw.requestId, MAX_FIELD),
    errorCode: cleanText(raw.errorCode, MAX_FIELD),
    endpoint: cleanUrl(raw.endpoint),
    transport,
    statusCode:
      isStatus(statusCode) && !(transport === 'websocket' && statusCode < 300 && statusCode >= 200)
        ? statusCode
        : undefined,
    retryAttempts:
      Number.isInteger(retryAttempts) && Number(retryAttempts) >= 0 ? Number(retryAttempts) : undefined,
    causes: causes.length > 0 ? causes : undefined,
    network,
  })
}

function isStatus(value: unknown): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 100 && value <= 599
}

function cleanCauses(raw: unknown): AgentErrorCause[] {
  if (!Array.isArray(raw)) return []
  return raw.slice(0, MAX_CAUSES).flatMap((entry) => {
    const cause = record(entry)
    if (!cause) return []
    const cleaned = present({
      name: cleanText(cause.name, MAX_CAUSE_FIELD),
      message: cleanText(cause.message, MAX_CAUSE_MESSAGE),
      code: cleanText(cause.code, MAX_CAUSE_FIELD),
    })
    return Object.keys(cleaned).length > 0 ? [cleaned] : []
  })
}

const NETWORK_SOURCES = ['environment', 'system', 'manual', 'direct'] as const

function cleanNetwork(raw: unknown): AgentErrorDiagnostics['network'] {
  const network = record(raw)
  const source = NETWORK_SOURCES.find((known) => known === network?.source)
  if (!source) return undefined
  const proxyUrl = cleanUrl(network?.proxyUrl)
  return {
    source,
    ...(proxyUrl && { proxyUrl }),
    ...(network?.ignoresProxy === true && { ignoresProxy: true }),
  }
}

/** Drops the fields that are absent or empty. */
function present<T extends object>(fields: T): { [Key in keyof T]?: NonNullable<T[Key]> } {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined && value !== ''),
  ) as { [Key in keyof T]?: NonNullable<T[Key]> }
}

/** Reads a thrown value with its chain of causes, as the framework reports a failed request. */
function readFailure(thrown: unknown) {
  const chain: Record<string, unknown>[] = []
  for (let error: unknown = thrown; isObject(error) && chain.length <= MAX_CAUSES; error = error.cause)
    chain.push(error)
  const [first = {}, ...causes] = chain
  const find = (...names: string[]) =>
    chain.flatMap((error) => names.map((name) => error[name])).find((value) => value !== undefined)
  return {
    error: { name: first.name, message: first.message, code: first.code },
    details: {
      endpoint: find('endpoint', 'url'),
      status: find('status', 'statusCode'),
      transport: find('transport'),
      requestId: find('requestId', 'request_id', 'requestID'),
      errorCode: find('errorCode'),
      causes: causes.map(({ name, message, code }) => ({ name, message, code })),
    },
  }
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null
}
