import { isRecord } from '#shared/core/record.ts'

export const MEDIA_INPUT_MAX_BYTES = 100 * 1024 * 1024
const MAX_FILES = 16
const MAX_TOTAL_BYTES = 200 * 1024 * 1024
const MAX_BODY_BYTES = 200 * 1024 * 1024
const MAX_TEXT_BYTES = 1024 * 1024
const MAX_VALUES = 10_000
const MAX_DEPTH = 64
const MAX_FIELDS = 64
/** Around the data in "data:<type>;base64,…". */
const DATA_URL_FRAME = 32

interface InputFile {
  bytes: Uint8Array<ArrayBuffer>
  mediaType: string
  name: string
}

/** What an adapter gets of a file. It is bound to the content, so the same input always has the same handle. */
export interface MediaFileHandle {
  file: string
  mediaType: string
  byteLength: number
}

/** The media that one generation hands to its adapter, which only names them: the service puts them into requests. */
export class MediaInputFiles {
  #files = new Map<string, InputFile>()
  #size = 0

  async add(bytes: Uint8Array, mediaType: string, name: string): Promise<MediaFileHandle> {
    const byteLength = bytes.length
    if (byteLength === 0 || byteLength > MEDIA_INPUT_MAX_BYTES)
      throw new Error('Media input must be between 1 byte and 100 MB')
    const type = Buffer.from(`${mediaType}\0`)
    const copy = new Uint8Array(type.length + byteLength)
    copy.set(type)
    copy.set(bytes, type.length)
    const file = Buffer.from(await crypto.subtle.digest('SHA-256', copy)).toString('hex')
    if (!this.#files.has(file)) {
      if (this.#files.size === MAX_FILES || this.#size + byteLength > MAX_TOTAL_BYTES)
        throw new Error('Too many media input files')
      this.#files.set(file, { bytes: copy.subarray(type.length), mediaType, name })
      this.#size += byteLength
    }
    return { file, mediaType, byteLength }
  }

  /** The value as JSON, with each `{ "$mediaFile": id }` replaced by the file's data URL. */
  json(value: unknown): string {
    let values = 0
    let size = 0
    const count = (bytes: number) => {
      size += bytes
      if (size > MAX_BODY_BYTES) throw bodyTooLarge()
    }
    const expand = (item: unknown, depth: number): unknown => {
      if (++values > MAX_VALUES || depth > MAX_DEPTH) throw new Error('Media request JSON is too complex')
      if (Array.isArray(item)) {
        count(item.length + 2)
        return item.map((each) => expand(each, depth + 1))
      }
      if (!isRecord(item)) {
        count(Buffer.byteLength(JSON.stringify(item) ?? 'null') + 1)
        return item
      }
      if (Object.hasOwn(item, '$mediaFile')) return this.#dataUrl(item, count)
      count(2)
      const entries = Object.entries(item).map(([key, each]) => {
        count(Buffer.byteLength(JSON.stringify(key)) + 2)
        return [key, expand(each, depth + 1)]
      })
      return Object.fromEntries(entries)
    }
    return JSON.stringify(expand(value, 0))
  }

  /** A form of text fields and files, in their order. */
  multipart(fields: unknown): FormData {
    if (!Array.isArray(fields) || fields.length === 0 || fields.length > MAX_FIELDS)
      throw new Error('Multipart needs 1 to 64 fields')
    const form = new FormData()
    let fileBytes = 0
    let textBytes = 0
    for (const field of fields as unknown[]) {
      if (!isRecord(field) || !isFieldName(field.name)) throw new Error('Invalid multipart field')
      if ('file' in field) {
        const file = this.#fileField(field)
        fileBytes += file.size
        if (fileBytes + textBytes > MAX_BODY_BYTES) throw bodyTooLarge()
        form.append(field.name, file)
      } else {
        const text = textField(field)
        textBytes += Buffer.byteLength(text)
        if (textBytes > MAX_TEXT_BYTES || fileBytes + textBytes > MAX_BODY_BYTES)
          throw new Error('Multipart text is too large')
        form.append(field.name, text)
      }
    }
    return form
  }

  #file(id: unknown): InputFile {
    const file = typeof id === 'string' && this.#files.get(id)
    if (!file) throw new Error('Media input file is not available in this generation')
    return file
  }

  #dataUrl(placeholder: Record<string, unknown>, count: (bytes: number) => void) {
    if (!hasOnly(placeholder, '$mediaFile', 'mediaType')) throw new Error('Invalid media file placeholder')
    const { bytes, mediaType } = this.#file(placeholder.$mediaFile)
    const { mediaType: type = mediaType } = placeholder
    if (typeof type !== 'string' || !/^[A-Za-z\d.+-]+\/[A-Za-z\d.+-]+$/.test(type))
      throw new Error('Invalid media file type')
    count(Math.ceil(bytes.length / 3) * 4 + type.length + DATA_URL_FRAME)
    return `data:${type};base64,${Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')}`
  }

  #fileField(field: Record<string, unknown>) {
    if (!hasOnly(field, 'name', 'file', 'filename')) throw new Error('Invalid multipart file field')
    const { bytes, mediaType, name } = this.#file(field.file)
    const { filename = name } = field
    if (typeof filename !== 'string' || !/^(?!\.{1,2}$)[\w.-]{1,200}$/.test(filename))
      throw new Error('Invalid multipart filename')
    return new File([bytes], filename, { type: mediaType })
  }
}

function textField(field: Record<string, unknown>): string {
  if (!hasOnly(field, 'name', 'value') || typeof field.value !== 'string')
    throw new Error('Invalid multipart text field')
  return field.value
}

function isFieldName(name: unknown): name is string {
  return typeof name === 'string' && /^[^\r\n\0]{1,200}$/.test(name)
}

function hasOnly(value: object, ...keys: string[]) {
  return Object.keys(value).every((key) => keys.includes(key))
}

function bodyTooLarge() {
  return new Error('Media request body is larger than 200 MB')
}
