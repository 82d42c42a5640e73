import { open, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { sniffImageType } from '#shared/core/image-type.ts'
import { PUBLISH_ARTIFACT_MAX_BYTES } from '#shared/publish/publish-v1.ts'
import { freeBuffer } from '../../core/files/free-buffer.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { makeTemporaryFolder } from '../temporary-folders.ts'
import { stripPublishAvifMetadata } from './avif-metadata.ts'
import { stripPublishJpegMetadata } from './jpeg-metadata.ts'
import { compressPublishPng, MAX_IMAGE_BYTES, stripPublishPngMetadata } from './png-compression.ts'
import { copyWithoutVideoMetadata, WEBM_START } from './video-metadata.ts'
import { stripPublishWebpMetadata } from './webp-metadata.ts'

/** Returns its input when there is nothing to gain. */
type Optimize = (bytes: Buffer) => Buffer | Promise<Buffer>

/** Smaller ones gain little. */
const MIN_COMPRESSED_PNG = 256 * 1024
const PICTURE_BRANDS = ['avif', 'avis', 'mif1', 'msf1', 'heic', 'heix', 'hevc']

function optimizePng(png: Buffer) {
  const stripped = stripPublishPngMetadata(png)
  const isCompressed = png.length >= MIN_COMPRESSED_PNG && png.length <= MAX_IMAGE_BYTES
  return isCompressed ? compressPublishPng(stripped) : stripped
}

/** By its first bytes: browsers show a picture whatever its name says, and so do those who look for its place. */
function formatOf(start: Buffer): Optimize | 'video' | undefined {
  const type = sniffImageType(start)
  if (type === 'image/png') return optimizePng
  if (type === 'image/jpeg') return stripPublishJpegMetadata
  if (type === 'image/webp') return stripPublishWebpMetadata
  if (start.readUInt32BE() === WEBM_START) return 'video'
  if (start.toString('latin1', 4, 8) !== 'ftyp') return undefined
  const brand = start.toString('latin1', 8, 12)
  if (PICTURE_BRANDS.includes(brand)) return stripPublishAvifMetadata
  return brand.startsWith('M4A') ? undefined : 'video' // a song's texts say where it loops without a gap
}

/** Makes copies of a game's pictures and videos without what their camera noted, and with the same pixels. */
export class PublishMediaOptimizer {
  #answers = new Map<string, Promise<string>>()
  #folder: Promise<string> | undefined
  #isClosed = false

  /** The file to pack in place of `source`: a copy, or `source` itself. */
  async optimize(source: string): Promise<string> {
    if (this.#isClosed) return source
    const answer = this.#answers.get(source) ?? this.#copy(source, this.#answers.size)
    this.#answers.set(source, answer)
    return answer
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await Promise.allSettled(this.#answers.values()) // after a failed packing, copies may still be under way
    const folder = await this.#folder?.catch(() => undefined)
    if (folder) await removeFolder(folder)
  }

  async #copy(source: string, number: number) {
    const { size, start } = await look(source)
    const format = formatOf(start)
    if (!format || size > PUBLISH_ARTIFACT_MAX_BYTES) return source
    if (format === 'video') {
      const copy = await this.#newFile(number)
      return (await copyWithoutVideoMetadata(source, copy)) ? copy : source
    }
    const original = await readFile(source)
    const optimized = await format(original)
    freeBuffer(original)
    if (optimized === original) return source

    const copy = await this.#newFile(number)
    await writeFile(copy, optimized)
    freeBuffer(optimized)
    return copy
  }

  async #newFile(number: number) {
    this.#folder ??= makeTemporaryFolder('brivalto-publish-media-')
    return join(await this.#folder, String(number))
  }
}

async function look(path: string) {
  const file = await open(path)
  try {
    const { size } = await file.stat()
    const { buffer } = await file.read(Buffer.alloc(12), 0, 12, 0)
    return { size, start: buffer }
  } finally {
    await file.close()
  }
}
