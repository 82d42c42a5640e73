import { createHash } from 'node:crypto'
import { readdir, readFile, rm, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { sniffImageType } from '#shared/core/image-type.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { ifMissing, isMissing } from '../../core/files/if-missing.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import { getWorkspaceMedia } from '../../projects/workspace/resolve.ts'

/** For all projects together. */
const MAX_ENTRIES = 256
const MAX_SIDE = 4096
/** Another number makes all pictures anew: those of the first release may show another model. */
const DRAWN_BY = 2
/** The signature and the whole IHDR chunk. */
const PNG_HEADER_BYTES = 33

type Size = 'small' | 'large'

/** Changes with any change to the model's file, so a picture of an older state is never served for the new one. */
export async function modelVersion(
  project: { id: string; workspacePath: string },
  path: string,
): Promise<string> {
  const { absolutePath, mediaType } = await getWorkspaceMedia(project.workspacePath, path).catch((error) => {
    throw isMissing(error) ? new RequestError(404, 'File not found') : error
  })
  if (mediaType !== 'model') throw new RequestError(400, 'Expected a 3D model')
  const { size, mtimeNs, ctimeNs, ino } = await stat(absolutePath, { bigint: true })
  const identity = [DRAWN_BY, project.id, absolutePath, size, mtimeNs, ctimeNs, ino].map(String)
  return createHash('sha256').update(JSON.stringify(identity)).digest('hex')
}

/** Still pictures of 3D models, which the interface draws. A cache: any of them may be dropped at any time. */
export class ModelThumbnailStore {
  #folder: string
  #writes = new KeyedQueue()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** A large picture also serves as a small one. */
  async read(version: string, size: Size): Promise<Buffer | undefined> {
    const read = (size: Size) => readFile(this.#path(version, size)).catch(ifMissing(undefined))
    return (await read('large')) ?? (size === 'small' ? read('small') : undefined)
  }

  async write(version: string, size: Size, body: unknown): Promise<void> {
    if (!isThumbnail(body)) throw new RequestError(400, 'Expected a PNG thumbnail')
    await this.#writes.run(this.#folder, async () => {
      await writeFileAtomic(this.#path(version, size), body)
      await this.#prune()
    })
  }

  #path(version: string, size: Size) {
    return join(this.#folder, `${version}-${size}.png`)
  }

  async #prune() {
    const names = (await readdir(this.#folder)).filter((name) => name.endsWith('.png'))
    if (names.length <= MAX_ENTRIES) return
    const paths = names.map((name) => join(this.#folder, name))
    const files = await Promise.all(
      paths.map(async (path) => ({ path, time: (await entryStatus(path))?.mtimeMs ?? 0 })),
    )
    const oldest = files.sort((a, b) => a.time - b.time).slice(0, -MAX_ENTRIES)
    await Promise.all(oldest.map(({ path }) => rm(path, { force: true })))
  }
}

function isThumbnail(body: unknown): body is Buffer {
  return (
    Buffer.isBuffer(body) &&
    body.length >= PNG_HEADER_BYTES &&
    sniffImageType(body) === 'image/png' &&
    body.toString('latin1', 12, 16) === 'IHDR' &&
    [body.readUInt32BE(16), body.readUInt32BE(20)].every((side) => side >= 1 && side <= MAX_SIDE)
  )
}
