import { isRecord } from '#shared/core/record.ts'
import { base64 } from './image-budget.ts'

/** An inline image of a provider's request: a view into the payload. */
export interface WireImage {
  /** Base64 as it stands in the payload. */
  data: string
  mime: string
  /** Absent when the conversation's file doesn't hold the image. */
  id?: string
  /** Replaces the image with a text that names it. */
  omit(): void
  /** Names an uploaded file in place of the image; only where the interface takes one. */
  file?: (id: string) => void
}

const ID = '[a-zA-Z0-9_-]+:[0-9]+'
export const SESSION_IMAGE_ID = `^${ID}$`
const MARKER = new RegExp(`^Session image: (${ID})`, 'gm')
const PLACEHOLDER = new RegExp(`\\[Image omitted from model context\\. Session image: (${ID})`, 'g')

/** The label placed right before an image, so that images can be identified in any provider's payload format. */
export function imageText(id: string): string {
  return `Session image: ${id}. Use recall_image with this imageId to inspect the original again.`
}

export function omittedText(id: string | undefined): string {
  return `[Image omitted from model context.${id ? ` ${imageText(id)}` : ''}]`
}

type Block = Record<string, unknown>

/** The images of a payload of any interface, in its order, each with the id that the text before it names. */
export function wireImages(payload: unknown): WireImage[] {
  const found: FoundImage[] = []
  walk(payload, [], found)
  return found
}

interface FoundImage extends WireImage {
  block: Block
  kind: InlineImage['kind']
}

/** `ids` belongs to the list that is being walked: each image takes the next one. */
function walk(value: unknown, ids: string[], found: FoundImage[]) {
  if (Array.isArray(value)) return walkList(value, ids, found)
  if (!isRecord(value) || value instanceof Uint8Array) return
  const { functionResponse } = value
  if (isRecord(functionResponse) && Array.isArray(functionResponse.parts)) {
    found.push(...functionImages(functionResponse, functionResponse.parts))
    return
  }
  const inline = inlineImage(value)
  if (inline) {
    found.push(foundImage(value, inline, ids.shift()))
    return
  }
  if (isImageReference(value)) ids.shift()
  for (const member of Object.values(value)) walk(member, [], found)
}

/** The text of a separate message with the images of the tool results before it, as some adapters send them. */
const TOOL_IMAGE_TURNS = new Set<unknown>(['Attached image(s) from tool result:', 'Tool result image:'])
/** An assistant message that an adapter puts between tool results and their images. */
const FILLER_ANSWER = 'I have processed the tool results.'

function walkList(list: unknown[], parentIds: string[], found: FoundImage[]) {
  let ids = [...parentIds]
  let toolIds: string[] = []
  for (const element of list) {
    if (isRecord(element)) {
      const { role, content, text } = element
      const parts = [content, element.parts].find(Array.isArray) ?? []
      if (role === 'user' && isRecord(parts[0]) && TOOL_IMAGE_TURNS.has(parts[0].text)) {
        walkList(parts, toolIds, found)
        toolIds = []
        continue
      }
      const responses = parts.flatMap((part) => functionResponseText(part) ?? [])
      if (role === 'tool' && typeof content === 'string') toolIds.push(...markedIds(content))
      else if (responses.length > 0) toolIds.push(...responses.flatMap(markedIds))
      else if (typeof role === 'string' && !(role === 'assistant' && content === FILLER_ANSWER)) toolIds = []
      if (typeof text === 'string') ids = idsAfter(text, ids)
    }
    walk(element, ids, found)
  }
}

/** The ids of the images that follow a text. */
function idsAfter(text: string, ids: string[]): string[] {
  const marked = markedIds(text)
  return placeholderIds(text).reduce(
    (left, omitted) => left.slice(left.indexOf(omitted) + 1),
    marked.length > 0 ? marked : ids,
  )
}

function markedIds(text: string): string[] {
  const omitted = new Set(placeholderIds(text))
  return [...text.matchAll(MARKER)].map((match) => match[1]!).filter((id) => !omitted.has(id))
}

function placeholderIds(text: string): string[] {
  return [...text.matchAll(PLACEHOLDER)].map((match) => match[1]!)
}

/** The text of a function response whose images, if any, come in a later message. */
function functionResponseText(part: unknown): string | undefined {
  if (!isRecord(part) || !isRecord(part.functionResponse)) return undefined
  return Array.isArray(part.functionResponse.parts) ? undefined : responseText(part.functionResponse)
}

function responseText({ response }: Block): string {
  const text = isRecord(response) ? (response.output ?? response.error) : undefined
  return typeof text === 'string' ? text : ''
}

/** A function response can't hold text beside its images, so dropped ones are named in its own text. */
function functionImages(holder: Block, parts: unknown[]): FoundImage[] {
  const found: FoundImage[] = []
  walkList(parts, markedIds(responseText(holder)), found)
  const { response } = holder
  if (!isRecord(response)) return found
  return found.map((image) => {
    if (image.kind !== 'google') return image
    const omit = () => {
      parts.splice(parts.indexOf(image.block), 1)
      if (parts.length === 0) delete holder.parts
      const text = `${responseText(holder)}\n${omittedText(image.id)}`
      response[typeof response.error === 'string' ? 'error' : 'output'] = text
    }
    return { ...image, omit }
  })
}

function foundImage(block: Block, { kind, data, mime }: InlineImage, id: string | undefined): FoundImage {
  const replace = (fields: Block) => {
    for (const name of Object.keys(block)) delete block[name]
    Object.assign(block, fields)
  }
  return {
    block,
    kind,
    data,
    mime,
    ...(id && { id }),
    omit: () => replace({ ...PLACEHOLDER_TYPES[kind], text: omittedText(id) }),
    ...(kind === 'responses' && {
      file(fileId: string) {
        delete block.image_url
        block.file_id = fileId
      },
    }),
  }
}

interface InlineImage {
  kind: 'responses' | 'completions' | 'anthropic' | 'google' | 'bedrock'
  data: string
  mime: string
}

const PLACEHOLDER_TYPES: Record<InlineImage['kind'], Block> = {
  responses: { type: 'input_text' },
  completions: { type: 'text' },
  anthropic: { type: 'text' },
  google: {},
  bedrock: {},
}
const BEDROCK_FORMATS = new Set<unknown>(['jpeg', 'png', 'gif', 'webp'])

function inlineImage(block: Block): InlineImage | undefined {
  const { type, image_url: url, source, image } = block
  if (type === 'input_image') return dataUrlImage('responses', url)
  if (type === 'image_url' && isRecord(url)) return dataUrlImage('completions', url.url)
  if (type === 'image' && isRecord(source) && source.type === 'base64')
    return dataImage('anthropic', source.data, source.media_type)
  const inline = block.inlineData ?? block.inline_data
  if (isRecord(inline)) return dataImage('google', inline.data, inline.mimeType ?? inline.mime_type)
  if (!isRecord(image) || !BEDROCK_FORMATS.has(image.format) || !isRecord(image.source)) return undefined
  const { bytes } = image.source
  return bytes instanceof Uint8Array
    ? { kind: 'bedrock', data: base64(bytes), mime: `image/${String(image.format)}` }
    : undefined
}

const DATA_URL = /^data:(image\/[a-zA-Z0-9_.+-]+);base64,([a-zA-Z0-9+/=\r\n]*)$/

function dataUrlImage(kind: InlineImage['kind'], url: unknown): InlineImage | undefined {
  const [, mime, data] = (typeof url === 'string' && DATA_URL.exec(url)) || []
  return mime !== undefined && data !== undefined ? { kind, data, mime } : undefined
}

function dataImage(kind: InlineImage['kind'], data: unknown, mime: unknown): InlineImage | undefined {
  if (typeof data !== 'string' || typeof mime !== 'string' || !mime.startsWith('image/')) return undefined
  return { kind, data, mime }
}

/** An image that the request only names, by a file or an address. */
function isImageReference({ type, file_id: fileId, image_url: url }: Block): boolean {
  if (type === 'input_image') return typeof fileId === 'string' || typeof url === 'string'
  return type === 'image_url' && isRecord(url) && typeof url.url === 'string'
}
