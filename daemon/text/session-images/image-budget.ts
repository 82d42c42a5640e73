import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'

const MIB = 1024 * 1024

/** What a request may carry untouched. */
export const INLINE_IMAGE_HIGH_BYTES = 20 * MIB
export const INLINE_IMAGE_HIGH_COUNT = 64
/** What it is brought down to once it carries more, so that the next few requests needn't change again. */
export const INLINE_IMAGE_LOW_BYTES = 10 * MIB
export const INLINE_IMAGE_LOW_COUNT = 32
export const MODEL_REQUEST_HIGH_BYTES = 32 * MIB

const BUDGET_MESSAGE =
  'The model request exceeds the local image/history budget. Original images remain in the session. ' +
  'Reduce the current images or compact the text history before retrying.'

/** A request is too large although everything that may be left out is. */
export class ImageBudgetError extends Error {
  readonly status = 413
  readonly code = 'request_size_exceeded'

  constructor() {
    super(BUDGET_MESSAGE)
  }
}

/** Stands in for the provider's answer, so that the person reads the reason in place of a lost connection. */
export function localImageError({ status, code, message }: ImageBudgetError): Response {
  return Response.json(
    { error: { type: 'invalid_request_error', code, message } },
    { status, headers: { 'x-should-retry': 'false' } },
  )
}

/**
 * Leaves only the sentence of a refused request. With its status the agent framework would take it for a conversation
 * that is too long, and answer a summary in place of the images that the person just sent.
 */
export const budgetFailureExtension: ExtensionFactory = (agent) => {
  agent.on('message_end', ({ message }) => {
    if (message.role === 'assistant' && message.errorMessage?.includes(BUDGET_MESSAGE))
      return { message: { ...message, errorMessage: BUDGET_MESSAGE } }
  })
}

/** The size of a request as it is sent, raw bytes as base64. */
export function requestBytes(payload: unknown): number {
  const text = JSON.stringify(payload, function (this: Record<string, unknown>, key, value: unknown) {
    const raw = this[key] // before a buffer turned itself into a list of numbers
    return raw instanceof Uint8Array ? base64(raw) : value
  })
  return Buffer.byteLength(text)
}

export function base64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
}
