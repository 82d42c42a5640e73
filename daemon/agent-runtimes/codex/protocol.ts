import { errorMessage } from '#shared/core/error-message.ts'
import { optionalText } from '#shared/core/outside-values.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import { NativeSessionExpiredError } from '../session/driver.ts'
import { BRIDGE_SERVER_NAME } from '../session/tool-bridge.ts'

/** An object from Codex. Its members differ between versions, so each is checked where it is read. */
export type Params = Record<string, unknown>

export interface Notification {
  method: string
  params: Params
}

export const READ_PROFILE = ':read-only'
/** Keeps our dynamic tools clear of the names that Codex reserves, such as "mcp". */
export const TOOL_PREFIX = `${BRIDGE_SERVER_NAME}_`

const SHELL_INVOCATION = /^\S*\/(?:sh|bash|zsh) -l?c (['"])(.*)\1$/s
const EXPIRED_THREAD =
  /thread not found|thread.*does not exist|no rollout found|failed to (?:load|find).*rollout|not found.*thread/i

/** The id of a thread, turn or item; never empty. */
export function idOf(value: unknown): string | undefined {
  return optionalText(asRecord(value).id) || undefined
}

export function textInput(text: string) {
  return { type: 'text', text, text_elements: [] }
}

export function dataUrl(mediaType: string, base64: string): string {
  return `data:${mediaType};base64,${base64}`
}

/** Threads that were started before the prefix existed still call the bare names. */
export function bridgeToolName(tool: string): string {
  return tool.startsWith(TOOL_PREFIX) ? tool.slice(TOOL_PREFIX.length) : tool
}

/** Item ids are unique only within a thread. */
export function childItemId(threadId: string, itemId: string): string {
  return `${threadId}:${itemId}`
}

/** A command as the person would type it, without the shell that Codex wraps it in. */
export function commandText(value: unknown): string {
  const command = Array.isArray(value) ? value.join(' ') : (optionalText(value) ?? '')
  return SHELL_INVOCATION.exec(command)?.[2] ?? command
}

/** The sentence of an error. Codex passes the model service's JSON error body through. */
export function codexError(error: unknown): string {
  const { message, codexErrorInfo } = asRecord(error)
  if (typeof message !== 'string') return ''
  const sentence = optionalText(asRecord(asRecord(parseJson(message)).error).message) ?? message
  return codexErrorInfo === 'unauthorized' ? `Codex is not signed in: ${sentence}` : sentence
}

/** Failures of the model service that Codex names without their HTTP status. */
const STATUS_OF_FAILURE: Record<string, number | undefined> = {
  usageLimitExceeded: 402,
  rateLimitExceeded: 429,
  serverOverloaded: 503,
  internalServerError: 500,
}

/** The HTTP status with which the model service failed, where Codex tells it. */
export function codexErrorStatus(error: unknown): unknown {
  const { codexErrorInfo } = asRecord(error)
  if (typeof codexErrorInfo === 'string') return STATUS_OF_FAILURE[codexErrorInfo]
  const [details] = Object.values(asRecord(codexErrorInfo)) // such as { httpConnectionFailed: { httpStatusCode: 503 } }
  return asRecord(details).httpStatusCode
}

/** The error for the session, when this failure says that Codex no longer has the thread. */
export function expiredThread(cause: unknown): NativeSessionExpiredError | undefined {
  const message = errorMessage(cause)
  return EXPIRED_THREAD.test(message) ? new NativeSessionExpiredError(message, { cause }) : undefined
}
