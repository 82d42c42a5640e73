import type { AssistantMessage, ImageContent } from '@earendil-works/pi-ai'
import {
  PROMPT_IMAGE_MEDIA_TYPES,
  type AgentMessagePhase,
  type ConversationAttachment,
  type PromptImage,
  type PromptImageMediaType,
} from '#shared/agent/turns.ts'
import { record } from './json-values.ts'

/** The text of a message or tool result. */
export function textContent(content: unknown): string {
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return ''
  return content
    .map((block) => {
      const { type, text } = record(block) ?? {}
      return type === 'text' && typeof text === 'string' ? text : ''
    })
    .join('')
}

export function imageContent(content: unknown): PromptImage[] {
  if (!Array.isArray(content)) return []
  return content.flatMap((block) => {
    const { type, mimeType, data, url } = record(block) ?? {}
    if (type !== 'image' || !isPromptImageMediaType(mimeType) || typeof data !== 'string') return []
    return [{ mediaType: mimeType, data, ...(typeof url === 'string' && { url }) }]
  })
}

export function isPromptImageMediaType(value: unknown): value is PromptImageMediaType {
  return PROMPT_IMAGE_MEDIA_TYPES.some((known) => known === value)
}

/** The largest image that the model itself sees; the agent can read any other by its path. */
const MAX_PROMPT_IMAGE_BYTES = 20 * 1024 * 1024

export function isSentAsImage<Attachment extends Pick<ConversationAttachment, 'mediaType' | 'size'>>(
  attachment: Attachment,
): attachment is Attachment & { mediaType: PromptImageMediaType } {
  return isPromptImageMediaType(attachment.mediaType) && attachment.size <= MAX_PROMPT_IMAGE_BYTES
}

/** Stored images have no names. Those of attached files come last, in the order of the files. */
export function withFileNames(images: PromptImage[], attachments: ConversationAttachment[]): PromptImage[] {
  const files = attachments.filter(isSentAsImage)
  const firstFile = images.length - files.length
  return images.map((image, at) => {
    const file = files[at - firstFile]
    return file ? { ...image, name: file.relativePath } : image
  })
}

/** For the files that images are kept in. */
export const IMAGE_EXTENSIONS: Record<PromptImageMediaType, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
}

/** A prompt image in the framework's format. */
export function toPiImage({ mediaType, data }: PromptImage): ImageContent {
  return { type: 'image', mimeType: mediaType, data }
}

/** The phase that the provider gave a text block, if it did. */
export function assistantBlockPhase(content: unknown): AgentMessagePhase | undefined {
  const block = record(content)
  if (block?.type !== 'text') return undefined
  return phase(block.phase) ?? phase(signaturePhase(block.textSignature))
}

function phase(value: unknown): AgentMessagePhase | undefined {
  return value === 'commentary' || value === 'final_answer' ? value : undefined
}

function signaturePhase(signature: unknown): unknown {
  if (typeof signature !== 'string' || !signature.startsWith('{')) return undefined
  try {
    return record(JSON.parse(signature))?.phase
  } catch {
    return undefined // signatures are provider-specific, and most aren't JSON
  }
}

/** The phase of a block in a finished message. */
export function assistantMessagePhase(content: unknown, stopReason: string): AgentMessagePhase | undefined {
  const own = assistantBlockPhase(content)
  if (own) return own
  if (stopReason === 'toolUse') return 'commentary'
  return stopReason === 'stop' || stopReason === 'length' ? 'final_answer' : undefined
}

/** A cut answer that the framework was told is complete, since it would drop it from the context. */
export interface KeptAnswer extends AssistantMessage {
  isCut?: true
}

/** The place of the text at which the model reached its output limit; -1 when it hadn't begun one, else `undefined`. */
export function cutTextIndex({ content, stopReason, isCut }: KeptAnswer): number | undefined {
  return isCut || stopReason === 'length' ? content.findLastIndex(({ type }) => type === 'text') : undefined
}

export function threadItemStatus(stopReason: string): 'completed' | 'failed' | 'cancelled' {
  if (stopReason === 'error') return 'failed'
  return stopReason === 'aborted' ? 'cancelled' : 'completed'
}
