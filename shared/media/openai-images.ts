import type { IMAGE_OUTPUT_FORMATS } from '#shared/core/contracts.ts'
import { hasControlCharacter } from '#shared/core/control-characters.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { asRecord } from '#shared/core/record.ts'

export const OPENAI_DEFAULT_BASE_URL = 'https://api.openai.com/v1'

/** Images use the chat connection's key, a key and address of their own, or are off. */
export const OPENAI_IMAGE_MODES = ['connection', 'separate', 'disabled'] as const
export type OpenAIImageMode = (typeof OPENAI_IMAGE_MODES)[number]

export const OPENAI_IMAGE_TEMPLATES = ['gpt-image-1', 'gpt-image-2'] as const
const MAX_TEXT_LENGTH = 200

/** A model id that the person offers, with the family whose sizes and limits it has. */
export interface OpenAIImageModel {
  id: string
  name: string
  template: (typeof OPENAI_IMAGE_TEMPLATES)[number]
  enabled: boolean
}

export interface OpenAIImageInput {
  mode: OpenAIImageMode
  baseUrl: string
  /** Left out, the stored key stays as long as the address does. */
  apiKey?: string
  models: OpenAIImageModel[]
  outputFormat?: (typeof IMAGE_OUTPUT_FORMATS)[number]
}

export interface OpenAIImageView extends Required<Omit<OpenAIImageInput, 'apiKey'>> {
  /** A separate key is stored. */
  configured: boolean
  /** Chat is connected with an API key. */
  connectionAvailable: boolean
  connectionBaseUrl?: string
}

export interface OpenAIImageDiscovery {
  mode: 'connection' | 'separate'
  baseUrl?: string
  apiKey?: string
}

/** The trimmed entry; fails with a sentence for the person. */
export function normalizeOpenAIImageModel(value: unknown): OpenAIImageModel {
  const { id: givenId, name, template, enabled } = asRecord(value)
  const id = trimmedText(givenId)
  if (!/^\S+$/.test(id) || !isPlainText(id)) throw new Error('Enter a valid image model ID')
  if (typeof name !== 'string' || !isPlainText(name)) throw new Error('Enter a valid image model name')
  if (!isOneOf(OPENAI_IMAGE_TEMPLATES, template) || typeof enabled !== 'boolean')
    throw new Error('Choose an image model template and enable state')
  return { id, name: name.trim() || id, template, enabled }
}

function isPlainText(text: string) {
  return text.length <= MAX_TEXT_LENGTH && !hasControlCharacter(text)
}
