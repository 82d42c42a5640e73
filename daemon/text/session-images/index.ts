import type { ImageContent, Message, Model } from '@earendil-works/pi-ai'
import type { SessionEntry, SessionManager, ToolDefinition } from '@earendil-works/pi-coding-agent'
import Type from 'typebox'
import { isRecord } from '#shared/core/record.ts'
import { isDeepSeekFileModel } from '../deepseek-image-files/file-models.ts'
import {
  ImageBudgetError,
  INLINE_IMAGE_HIGH_BYTES,
  INLINE_IMAGE_HIGH_COUNT,
  INLINE_IMAGE_LOW_BYTES,
  INLINE_IMAGE_LOW_COUNT,
  MODEL_REQUEST_HIGH_BYTES,
  requestBytes,
} from './image-budget.ts'
import { imagePreview } from './image-preview.ts'
import { imageText, SESSION_IMAGE_ID, wireImages, type WireImage } from './wire-images.ts'

/** Type of the session entry that records which images were dropped from requests. */
export const IMAGE_OFFLOAD_ENTRY = 'brivalto-image-offload-v1'

/** OpenAI's own endpoint may get images as uploaded files, so its omissions are tracked separately. */
export type ImageScope = 'inline' | 'openai-inline'

/** An image of the last prepared request. */
interface Occurrence {
  /** As it was sent: the preview or the original. */
  image: ImageContent
  /** From a playtest. */
  game: boolean
  /** Part of what the model is looking at right now. */
  protected: boolean
}

type SessionFile = Pick<SessionManager, 'getBranch' | 'appendCustomEntry'>

/** Keeps the images of one session's requests within bounds. What the session stores never changes. */
export class SessionImages {
  readonly #file: SessionFile
  readonly #previewFolder: string
  /** By the stored image, which lives as long as the session. */
  readonly #previews = new WeakMap<ImageContent, ImageContent>()
  #occurrences = new Map<string, Occurrence>()

  constructor(file: SessionFile, previewFolder: string) {
    this.#file = file
    this.#previewFolder = previewFolder
  }

  /** Labels the context's images with ids and shrinks the large ones. */
  async prepare<Context extends { messages: Message[] }>(
    context: Context,
    model: Pick<Model<string>, 'api' | 'baseUrl'>,
    resizeReadImages = true,
  ): Promise<Context> {
    if (isDeepSeekFileModel(model)) return context
    const takeStored = storedImages(this.#file.getBranch())
    const current = currentMessages(context.messages)
    const occurrences = new Map<string, Occurrence>()
    const messages: Message[] = []
    for (const message of context.messages) {
      if (!hasImages(message)) messages.push(message)
      else {
        const prepared = await this.#prepared(message, takeStored(message), resizeReadImages)
        messages.push(prepared.message)
        for (const [id, image] of prepared.images)
          occurrences.set(id, { image, game: isPlaytest(message), protected: current.has(message) })
      }
    }
    this.#occurrences = occurrences
    return { ...context, messages }
  }

  /** A message as it is sent, and its images by the ids that it names. */
  async #prepared(
    message: MessageWithImages,
    stored: StoredImages | undefined,
    resizeReadImages: boolean,
  ): Promise<{ message: Message; images: Map<string, ImageContent> }> {
    const game = isPlaytest(message)
    const isRead = message.role === 'toolResult' && message.toolName === 'read'
    const images = new Map<string, ImageContent>()
    const content: typeof message.content = []
    let at = 0
    let hasJpeg = false
    for (const block of message.content) {
      if (block.type !== 'image') {
        content.push(block)
        continue
      }
      const original = stored?.images[at]
      const image = game || (isRead && resizeReadImages) ? await this.preview(block, game, original) : block
      hasJpeg ||= image !== block
      if (stored) {
        const id = `${stored.entryId}:${at}`
        images.set(id, image)
        content.push({ type: 'text', text: imageText(id) })
      }
      content.push(image)
      at++
    }
    return {
      message: { ...message, content: isRead && hasJpeg ? content.map(namedAsJpeg) : content },
      images,
    }
  }

  /** What is sent for an image; `stored` is the image that the session keeps for it. */
  async preview(image: ImageContent, game: boolean, stored = image): Promise<ImageContent> {
    const known = this.#previews.get(stored)
    if (known) return known === stored ? image : known
    const preview = await imagePreview(image, this.#previewFolder, game)
    this.#previews.set(stored, preview === image ? stored : preview)
    return preview
  }

  /** Drops the images that this branch dropped before. Returns those that remain. */
  applyOmissions(payload: unknown, scope: ImageScope): WireImage[] {
    const omitted = this.omitted(scope)
    return wireImages(payload).filter((image) => {
      if (!image.id || !omitted.has(image.id)) return true
      image.omit()
      return false
    })
  }

  /** Drops images until the payload fits, and returns whether it dropped any. `force` drops at least one. */
  budget(payload: unknown, scope: ImageScope, force = false): boolean {
    const images = this.applyOmissions(payload, scope)
    let count = images.length
    let bytes = images.reduce((sum, { data }) => sum + data.length, 0)
    // Measuring serializes the whole request, so that check comes last.
    const fits = (maxBytes: number, maxCount: number) =>
      bytes <= maxBytes && count <= maxCount && requestBytes(payload) <= MODEL_REQUEST_HIGH_BYTES
    if (!force && fits(INLINE_IMAGE_HIGH_BYTES, INLINE_IMAGE_HIGH_COUNT)) return false

    const omitted: string[] = []
    for (const { id, image } of this.#candidates(images)) {
      const isFirstForced = force && omitted.length === 0
      if (!isFirstForced && fits(INLINE_IMAGE_LOW_BYTES, INLINE_IMAGE_LOW_COUNT)) break
      image.omit()
      omitted.push(id)
      bytes -= image.data.length
      count--
    }
    if ((force && omitted.length === 0) || !fits(INLINE_IMAGE_HIGH_BYTES, INLINE_IMAGE_HIGH_COUNT))
      throw new ImageBudgetError(
        count <= INLINE_IMAGE_HIGH_COUNT && bytes < requestBytes(payload) / 2 ? 'text' : 'images',
      )
    if (omitted.length > 0) this.#file.appendCustomEntry(IMAGE_OFFLOAD_ENTRY, { scope, images: omitted })
    return omitted.length > 0
  }

  /** Ids of the images that this branch's requests leave out. */
  omitted(scope: ImageScope): Set<string> {
    const ids = this.#file.getBranch().flatMap((entry) => {
      if (entry.type !== 'custom' || entry.customType !== IMAGE_OFFLOAD_ENTRY) return []
      const { data } = entry
      return isRecord(data) && data.scope === scope && Array.isArray(data.images) ? data.images : []
    })
    return new Set(ids.filter((id) => typeof id === 'string'))
  }

  /** Playtest captures are dropped first, then the oldest images. */
  #candidates(images: WireImage[]) {
    const candidates = images.flatMap((image) => {
      const sent = image.id === undefined ? undefined : this.#occurrences.get(image.id)
      const isKnown = sent?.image.data === image.data && sent.image.mimeType === image.mime
      return image.id !== undefined && sent && isKnown && !sent.protected
        ? [{ id: image.id, image, game: sent.game }]
        : []
    })
    return [...candidates.filter(({ game }) => game), ...candidates.filter(({ game }) => !game)]
  }

  /** The tool with which the agent gets a dropped image back. */
  get recallTool(): ToolDefinition<typeof RecallInput> {
    return {
      name: 'recall_image',
      label: 'Recall Image',
      description:
        'Read an original image retained in this conversation, including screenshots omitted from model context. ' +
        'Use the imageId shown in its placeholder.',
      parameters: RecallInput,
      execute: async (_callId, { imageId }) => {
        const [entryId, at] = imageId.split(':')
        const entry = this.#file.getBranch().find(({ id }) => id === entryId)
        const image = entry && entryImages(entry)[Number(at)]
        if (!image) throw new Error('The image is not available on this conversation branch.')
        const text = `Original ${imageText(imageId)}`
        return { content: [{ type: 'text', text }, { ...image }], details: undefined }
      },
    }
  }
}

const RecallInput = Type.Object({ imageId: Type.String({ pattern: SESSION_IMAGE_ID }) })

type MessageWithImages = Extract<Message, { role: 'user' | 'toolResult' }> & {
  content: Exclude<Extract<Message, { role: 'user' }>['content'], string>
}

function hasImages(message: Message): message is MessageWithImages {
  return (message.role === 'user' || message.role === 'toolResult') && imageBlocks(message.content).length > 0
}

function isPlaytest(message: MessageWithImages): boolean {
  return message.role === 'toolResult' && message.toolName === 'game_use'
}

function imageBlocks(content: unknown): ImageContent[] {
  return Array.isArray(content) ? content.filter(isImage) : []
}

function isImage(block: unknown): block is ImageContent {
  return (
    isRecord(block) &&
    block.type === 'image' &&
    typeof block.data === 'string' &&
    typeof block.mimeType === 'string'
  )
}

function entryImages(entry: SessionEntry): ImageContent[] {
  if (entry.type === 'message' && 'content' in entry.message) return imageBlocks(entry.message.content)
  return entry.type === 'custom_message' ? imageBlocks(entry.content) : []
}

interface StoredImages {
  entryId: string
  images: ImageContent[]
}

/** Finds the entry that a context's message came from; each entry is found once. */
function storedImages(branch: SessionEntry[]) {
  const stored = new Map<string, StoredImages[]>()
  for (const entry of branch) {
    const images = entryImages(entry)
    const key = images.length > 0 && entryKey(entry)
    if (key) stored.set(key, [...(stored.get(key) ?? []), { entryId: entry.id, images }])
  }
  return (message: MessageWithImages): StoredImages | undefined => {
    const images = imageBlocks(message.content)
    const waiting = stored.get(messageKey(message)) ?? []
    const place = waiting.findIndex((entry) => areSame(entry.images, images))
    return place === -1 ? undefined : waiting.splice(place, 1)[0]
  }
}

function entryKey(entry: SessionEntry): string | undefined {
  if (entry.type === 'message') return messageKey(entry.message)
  if (entry.type !== 'custom_message') return undefined
  return messageKey({ role: 'user', timestamp: Date.parse(entry.timestamp) })
}

function messageKey(message: { role: string; timestamp: number; toolCallId?: string }): string {
  const { role, timestamp, toolCallId } = message
  return JSON.stringify([role === 'custom' ? 'user' : role, timestamp, toolCallId])
}

function areSame(one: ImageContent[], other: ImageContent[]): boolean {
  return (
    one.length === other.length &&
    one.every(({ data, mimeType }, at) => data === other[at]?.data && mimeType === other[at].mimeType)
  )
}

/** The person's last message and the last two tool results with images. */
function currentMessages(messages: Message[]): Set<Message> {
  const results = messages.filter((message) => message.role === 'toolResult' && hasImages(message))
  const last = messages.findLast(({ role }) => role === 'user')
  return new Set([...results.slice(-2), ...(last ? [last] : [])])
}

/** Corrects the image type in the tool's text to match the JPEG that the model gets. */
function namedAsJpeg<Block extends { type: string }>(block: Block): Block {
  if (!('text' in block) || typeof block.text !== 'string') return block
  return {
    ...block,
    text: block.text.replace('Read image file [image/png]', 'Read image file [image/jpeg]'),
  }
}
