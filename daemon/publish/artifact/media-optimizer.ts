import { readFile, stat, writeFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { PUBLISH_ARTIFACT_MAX_BYTES } from '#shared/publish/publish-v1.ts'
import { freeBuffer } from '../../core/files/free-buffer.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { makeTemporaryFolder } from '../temporary-folders.ts'
import { stripPublishAvifMetadata } from './avif-metadata.ts'
import { stripPublishJpegMetadata } from './jpeg-metadata.ts'
import { compressPublishPng, MAX_IMAGE_BYTES, stripPublishPngMetadata } from './png-compression.ts'
import { stripPublishWebpMetadata } from './webp-metadata.ts'

interface Format {
  extension: string
  maxBytes: number
  /** Returns its input when there is nothing to gain. */
  optimize(bytes: Buffer): Buffer | Promise<Buffer>
}

/** Smaller ones gain little. */
const MIN_COMPRESSED_PNG = 256 * 1024

const PNG: Format = {
  extension: 'png',
  maxBytes: PUBLISH_ARTIFACT_MAX_BYTES,
  optimize(png) {
    const stripped = stripPublishPngMetadata(png)
    const isCompressed = png.length >= MIN_COMPRESSED_PNG && png.length <= MAX_IMAGE_BYTES
    return isCompressed ? compressPublishPng(stripped) : stripped
  },
}
const JPEG: Format = {
  extension: 'jpg',
  maxBytes: PUBLISH_ARTIFACT_MAX_BYTES,
  optimize: stripPublishJpegMetadata,
}
const WEBP: Format = {
  extension: 'webp',
  maxBytes: PUBLISH_ARTIFACT_MAX_BYTES,
  optimize: stripPublishWebpMetadata,
}
const AVIF: Format = {
  extension: 'avif',
  maxBytes: PUBLISH_ARTIFACT_MAX_BYTES,
  optimize: stripPublishAvifMetadata,
}
const FORMATS = new Map([
  ['.png', PNG],
  ['.jpg', JPEG],
  ['.jpeg', JPEG],
  ['.webp', WEBP],
  ['.avif', AVIF],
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
    if (size > format.maxBytes) return source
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
