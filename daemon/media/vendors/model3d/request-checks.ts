import type { PolycountRange } from '#shared/media/model3d/model3d-operations.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import { Model3DGenerationError } from '../../media-error.ts'
import type { Model3DGenerationInput } from '../../model3d/model3d.ts'

export const GLB = 'model/gltf-binary'
export const MAX_REFERENCE_BYTES = 20 * 1024 * 1024
/** The types of reference image that the vendors take, with their file extensions. */
export const REFERENCE_EXTENSIONS: Record<string, string> = { 'image/png': 'png', 'image/jpeg': 'jpg' }

export function refused(message: string): Model3DGenerationError {
  return new Model3DGenerationError(message, 400)
}

export function isWithin(count: number, { min, max }: PolycountRange): boolean {
  return Number.isInteger(count) && count >= min && count <= max
}

/** The request's face count, or the range's default. Retexturing keeps the mesh, so its count isn't checked. */
export function faceCount(
  vendor: string,
  { operation, targetPolycount }: Model3DGenerationInput,
  range: PolycountRange,
): number {
  const count = targetPolycount ?? range.default
  if (operation === 'retexture' || isWithin(count, range)) return count
  throw refused(`${vendor} face count must be between ${range.min} and ${range.max}`)
}

export function textureChoices(
  input: Model3DGenerationInput,
  { defaults, supportsTexture, supportsPbr }: Model3DUsageSettings,
  refusal = 'The selected 3D model does not support these texture options',
) {
  const texture = input.texture ?? defaults?.texture ?? supportsTexture
  const pbr = texture && (input.pbr ?? defaults?.pbr ?? false)
  if ((texture && !supportsTexture) || (pbr && !supportsPbr)) throw refused(refusal)
  return { texture, pbr }
}

export function requireImageCount(
  { images }: Model3DGenerationInput,
  maximum: number,
  refusal = `Provide 1 to ${maximum} reference images`,
): void {
  if (images.length < 1 || images.length > maximum) throw refused(refusal)
}

/** Whether the request is a prompt alone, of at most `maxLength` characters. */
export function isTextRequest(
  { images, prompt = '' }: Model3DGenerationInput,
  maxLength = Infinity,
): boolean {
  return images.length === 0 && prompt.trim() !== '' && prompt.length <= maxLength
}

/** A new texture comes from one image or from a prompt. */
export function hasSeveralStyles({ images, prompt = '' }: Model3DGenerationInput): boolean {
  return images.length > (prompt.trim() ? 0 : 1)
}

export function sourceModel({ source }: Model3DGenerationInput): Uint8Array {
  if (!source?.length) throw refused('Choose a source GLB')
  return source
}

export function base64Of(bytes: Uint8Array): string {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
}
