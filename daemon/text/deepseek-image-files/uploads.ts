import Type from 'typebox'
import { jsonCheck } from '#shared/core/json-check.ts'
import { isRecord } from '#shared/core/record.ts'
import { FileRecords, isExpiring } from '../provider-files/file-records.ts'
import { SharedWork } from '../provider-files/shared-work.ts'
import type { ImagePart } from './collect-images.ts'
import { DEEPSEEK_ORIGIN } from './file-models.ts'

/** A file that DeepSeek confirmed more recently is used without asking again. */
export const DEEPSEEK_FILE_VERIFICATION_TTL_MS = 5 * 60_000
const FILE_LIFETIME_SECONDS = 7 * 24 * 60 * 60
const FILE_TIMEOUT_MS = 120_000

const FileRecord = Type.Object({
  id: Type.String({ pattern: '^file-api-[a-zA-Z0-9_-]+$' }),
  bytes: Type.Integer({ minimum: 0, maximum: Number.MAX_SAFE_INTEGER }),
  /** In seconds; 0 once DeepSeek refused the file. */
  expiresAt: Type.Number(),
  /** In milliseconds. */
  verifiedAt: Type.Optional(Type.Number()),
})
type FileRecord = Type.Static<typeof FileRecord>

const checkUpload = jsonCheck(
  Type.Object({ id: FileRecord.properties.id, bytes: Type.Number(), expires_at: Type.Number() }),
)

/** DeepSeek's files interface can't be reached or doesn't answer: only then may images go inline. */
export class FilesUnavailableError extends Error {}

type Image = Pick<ImagePart, 'bytes' | 'mime'>
interface FileRequest {
  authorization: string
  delegate: typeof fetch
  signal: AbortSignal
}

/** The images that DeepSeek has as files, remembered on disk. */
export class DeepSeekUploads {
  readonly #records = new FileRecords<FileRecord>(jsonCheck(FileRecord))
  readonly #uploads = new SharedWork<FileRecord>()

  /** The file of an image, uploaded when DeepSeek doesn't have it; everybody who waits for it shares one upload. */
  file(path: string, image: Image, request: FileRequest): Promise<FileRecord> {
    return this.#uploads.run(path, request.signal, async (unused) => {
      const timeout = AbortSignal.timeout(FILE_TIMEOUT_MS)
      const signal = AbortSignal.any([unused, timeout])
      try {
        return await this.#loadOrUpload(path, image, { ...request, signal })
      } catch (error) {
        if (signal.reason !== undefined && signal.reason === timeout.reason)
          throw new FilesUnavailableError('DeepSeek image file resolution timed out.', { cause: error })
        throw error
      }
    })
  }

  /** The next use uploads the image again, unless that has happened meanwhile. */
  async expire(path: string, id: string): Promise<void> {
    await this.#records.update(path, (current) =>
      current?.id === id ? { ...current, expiresAt: 0, verifiedAt: 0 } : undefined,
    )
  }

  async #loadOrUpload(path: string, image: Image, request: FileRequest): Promise<FileRecord> {
    const record = await this.#records.read(path)
    request.signal.throwIfAborted()
    const isUsable = record?.bytes === image.bytes.length && !isExpiring(record.expiresAt)
    if (isUsable && isFresh(record)) return record
    const verified = isUsable && (await verify(record, request))
    if (verified) {
      await this.#records.update(path, (current) =>
        current?.id === verified.id && !isExpiring(current.expiresAt) ? verified : undefined,
      )
      return verified
    }
    request.signal.throwIfAborted()
    const uploaded = await upload(image, request)
    await this.#records.update(path, () => uploaded)
    return uploaded
  }
}

function isFresh({ verifiedAt }: FileRecord) {
  const age = verifiedAt === undefined ? -1 : Date.now() - verifiedAt
  return age >= 0 && age < DEEPSEEK_FILE_VERIFICATION_TTL_MS
}

/** The record as DeepSeek confirms it; `undefined` when the image has to be uploaded again. */
async function verify(record: FileRecord, request: FileRequest): Promise<FileRecord | undefined> {
  const path = `/files/${encodeURIComponent(record.id)}`
  const response = await fileRequest('file verification', path, {}, request)
  if (response.status === 404 || response.status === 410) {
    await response.body?.cancel()
    return undefined
  }
  if (!response.ok) throw await fileHttpError('file verification', response)
  const metadata = await fileMetadata(response)
  if (!isRecord(metadata) || metadata.id !== record.id || metadata.bytes !== record.bytes) return undefined
  const expiresAt = typeof metadata.expires_at === 'number' ? metadata.expires_at : record.expiresAt
  if (isExpiring(expiresAt)) return undefined
  return { ...record, verifiedAt: Date.now(), expiresAt: Math.min(record.expiresAt, expiresAt) }
}

async function upload({ bytes, mime }: Image, request: FileRequest): Promise<FileRecord> {
  const body = new FormData()
  body.set('purpose', 'user_data')
  body.set('expires_after[anchor]', 'created_at')
  body.set('expires_after[seconds]', String(FILE_LIFETIME_SECONDS))
  body.set('file', new Blob([bytes], { type: mime }), `image.${mime.split('/')[1]}`)
  const response = await fileRequest('image upload', '/files', { method: 'POST', body }, request)
  if (!response.ok) throw await fileHttpError('image upload', response)
  const { value: file } = checkUpload(await fileMetadata(response))
  if (file?.bytes !== bytes.length || isExpiring(file.expires_at))
    throw new Error('DeepSeek returned invalid image file metadata; the model request was not sent.')
  return { id: file.id, bytes: file.bytes, expiresAt: file.expires_at, verifiedAt: Date.now() }
}

async function fileRequest(
  operation: string,
  path: string,
  init: RequestInit,
  { authorization, delegate, signal }: FileRequest,
): Promise<Response> {
  try {
    return await delegate(DEEPSEEK_ORIGIN + path, {
      ...init,
      headers: { authorization },
      signal,
      redirect: 'error',
    })
  } catch (error) {
    if (signal.aborted && !isTimeout(signal.reason)) throw error
    throw new FilesUnavailableError(`DeepSeek ${operation} unavailable (transport failed or timed out).`, {
      cause: error,
    })
  }
}

function isTimeout(reason: unknown) {
  return reason instanceof DOMException && reason.name === 'TimeoutError'
}

async function fileHttpError(operation: string, response: Response): Promise<Error> {
  await response.body?.cancel()
  const { status } = response
  const message = `DeepSeek ${operation} failed (HTTP ${status}); the original content was retained locally.`
  const isUnavailable = status >= 500 || status === 408 || status === 429
  return isUnavailable ? new FilesUnavailableError(message) : new Error(message)
}

async function fileMetadata(response: Response): Promise<unknown> {
  const text = await response.text().catch((error: unknown) => {
    throw new FilesUnavailableError('DeepSeek file metadata could not be received.', { cause: error })
  })
  try {
    return JSON.parse(text)
  } catch (error) {
    throw new Error('DeepSeek returned invalid image file metadata.', { cause: error })
  }
}
