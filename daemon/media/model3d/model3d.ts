import type {
  ForwardAxis,
  Model3DBalance,
  Model3DOptions,
  Model3DRig,
} from '#shared/media/model3d/model3d-catalog.ts'
import type { AnimationAction, Model3DOperation } from '#shared/media/model3d/model3d-operations.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { MediaTaskJournal } from '../jobs/media-task-journal/index.ts'
import type { Model3DJournal } from '../jobs/model3d-journal.ts'
import { Model3DGenerationError } from '../media-error.ts'
import { AnswerTooLargeError, readResult } from '../requests/bounded-answer.ts'
import { sharedModelBuffer } from './glb/index.ts'

export const MAX_MODEL_BYTES = 100 * 1024 * 1024

interface Model3DRequest {
  options?: Model3DOptions
  /** Where a built-in client records its paid stages. */
  execution?: Model3DJournal
  /** Where a plugin's provider records its paid steps. */
  journal?: MediaTaskJournal
}

export interface Model3DGenerationInput extends Model3DRequest {
  model: ModelRef
  /** "image" when absent. */
  operation?: Exclude<Model3DOperation, 'animate'>
  /** `data` is base64. */
  images: { mediaType: string; data: string }[]
  prompt?: string
  targetPolycount?: number
  texture?: boolean
  pbr?: boolean
  /** The GLB to retexture or remesh. */
  source?: Uint8Array
}

export interface Model3DAnimationInput extends Model3DRequest {
  /** The GLB to rig and animate. */
  model: Uint8Array
  actionIds: AnimationAction['id'][]
  providerModel?: ModelRef
  forwardAxis?: ForwardAxis
  heightMeters?: number
}

export interface GeneratedModel3D {
  bytes: Uint8Array
  mediaType: 'model/gltf-binary'
  requestId?: string
  metadata?: { forwardAxis?: ForwardAxis }
  /** Animated models whose clips don't fit onto this one's bones. */
  apart?: Uint8Array[]
  /** Says what was asked for beyond this model, and wasn't made. */
  missing?: string
}

/** A client of one vendor's API. It fails with `Model3DGenerationError`, and with the signal's reason when cancelled. */
export interface Model3DClient {
  generate(
    input: Model3DGenerationInput,
    signal: AbortSignal | undefined,
    settings: Model3DUsageSettings,
  ): Promise<GeneratedModel3D>
  animate?(input: Model3DAnimationInput, signal?: AbortSignal): Promise<GeneratedModel3D>
  animations?(signal?: AbortSignal, model?: ModelRef, rig?: Model3DRig): Promise<AnimationAction[]>
  accountBalance(signal?: AbortSignal): Promise<Model3DBalance>
}

/** The GLB in a response whose status the caller has accepted. The size is bounded while it streams. */
export function readModel3DResult(response: Response): Promise<Buffer> {
  return checkedModel3D(readResult(response, MAX_MODEL_BYTES, sharedModelBuffer))
}

/** The outcome of a download that is bounded by `MAX_MODEL_BYTES`, with its failures in a model's words. */
export async function checkedModel3D(download: Promise<Buffer>): Promise<Buffer> {
  const bytes = await download.catch((error: unknown) => {
    throw error instanceof AnswerTooLargeError
      ? new Model3DGenerationError('Generated model is too large', 413)
      : error
  })
  if (bytes.length === 0) throw new Model3DGenerationError('Generated model download is empty')
  if (!isGlb(bytes)) throw new Model3DGenerationError('The provider returned a file that is not a GLB model')
  return bytes
}

export function isGlb(bytes: Uint8Array): boolean {
  if (bytes.length < 12) return false
  const header = Buffer.from(bytes.buffer, bytes.byteOffset, 12)
  return header.toString('latin1', 0, 4) === 'glTF' && header.readUInt32LE(4) === 2
}
