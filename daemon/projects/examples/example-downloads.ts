/*
 * Fetches an example's archive over HTTP, checks it and keeps the unpacked folder on disk under
 * commit, id and kind of files. A request first looks for the kept folder; otherwise the manifest
 * gives the archive's hash and size, and the archive is streamed through a check, unpacked and
 * moved into place. All work happens in a sibling `.download` folder, so the final folder appears
 * only after every check has passed. One abort signal covers all downloads, and once it fires no
 * new download can succeed.
 */
import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { withCode } from '#shared/core/known-errors.ts'
import { isRecord } from '#shared/core/record.ts'
import {
  EXAMPLE_ARCHIVE_MAX_BYTES,
  EXAMPLE_ARCHIVE_MAX_ENTRIES,
  exampleArchiveKey,
  isExampleArchive,
  type ExampleArchive,
  type ExampleFiles,
} from '#shared/projects/examples.ts'
import { extractArchive } from '../../core/files/archive-extraction/index.ts'
import { replaceFile } from '../../core/files/atomic-file.ts'
import { ifMissing } from '../../core/files/if-missing.ts'

const DOWNLOADS = 'https://updates.brivalto.example/desktop/examples-v1/'
const MANIFEST_MAX_BYTES = 32 * 1024

interface ExamplePayload {
  commit: string
  id: string
  files: ExampleFiles
  /** The entry file, which must exist. */
  entry: string
}

/** Examples' files as a release pinned them: downloaded when first asked for, checked, and kept. */
export class ExampleDownloads {
  #folder: string
  /**
   * Must end in a slash, because the commit is appended to it directly.
   */
  #address: string
  #stopping = new AbortController()
  #running = new Map<string, Promise<string>>()

  constructor(folder: string, address = DOWNLOADS) {
    this.#folder = folder
    this.#address = address
  }

  /** The folder with the files. Requests for the same ones share a download. */
  get(payload: ExamplePayload): Promise<string> {
    const { commit, id, files } = payload
    const folder = join(this.#folder, commit, id, files)
    // No `await` comes between this lookup and the `set` below, so two callers can't both start a
    // download. The entry goes away on failure too, which lets a later call try again.
    const running = this.#running.get(folder)
    if (running) return running
    const result = this.#find(folder, payload).finally(() => this.#running.delete(folder))
    this.#running.set(folder, result)
    return result
  }

  /** Removes what earlier versions of the application downloaded. */
  async removeOtherRevisions(commit: string): Promise<void> {
    const names = await readdir(this.#folder).catch(ifMissing([]))
    // Only names of 40 hexadecimal digits count as revisions; anything else in the folder stays.
    const old = names.filter((name) => /^[0-9a-f]{40}$/.test(name) && name !== commit)
    await Promise.all(old.map((name) => rm(join(this.#folder, name), { recursive: true, force: true })))
  }

  stop() {
    this.#stopping.abort()
  }

  async close(): Promise<void> {
    this.stop()
    // Waits for the aborted downloads to settle, so that their `finally` blocks have removed the
    // temporary folders.
    await Promise.allSettled(this.#running.values())
  }

  async #find(folder: string, payload: ExamplePayload) {
    // The entry file alone marks a kept folder as complete. That is enough because the folder is
    // moved here whole, after the size, hash and entry checks.
    if (await hasExampleEntrypoint(folder, payload.entry)) return folder
    const { signal } = this.#stopping // a silent connection ends by itself, and a slow one may take an hour
    const download = `${folder}.download`
    await rm(download, { recursive: true, force: true }) // left by a service that died mid-download
    await mkdir(download, { recursive: true })
    try {
      const unpacked = await this.#download(download, payload, signal)
      // Unpacking doesn't take the signal, so a stop during it is noticed here, before the kept
      // folder is touched.
      signal.throwIfAborted()
      // What may still be here lacks the entry file, so it gives way to the new files.
      await rm(folder, { recursive: true, force: true })
      await replaceFile(unpacked, folder)
      return folder
    } finally {
      // Needed after success as well: the payload has moved out, but the archive is still inside.
      await rm(download, { recursive: true, force: true })
    }
  }

  async #download(folder: string, { commit, id, files, entry }: ExamplePayload, signal: AbortSignal) {
    const release = await this.#release(commit, exampleArchiveKey(id, files), signal)
    const archive = join(folder, 'archive.zip')
    const body = await fetchBody(`${this.#address}${commit}/${release.sha256}.zip`, signal)
    // The pipeline finishes only when the check has passed, so nothing is unpacked from an archive
    // with the wrong size or hash.
    await pipeline(body, checked(release), createWriteStream(archive, { flags: 'wx' }), { signal })

    const payload = join(folder, 'payload')
    await mkdir(payload)
    await extractArchive(archive, payload, {
      maxBytes: EXAMPLE_ARCHIVE_MAX_BYTES,
      maxEntries: EXAMPLE_ARCHIVE_MAX_ENTRIES,
      error: (reason) => new Error(`Invalid example archive (${reason})`),
    })
    if (!(await hasExampleEntrypoint(payload, entry))) throw new Error(`Example archive is missing ${entry}`)
    return payload
  }

  /** What the commit's manifest says of one archive. */
  async #release(commit: string, key: string, signal: AbortSignal): Promise<ExampleArchive> {
    const chunks: Uint8Array[] = []
    let size = 0
    for await (const chunk of await fetchBody(`${this.#address}${commit}/manifest.json`, signal)) {
      size += chunk.length
      // Counted before the chunk is kept: 32,768 bytes pass, and one more ends the read.
      if (size > MANIFEST_MAX_BYTES) throw new Error('Example download manifest is too large')
      chunks.push(chunk)
    }
    const manifest: unknown = JSON.parse(Buffer.concat(chunks).toString())
    const isOurs = isRecord(manifest) && manifest.version === 1 && manifest.commit === commit
    // A manifest of another version or commit counts as one without archives, and so ends in the
    // same error as an unknown key.
    const archives = isOurs && isRecord(manifest.archives) ? manifest.archives : {}
    const release = Object.hasOwn(archives, key) ? archives[key] : undefined
    if (!isExampleArchive(release)) throw new Error(`No valid download for ${key} at ${commit}`)
    return release
  }
}

/** Whether a folder holds its entry file, a regular one. */
export async function hasExampleEntrypoint(folder: string, entry: string): Promise<boolean> {
  return stat(join(folder, entry)).then((status) => status.isFile(), ifMissing(false))
}

async function fetchBody(url: string, signal: AbortSignal): Promise<AsyncIterable<Uint8Array>> {
  // A redirect makes the request fail instead of being followed.
  const response = await fetch(url, { redirect: 'error', signal })
  if (response.ok && response.body) return response.body
  // An unread body would hold on to its connection.
  await response.body?.cancel()
  throw withCode('example_unavailable', new Error(`Example download returned HTTP ${response.status}`))
}

/** A pass-through stream that checks an archive's size and hash against the release. */
function checked({ bytes, sha256 }: ExampleArchive) {
  return async function* (source: AsyncIterable<Uint8Array>) {
    const hash = createHash('sha256')
    let size = 0
    for await (const chunk of source) {
      size += chunk.length
      // Thrown before the chunk is passed on, so no more than the declared size reaches the disk.
      // An archive that is too short is found only after the loop.
      if (size > bytes) throw new Error('Example archive exceeds its declared size')
      hash.update(chunk)
      yield chunk
    }
    if (size !== bytes || hash.digest('hex') !== sha256)
      throw new Error('Example archive does not match its release record')
  }
}
