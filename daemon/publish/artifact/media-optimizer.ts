import { readFile, stat, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { PUBLISH_ARTIFACT_MAX_BYTES } from '#shared/publish/publish-v1.ts'
import { freeBuffer } from '../../core/files/free-buffer.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { makeTemporaryFolder } from '../temporary-folders.ts'
import { stripPublishJpegMetadata } from './jpeg-metadata.ts'
import { compressPublishPng, MAX_IMAGE_BYTES } from './png-compression.ts'

interface Format {
  extension: string
  minBytes: number
  maxBytes: number
  /** Returns its input when there is nothing to gain. */
  optimize(bytes: Buffer): Buffer | Promise<Buffer>
}

const PNG: Format = {
  extension: 'png',
  minBytes: 256 * 1024,
  maxBytes: MAX_IMAGE_BYTES,
  optimize: compressPublishPng,
}
const JPEG: Format = {
  extension: 'jpg',
  minBytes: 0,
  maxBytes: PUBLISH_ARTIFACT_MAX_BYTES,
  optimize: stripPublishJpegMetadata,
}
const FORMATS = new Map([
  ['.png', PNG],
  ['.jpg', JPEG],
  ['.jpeg', JPEG],
])

/** Makes smaller copies of a game's pictures, without a photo's metadata and with the same pixels. */
export class PublishMediaOptimizer {
  #answers = new Map<string, Promise<string>>()
  #folder: Promise<string> | undefined
  #isClosed = false

  /** The file to pack in place of `source`: a copy, or `source` itself. */
  async optimize(source: string): Promise<string> {
    const format = FORMATS.get(extname(source).toLowerCase())
    if (!format || this.#isClosed) return source
    const answer = this.#answers.get(source) ?? this.#copy(source, format, this.#answers.size)
    this.#answers.set(source, answer)
    return answer
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await Promise.allSettled(this.#answers.values()) // after a failed packing, copies may still be under way
    const folder = await this.#folder?.catch(() => undefined)
    if (folder) await removeFolder(folder)
  }

  async #copy(source: string, format: Format, number: number) {
    const { size } = await stat(source)
    if (size < format.minBytes || size > format.maxBytes) return source
    const original = await readFile(source)
    const optimized = await format.optimize(original)
    freeBuffer(original)
    if (optimized === original) return source

    this.#folder ??= makeTemporaryFolder('brivalto-publish-media-')
    const copy = join(await this.#folder, `${number}.${format.extension}`)
    await writeFile(copy, optimized)
    freeBuffer(optimized)
    return copy
  }
}
