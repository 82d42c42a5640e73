/*
 * Turns session entries into lighter copies for display, in which long tool results are cut and
 * image data gives way to a URL from the image store. The kinds of entry keep their content in
 * different places, so `shownEntry` picks the place and `shownMessage` does the work: it cuts
 * first, then links images. The input is not mutated, and a message that needs no change comes
 * back as the same object.
 */
import type { FileEntry } from '@earendil-works/pi-coding-agent'
import { isPromptImageMediaType } from '../messages/message-content.ts'
import { boundToolOutput, MAX_TOOL_OUTPUT } from '../messages/tool-output.ts'
import type { ConversationImageStore } from './conversation-images.ts'

interface ContentBlock {
  type: string
  text?: string
  mimeType?: string
  data?: string
}

interface ContentMessage {
  role?: string
  content?: unknown
}

/** An entry as a view holds it: long tool output cut, images as links. */
export function shownEntry(entry: FileEntry, projectId: string, images: ConversationImageStore): FileEntry {
  switch (entry.type) {
    case 'message':
      return withMessage(entry, 'message', shownMessage(entry.message, projectId, images))
    case 'context_edit':
      return withMessage(entry, 'replacement', shownMessage(entry.replacement ?? {}, projectId, images))
    case 'custom_message':
      return shownMessage(entry, projectId, images)
    default:
      return entry
  }
}

function withMessage<Entry extends object>(entry: Entry, field: keyof Entry, message: object): Entry {
  // A `null` replacement must stay `null`: `shownEntry` passed `{}` in its place, which would
  // otherwise be stored here.
  return entry[field] === message || entry[field] === null ? entry : { ...entry, [field]: message }
}

function shownMessage<Message extends ContentMessage>(
  message: Message,
  projectId: string,
  images: ConversationImageStore,
): Message {
  if (!Array.isArray(message.content)) return message
  const blocks = message.content as ContentBlock[]
  const cut = message.role === 'toolResult' ? shownToolOutput(blocks) : blocks
  const content = cut.some(isImage) ? cut.map((block) => linked(block, projectId, images)) : cut
  // Both steps hand back the same array when they change nothing, so identity tells whether a copy
  // is needed.
  return content === blocks ? message : { ...message, content }
}

/** Merges a long result's text blocks into one truncated block, at the position of the first. */
export function shownToolOutput<Block extends { type: string; text?: string }>(content: Block[]): Block[] {
  const texts = content.filter(({ type }) => type === 'text')
  const length = texts.reduce((sum, { text = '' }) => sum + text.length, 0)
  if (length <= MAX_TOOL_OUTPUT) return content
  const text = boundToolOutput(texts.map((block) => block.text ?? '').join(''))
  // Text, image, text over the limit becomes the joined and cut text, then the image; the second
  // text disappears.
  return content.flatMap((block) => {
    if (block.type !== 'text') return [block]
    return block === texts[0] ? [{ ...block, text }] : []
  })
}

function isImage({ type }: ContentBlock) {
  return type === 'image'
}

function linked(block: ContentBlock, projectId: string, images: ConversationImageStore): ContentBlock {
  if (!isImage(block)) return block
  const { mimeType, data } = block
  // An image of another type or without data keeps its place as an empty block and gets no URL.
  if (!isPromptImageMediaType(mimeType) || !data) return { ...block, data: '' }
  return {
    ...block,
    data: '',
    url: images.project(projectId, { mediaType: mimeType, data }).url,
  } as ContentBlock
}
