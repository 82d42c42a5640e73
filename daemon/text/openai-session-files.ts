import { createHash } from 'node:crypto'
import { join } from 'node:path'
import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { isRecord } from '#shared/core/record.ts'
import { peekJson } from './json-request.ts'
import { fileForEach } from './provider-files/file-for-each.ts'
import { FileRecords, isExpiring, type UsedFile } from './provider-files/file-records.ts'
import { SharedWork } from './provider-files/shared-work.ts'
import { wireImages, type WireImage } from './session-images/wire-images.ts'

export const OPENAI_ORIGIN = 'https://api.openai.com'

const FILE_TTL_SECONDS = 7 * 24 * 60 * 60
/** A file that OpenAI confirmed more recently is used without asking again. */
const VERIFICATION_MS = 5 * 60_000
const RESOLUTION_TIMEOUT = 120_000
const MAX_IMAGES = 1500
const MAX_IMAGE_BYTES = 512 * 1024 * 1024

const FileRecord = Type.Object({
  id: Type.String({ pattern: '^file-[a-zA-Z0-9_-]+$' }),
  bytes: Type.Number(),
  /** In milliseconds. */
  verifiedAt: Type.Number(),
  /** In seconds, as OpenAI counts. */
  expiresAt: Type.Number(),
})
type FileRecord = Type.Static<typeof FileRecord>

const checkMetadata = jsonCheck(Type.Pick(FileRecord, ['id', 'bytes']))

type Fetch = typeof fetch

/** Hands the images of requests to OpenAI as uploaded files, each uploaded once for everybody with the same key. */
export class OpenAISessionFiles {
  readonly #folder: string
  readonly #records = new FileRecords<FileRecord>(jsonCheck(FileRecord))
  readonly #uploads = new SharedWork<FileRecord>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** Names a file in place of every inline image of a Responses request. A failure leaves the request as it was. */
  async replace(
    payload: unknown,
    headers: Headers,
    delegate: Fetch,
    signal: AbortSignal,
  ): Promise<UsedFile[]> {
    const images = wireImages(payload).filter(({ file }) => file !== undefined)
    const bytes = images.reduce((sum, { data }) => sum + Buffer.byteLength(data, 'base64'), 0)
    if (images.length > MAX_IMAGES || bytes > MAX_IMAGE_BYTES)
      throw new Error('OpenAI image files exceed the request image limit')

    const scope = join(this.#folder, openAIRequestScope(headers))
    const files = await fileForEach(images, signal, async (image, limit) => {
      const content = imageContent(image)
      const path = join(scope, `${content.digest}.json`)
      const { id } = await this.#uploads.run(path, limit, (unused) =>
        this.#load(path, content, {
          headers: credentials(headers),
          delegate,
          signal: AbortSignal.any([unused, AbortSignal.timeout(RESOLUTION_TIMEOUT)]),
        }),
      )
      return { path, id }
    })
    for (const [at, { id }] of files.entries()) images[at]!.file!(id)
    return [...new Map(files.map((file) => [`${file.path}\n${file.id}`, file])).values()]
  }

  /** Forgets files that OpenAI refused, unless they were uploaded anew meanwhile. */
  async invalidate(files: readonly UsedFile[]): Promise<void> {
    await Promise.all(files.map(({ path, id }) => this.#records.remove(path, id)))
  }

  async #load(path: string, image: ImageFile, request: FileRequest): Promise<FileRecord> {
    const record = await this.#records.read(path)
    const isUsable = record?.bytes === image.bytes.length && !isExpiring(record.expiresAt)
    if (isUsable && Date.now() - record.verifiedAt < VERIFICATION_MS) return record
    const verified = isUsable && (await verify(record, request))
    if (verified) {
      await this.#records.update(path, (current) => (current?.id === verified.id ? verified : undefined))
      return verified
    }
    const uploaded = await upload(image, request)
    await this.#records.update(path, () => uploaded)
    return uploaded
  }
}

/** Files belong to whoever uploaded them: requests with the same credentials share them. */
export function openAIRequestScope(headers: Headers): string {
  const values = CREDENTIAL_HEADERS.map((name) => headers.get(name))
  return createHash('sha256').update(JSON.stringify(values)).digest('hex')
}

const CREDENTIAL_HEADERS = ['authorization', 'openai-organization', 'openai-project']

function credentials(headers: Headers): Record<string, string> {
  return Object.fromEntries(
    CREDENTIAL_HEADERS.flatMap((name) => {
      const value = headers.get(name)
      return value ? [[name, value]] : []
    }),
  )
}

interface ImageFile {
  bytes: Buffer<ArrayBuffer>
  mime: string
  digest: string
}

function imageContent({ data, mime }: WireImage): ImageFile {
  const bytes = Buffer.from(data, 'base64')
  return { bytes, mime, digest: createHash('sha256').update(mime).update(bytes).digest('hex') }
}

interface FileRequest {
  headers: Record<string, string>
  delegate: Fetch
  signal: AbortSignal
}

/** The record as OpenAI confirms it; `undefined` when the image has to be uploaded again. */
async function verify(record: FileRecord, request: FileRequest): Promise<FileRecord | undefined> {
  const { headers, delegate, signal } = request
  const url = `${OPENAI_ORIGIN}/v1/files/${encodeURIComponent(record.id)}`
  const response = await delegate(url, { headers, signal, redirect: 'error' })
  if (!response.ok) {
    await discard(response)
    if (response.status === 404 || response.status === 410) return undefined
    throw new Error(`OpenAI file verification failed (HTTP ${response.status})`)
  }
  const metadata: unknown = await response.json()
  if (!isRecord(metadata) || metadata.id !== record.id || metadata.bytes !== record.bytes) return undefined
  const expiresAt = expiry(metadata) ?? record.expiresAt
  return isExpiring(expiresAt) ? undefined : { ...record, verifiedAt: Date.now(), expiresAt }
}

async function upload({ bytes, mime }: ImageFile, request: FileRequest): Promise<FileRecord> {
  const { headers, delegate, signal } = request
  const body = new FormData()
  body.set('purpose', 'vision')
  body.set('expires_after[anchor]', 'created_at')
  body.set('expires_after[seconds]', String(FILE_TTL_SECONDS))
  body.set('file', new Blob([bytes], { type: mime }), `image.${mime.split('/')[1]}`)
  const response = await delegate(`${OPENAI_ORIGIN}/v1/files`, {
    method: 'POST',
    headers,
    body,
    signal,
    redirect: 'error',
  })
  if (!response.ok) {
    await discard(response)
    throw new Error(`OpenAI image upload failed (HTTP ${response.status})`)
  }
  const metadata: unknown = await response.json()
  const { value: file } = checkMetadata(metadata)
  if (file?.bytes !== bytes.length) throw new Error('OpenAI returned invalid file metadata')
  const now = Date.now()
  return {
    id: file.id,
    bytes: file.bytes,
    verifiedAt: now,
    expiresAt: expiry(metadata) ?? now / 1000 + FILE_TTL_SECONDS,
  }
}

function expiry(metadata: unknown): number | undefined {
  const value = isRecord(metadata) ? metadata.expires_at : undefined
  return typeof value === 'number' && value > 0 ? value : undefined
}

async function discard(response: Response) {
  await response.body?.cancel()
}

/** Whether a response reports one of the used files as missing. Doesn't consume the response. */
export async function rejectedOpenAIFiles(response: Response, used: readonly UsedFile[]): Promise<boolean> {
  if (used.length === 0 || ![400, 404, 410].includes(response.status)) return false
  const body = await peekJson(response)
  return isRecord(body) && isRejectedOpenAIFileError(body.error, used)
}

export function isRejectedOpenAIFileError(error: unknown, used: readonly UsedFile[]): boolean {
  if (used.length === 0 || !isRecord(error)) return false
  const { code, message } = error
  if (code === 'file_not_found' || code === 'file_expired') return true
  return (
    typeof message === 'string' &&
    used.some(({ id }) => message.includes(id)) &&
    /not found|expired|does not exist/i.test(message)
  )
}
