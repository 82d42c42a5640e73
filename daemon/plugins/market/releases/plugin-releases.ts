/*
 * Defines the signed release record and takes its archive from an address to an extracted package.
 * verifyReleaseSignature ties a record's id, version and digest to a known key; unpackRelease ties
 * the bytes to that digest and size. Neither calls the other, so a caller with a record from
 * outside has to verify it before unpacking. downloadRelease is the transfer step that callers
 * pass to unpackRelease, which also accepts any other function that writes the archive file.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { open, rm, stat, type FileHandle } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import Type from 'typebox'
import { ownEntry } from '#shared/core/record.ts'
import { PLUGIN_ID_PATTERN } from '#shared/plugins/plugin-id.ts'
import { PLUGIN_ARCHIVE_MAX_BYTES } from '#shared/plugins/plugin-package.ts'
import { extractArchive } from '../../../core/files/archive-extraction/index.ts'
import { publisherOf } from '../../runtime/store/installation.ts'
import { MANIFEST_FOLDER, PACKAGE_LIMITS, packageRoot } from '../plugin-pack/index.ts'
import { isSignedBy, signsFor, type ReleaseKeys } from './release-keys.ts'

/** 618 is what GitHub's download network answers for a temporary refusal. */
const RETRYABLE_STATUSES = new Set([408, 425, 429, 500, 502, 503, 504, 618])
const BLOCK = 1024 * 1024

/**
 * The digest must be lowercase hex because it is compared as plain text with Node's hex output.
 * The version is only limited in length here; installRelease checks its form.
 */
export const Release = Type.Object(
  {
    id: Type.String({ pattern: PLUGIN_ID_PATTERN }),
    version: Type.String({ minLength: 5, maxLength: 256 }),
    url: Type.String({ maxLength: 2048, pattern: '^https://' }),
    size: Type.Integer({ minimum: 1, maximum: PLUGIN_ARCHIVE_MAX_BYTES }),
    sha256: Type.String({ pattern: '^[0-9a-f]{64}$' }),
    key: Type.String({ pattern: '^[a-z0-9-]{1,64}$' }),
    signature: Type.String({ minLength: 1, maxLength: 200 }),
  },
  { additionalProperties: false },
)
export type Release = Type.Static<typeof Release>

export class PluginReleaseError extends Error {
  readonly statusCode = 400
  /** A later attempt may succeed. */
  readonly retryable: boolean

  constructor(message: string, { retryable = false } = {}) {
    super(message)
    this.retryable = retryable
  }
}

/** The digest fixes the archive wherever it is fetched from, so the address and the size aren't signed. */
export function releaseMessage({ id, version, sha256 }: Pick<Release, 'id' | 'version' | 'sha256'>): Buffer {
  // Signatures are made over exactly these bytes. A change to the prefix, the order or the
  // separator would make existing signatures fail.
  return Buffer.from(['brivalto-plugin-release:1', id, version, sha256].join('\n'))
}

export function verifyReleaseSignature(release: Release, keys: ReleaseKeys) {
  const { id, version } = release
  const key = ownEntry(keys, release.key)
  if (!key) throw new PluginReleaseError(`${id} is signed with a key this app doesn't know`)
  // A key speaks only for its own publishers, so even a correct signature fails on another
  // publisher's id. The publisher comes from the id, which is part of the signed message.
  if (!signsFor(key, publisherOf(id)))
    throw new PluginReleaseError(`The key ${release.key} doesn't sign for ${publisherOf(id)}`)
  if (!isSignedBy(key, releaseMessage(release), release.signature))
    throw new PluginReleaseError(`${id} ${version} has an invalid signature`)
}

interface Unpacking {
  archive: string
  /** Empty. */
  folder: string
  download: (archive: string) => Promise<void>
}

/** Fetches the archive, holds it to the record and extracts it. Returns the package's root. */
export async function unpackRelease(
  { id, version, size, sha256 }: Pick<Release, 'id' | 'version' | 'size' | 'sha256'>,
  { archive, folder, download }: Unpacking,
): Promise<string> {
  await download(archive)
  // Measured on disk, so it holds for any `download`. It costs less than the digest and gives a
  // clearer message for a cut-off file.
  const actual = (await stat(archive)).size
  if (actual !== size)
    throw new PluginReleaseError(`${id} ${version} is ${actual} bytes, not the ${size} its release says`)
  const hash = createHash('sha256')
  // Hashing as a stream keeps the archive out of memory, and it must finish before extraction: no
  // entry is unpacked from bytes that don't match.
  await pipeline(createReadStream(archive, { highWaterMark: BLOCK }), hash)
  if (hash.digest('hex') !== sha256) throw new PluginReleaseError(`${id} ${version} doesn't match its digest`)

  const outside = `${id} has a manifest folder outside its package`
  let isWrapped = false
  await extractArchive(archive, folder, {
    ...PACKAGE_LIMITS,
    error: (reason) => new PluginReleaseError(`${id} ${version}'s archive is unusable (${reason})`),
    include(path) {
      // The index of the last manifest folder in the path. Directly in the archive it is 0, inside
      // one wrapping folder 1, and -1 when there is none. At 2 or more it lies too deep, and a
      // wrapping folder whose name starts with a dot is refused as well, since packageRoot is told
      // to pass over such names.
      const depth = path.split('/').lastIndexOf(MANIFEST_FOLDER)
      if (depth > 1 || (depth === 1 && path.startsWith('.')))
        throw new PluginReleaseError(`${outside}: ${path}`)
      // One wrapped entry is enough, and the flag stays set for the check after extraction.
      isWrapped ||= depth === 1
      return true
    },
  })
  const root = await packageRoot(folder, (name) => !name.startsWith('.'))
  // A manifest folder was seen one level down, yet the package starts at the top. That happens
  // when the archive holds more than its wrapping folder, so the manifest isn't the package's own.
  if (isWrapped && root === folder) throw new PluginReleaseError(outside)
  return root
}

interface Download {
  maxBytes: number
  fetch: typeof fetch
  /** The download has no time limit of its own: `fetch` ends it after five minutes without data. */
  signal?: AbortSignal
}

/** One attempt, into a new file. A failure leaves no file. */
export async function downloadRelease(url: string, file: string, download: Download): Promise<void> {
  if (!url.startsWith('https://')) throw new PluginReleaseError('Releases download over HTTPS only')
  // The "wx" flag fails if the file exists. The call stands before the try block, so that failure
  // doesn't delete a file which this download didn't create.
  const target = await open(file, 'wx')
  try {
    // The handle is closed before the catch block removes the file.
    await receive(url, target, download).finally(() => target.close())
  } catch (error) {
    await rm(file, { force: true })
    throw error
  }
}

async function receive(url: string, target: FileHandle, { maxBytes, fetch, signal }: Download) {
  const response = await fetch(url, { redirect: 'follow', signal })
  const refusal = refusalOf(response)
  if (refusal) {
    // Gives up the unread body, so that it doesn't hold on to the connection.
    await response.body?.cancel()
    throw refusal
  }
  // Counts the bytes that arrive and doesn't rely on a declared length. With a limit of 10, chunks
  // of 6 and 5 reach 11: the second is never written, and downloadRelease removes the file with
  // the first 6. Exactly 10 passes.
  async function* limited(body: AsyncIterable<Uint8Array>) {
    let length = 0
    for await (const chunk of body) {
      length += chunk.length
      if (length > maxBytes) throw new PluginReleaseError('The download is larger than allowed')
      yield chunk
    }
  }
  await pipeline(limited(response.body!), target.createWriteStream({ highWaterMark: BLOCK }))
}

function refusalOf({ ok, body, status, headers, url }: Response) {
  // Redirects are followed, so the final address is checked too; the check in downloadRelease saw
  // only the first one.
  if (ok && body)
    return url.startsWith('https://') ? undefined : new PluginReleaseError('The download left HTTPS')
  // A 403 is worth another attempt only if its headers point to a rate limit. With a retry-after
  // header it is retryable; without either header it is final.
  const isLimited = headers.has('retry-after') || headers.get('x-ratelimit-remaining') === '0'
  const retryable = RETRYABLE_STATUSES.has(status) || (status === 403 && isLimited)
  return new PluginReleaseError(`The download failed (${status})`, { retryable })
}
