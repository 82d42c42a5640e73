import { setImmediate as nextTurn } from 'node:timers/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import type { ForwardAxis, Model3DInspection } from '#shared/media/model3d/model3d-catalog.ts'
import { Threads } from '../../../core/threads.ts'
import { Model3DGenerationError } from '../../media-error.ts'
import type { GlbWork } from './thread.ts'

const COPY_SLICE_BYTES = 2 * 1024 * 1024

const threads = new Threads<GlbWork>(new URL('thread.ts', import.meta.url))

/** Proves that the bytes are a GLB with triangles, and reports what it holds. */
export async function inspectModel3D(bytes: Uint8Array): Promise<Model3DInspection> {
  const isShared = bytes.buffer instanceof SharedArrayBuffer && bytes.length === bytes.buffer.byteLength
  const file = isShared ? bytes.buffer : await copyForThread(bytes)
  return threads.run('inspect', file, file instanceof ArrayBuffer ? [file] : []).catch((cause: unknown) => {
    throw new Model3DGenerationError(`Invalid GLB model: ${errorMessage(cause)}`, 400, { cause })
  })
}

/** Memory for a model that `inspectModel3D` reads without a copy. `Blob` and `fetch` don't take it. */
export function sharedModelBuffer(size: number): Buffer {
  return Buffer.from(new SharedArrayBuffer(size))
}

/** Only a new parent node turns, so a rigged or animated model stays intact. */
export async function modelFacingPositiveZ(
  bytes: Uint8Array,
  forwardAxis?: ForwardAxis,
): Promise<Uint8Array> {
  if (forwardAxis !== '+X') return bytes
  const file = await copyForThread(bytes)
  return Buffer.from(await threads.run('turn', file, [file]).catch(fail))
}

/**
 * Merges the clips of all files with the first one's bones into that file. The other files are returned in `apart`, since
 * each was paid for, and so are all of them when merging fails.
 */
export async function mergeAnimationClips(
  models: readonly Uint8Array[],
): Promise<{ bytes: Uint8Array; apart: Uint8Array[] }> {
  const [first, ...others] = models
  if (!first) throw new Model3DGenerationError('No animated models to merge')
  if (others.length === 0) return { bytes: first, apart: [] }
  const files: ArrayBuffer[] = []
  for (const model of models) files.push(await copyForThread(model))
  return threads.run('merge', files, files).then(
    ({ file, apart }) => ({ bytes: Buffer.from(file), apart: apart.map((index) => models[index]!) }),
    () => ({ bytes: first, apart: others }),
  )
}

/** In slices: `postMessage` would copy 100 MiB in one go and hold up the event loop meanwhile. */
async function copyForThread(bytes: Uint8Array): Promise<ArrayBuffer> {
  const copy = new Uint8Array(bytes.length)
  for (let start = 0; start < bytes.length; start += COPY_SLICE_BYTES) {
    copy.set(bytes.subarray(start, start + COPY_SLICE_BYTES), start)
    await nextTurn()
  }
  return copy.buffer
}

function fail(cause: unknown): never {
  throw new Model3DGenerationError(errorMessage(cause), 502, { cause })
}
