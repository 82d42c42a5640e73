import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'

const MIB = 1024 * 1024

/** What a request may carry untouched. */
export const INLINE_IMAGE_HIGH_BYTES = 20 * MIB
export const INLINE_IMAGE_HIGH_COUNT = 64
/** The target once a request exceeds that, low enough that the next few requests needn't change again. */
export const INLINE_IMAGE_LOW_BYTES = 10 * MIB
export const INLINE_IMAGE_LOW_COUNT = 32
export const MODEL_REQUEST_HIGH_BYTES = 32 * MIB

const BUDGET_MESSAGE =
  'The model request exceeds the local image/history budget. Original images remain in the session. ' +
  'Reduce the current images or compact the text history before retrying.'

const TEXT_MESSAGE = 'The model request is too large. Its text fills it, not its images.'

/** A request is too large even without every image that may be dropped. */
export class ImageBudgetError extends Error {
  readonly status = 413
  readonly code = 'request_size_exceeded'

  /** Where text fills the request, the framework compacts the conversation and sends it again. */
  readonly filledBy: 'images' | 'text'

  constructor(filledBy: 'images' | 'text' = 'images') {
    super(filledBy === 'images' ? BUDGET_MESSAGE : TEXT_MESSAGE)
    this.filledBy = filledBy
  }
}

/** A synthetic error response, so that the person reads the reason instead of a connection error. */
export function localImageError({ status, code, message }: ImageBudgetError): Response {
  return Response.json(
    { error: { type: 'invalid_request_error', code, message } },
    { status, headers: { 'x-should-retry': 'false' } },
  )
}

/**
 * Strips the status from our own refusal of images. With it, the framework would assume a context overflow and compact,
 * replacing the images that the person just sent with a summary.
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
    const raw = this[key] // the value before `Buffer.toJSON` turned it into an array
    return raw instanceof Uint8Array ? base64(raw) : value
  })
  return Buffer.byteLength(text)
}

export function base64(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64')
}
