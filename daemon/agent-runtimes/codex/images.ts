import { createHash } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { sniffImageType } from '#shared/core/image-type.ts'
import { optionalText } from '#shared/core/outside-values.ts'
import { readFileBounded } from '../../core/files/bounded-read.ts'
import { isInside } from '../../core/files/contained-path.ts'
import { systemConfigDirectory } from '../discovery/environment.ts'
import type { DriverContext, NativeToolResult } from '../session/driver.ts'
import { type Params } from './protocol.ts'

const MAX_IMAGE_BYTES = 32 * 1024 * 1024
const MAX_BASE64_LENGTH = Math.ceil(MAX_IMAGE_BYTES / 3) * 4
const BASE64 = /^[A-Za-z\d+/]*={0,2}$/
const DATA_URL_PREFIX = /^data:image\/(?:png|jpeg|webp);base64,/
const THREAD_ID = /^[\w-]+$/

export interface CodexImage {
  bytes: Buffer
  mediaType: NonNullable<ReturnType<typeof sniffImageType>>
}

/** Saves the image of a completed "imageGeneration" item in the project. The same image always gets the same name. */
export async function importCodexImage(
  item: Params,
  threadId: string,
  { env, saveGeneratedImage }: Pick<DriverContext, 'env' | 'saveGeneratedImage'>,
): Promise<NativeToolResult> {
  const { bytes, mediaType } = await readCodexImage(item, threadId, env)
  if (!saveGeneratedImage) throw new Error('Project image import is unavailable')
  const digest = createHash('sha256')
    .update(`${threadId}\0${String(item.id)}\0`)
    .update(bytes)
    .digest('hex')
  const extension = mediaType === 'image/jpeg' ? 'jpg' : mediaType.slice('image/'.length)
  const path = await saveGeneratedImage(
    `codex-${digest.slice(0, 24)}.${extension}`,
    bytes,
    optionalText(item.revisedPrompt),
  )
  return {
    content: [{ type: 'text', text: `Generated image saved to ${path}` }],
    details: { artifact: { type: 'image', path, mediaType } },
  }
}

/** The item's own data, or the file that Codex saved for this thread. Nothing is ever downloaded. */
export async function readCodexImage(
  item: Params,
  threadId: string,
  env: Record<string, string>,
): Promise<CodexImage> {
  const data = optionalText(item.result)
  const bytes = data
    ? decodeBase64(data.replace(DATA_URL_PREFIX, ''))
    : await readSavedFile(item, threadId, env)
  if (!bytes) throw new Error('Codex returned invalid or oversized image data')
  const image = asImage(bytes)
  if (!image) throw new Error('Codex returned an unsupported or invalid image')
  return image
}

/** `undefined` for text that is too long or isn't Base64; `Buffer.from` alone skips what it can't read. */
export function decodeBase64(data: string): Buffer | undefined {
  return data.length <= MAX_BASE64_LENGTH && BASE64.test(data) ? Buffer.from(data, 'base64') : undefined
}

export function asImage(bytes: Buffer): CodexImage | undefined {
  const mediaType = sniffImageType(bytes)
  return mediaType && bytes.length <= MAX_IMAGE_BYTES ? { bytes, mediaType } : undefined
}

async function readSavedFile({ savedPath }: Params, threadId: string, env: Record<string, string>) {
  if (!THREAD_ID.test(threadId) || typeof savedPath !== 'string')
    throw new Error('Codex returned no usable generated image')
  const home = env.CODEX_HOME || systemConfigDirectory('codex-cli', env.HOME || env.USERPROFILE || homedir())
  const folder = join(await realpath(home), 'generated_images', threadId)
  if ((await realpath(folder)) !== folder)
    throw new Error('Codex generated-images directory resolves outside this thread')
  const path = await realpath(savedPath)
  if (!isInside(path, folder))
    throw new Error("Codex image is outside this thread's generated-images directory")

  const file = await stat(path)
  if (!file.isFile() || file.size > MAX_IMAGE_BYTES)
    throw new Error('Codex returned an invalid or oversized image file')
  const bytes = await readFileBounded(path, MAX_IMAGE_BYTES, { followLinks: false })
  if (bytes.length !== file.size) throw new Error('Codex image changed while it was being imported')
  return bytes
}
