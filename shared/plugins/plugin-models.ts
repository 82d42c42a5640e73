import { countText } from '#shared/core/limit-text.ts'
import { isRecord } from '#shared/core/record.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'

/** What a plugin may ask of the person's language models. Texts are counted in UTF-16 units. */
export const PLUGIN_MODEL_LIMITS = {
  systemChars: 20_000,
  messages: 40,
  /** All the text of a request, the system prompt included. */
  textChars: 200_000,
  images: 8,
  /** The length of one image as base64. */
  imageChars: 7_000_000,
  maxTokens: 8192,
  defaultMaxTokens: 2048,
  /** Requests of one plugin at once. */
  concurrent: 3,
  perMinute: 30,
  /** Enough for the longest answer of a model on the person's own computer, which may think first. */
  timeoutMs: 10 * 60_000,
} as const

/** The largest image before its encoding. */
export const PLUGIN_MODEL_IMAGE_MAX_BYTES = Math.floor(PLUGIN_MODEL_LIMITS.imageChars / 4) * 3

export interface PluginModelMessage {
  role: 'user' | 'assistant'
  text: string
  /** Only in the person's messages. */
  images?: PluginModelImage[]
}

export interface PluginModelImage {
  /** Base64. */
  data: string
  type: string
}

export interface PluginModelRequest {
  system?: string
  /** Oldest first; the last one is the person's. */
  messages: PluginModelMessage[]
  /** The answer is wanted as JSON. */
  json?: true
  maxTokens?: number
  /** Absent for the default one. */
  model?: ModelRef
}

export interface PluginModelSummary extends ModelRef {
  name: string
  images: boolean
  default?: true
}

export interface PluginModelAnswer {
  text: string
  model: ModelRef
  usage: { input: number; output: number }
  stopReason: 'stop' | 'length'
  json?: unknown
}

export type Reading<Request> = { ok: true; request: Request } | { ok: false; error: string }

/** Checks a plugin's request before it runs, and says in a sentence for its author what is wrong with it. */
export function readPluginModelRequest(value: unknown): Reading<PluginModelRequest> {
  return reading(() => readRequest(value))
}

/** Runs a reader up to its first failed `check`. */
export function reading<Request>(read: () => Request): Reading<Request> {
  try {
    return { ok: true, request: read() }
  } catch (error) {
    if (error instanceof Refusal) return { ok: false, error: error.message }
    throw error
  }
}

class Refusal extends Error {}

export function check(holds: boolean, refusal: string): asserts holds {
  if (!holds) throw new Refusal(refusal)
}

const MODEL_PART = /^[a-zA-Z0-9._:/@+-]{1,200}$/

function readRequest(value: unknown): PluginModelRequest {
  check(isRecord(value), 'A model request is an object')
  const { system, messages: given, json, maxTokens, model } = value
  const limits = PLUGIN_MODEL_LIMITS
  check(
    system === undefined || (typeof system === 'string' && system.length <= limits.systemChars),
    `system is text of at most ${countText(limits.systemChars)} characters`,
  )
  check(
    Array.isArray(given) && given.length > 0 && given.length <= limits.messages,
    `messages is a list of 1 to ${limits.messages} messages`,
  )
  const messages = given.map(readMessage)
  const length = messages.reduce((sum, { text }) => sum + text.length, system?.length ?? 0)
  check(length <= limits.textChars, `a request's text is at most ${countText(limits.textChars)} characters`)
  const images = messages.reduce((sum, message) => sum + (message.images?.length ?? 0), 0)
  check(images <= limits.images, `a request has at most ${limits.images} images`)
  check(messages.at(-1)?.role === 'user', "the last message is the user's")
  check(json === undefined || typeof json === 'boolean', 'json is true or false')
  check(
    maxTokens === undefined ||
      (typeof maxTokens === 'number' &&
        Number.isInteger(maxTokens) &&
        maxTokens >= 1 &&
        maxTokens <= limits.maxTokens),
    `maxTokens is a whole number from 1 to ${countText(limits.maxTokens)}`,
  )
  return {
    ...(system && { system }),
    messages,
    ...(json && { json }),
    ...(maxTokens !== undefined && { maxTokens }),
    ...(model !== undefined && { model: readModel(model) }),
  }
}

function readMessage(value: unknown, index: number): PluginModelMessage {
  const place = `messages[${index}]`
  check(isRecord(value), `${place} is an object`)
  const { role, text, images: given } = value
  check(role === 'user' || role === 'assistant', `${place}.role is user or assistant`)
  check(typeof text === 'string', `${place}.text is text`)
  if (given === undefined) {
    check(text.trim() !== '', `${place} has no text or images`)
    return { role, text }
  }
  check(role === 'user', `${place} is the assistant's, which has no images`)
  check(Array.isArray(given), `${place}.images is a list`)
  const images = given.map(readImage)
  check(text.trim() !== '' || images.length > 0, `${place} has no text or images`)
  return { role, text, images }
}

const IMAGE_TYPES = new Set<unknown>(['image/png', 'image/jpeg', 'image/webp', 'image/gif'])
export const BASE64 = /^[a-zA-Z0-9+/]+={0,2}$/

function readImage(value: unknown): PluginModelImage {
  const { data, type } = isRecord(value) ? value : {}
  check(
    typeof type === 'string' && IMAGE_TYPES.has(type),
    "an image's type is image/png, image/jpeg, image/webp or image/gif",
  )
  check(
    typeof data === 'string' && data.length <= PLUGIN_MODEL_LIMITS.imageChars && BASE64.test(data),
    `an image's data is base64 of at most ${countText(PLUGIN_MODEL_LIMITS.imageChars)} characters`,
  )
  return { data, type }
}

/** `list` is the method that gives the models to choose from. */
export function readModel(value: unknown, list = 'models.list'): ModelRef {
  const { provider, id } = isRecord(value) ? value : {}
  check(
    typeof provider === 'string' &&
      typeof id === 'string' &&
      MODEL_PART.test(provider) &&
      MODEL_PART.test(id),
    `model is { provider, id }, one of ${list}`,
  )
  return { provider, id }
}
