import { remeshPolycount } from '#shared/media/model3d/model3d-operations.ts'
import { model3DPreset } from '#shared/media/model3d/model3d-presets.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import type { Model3DGenerationInput } from '../../model3d/model3d.ts'
import {
  base64Of,
  faceCount,
  GLB,
  hasSeveralStyles,
  isTextRequest,
  isWithin,
  refused,
  requireImageCount,
  sourceModel,
  textureChoices,
} from './request-checks.ts'

/** Meshy wants one named for every texture, and all cost the same. */
export const TEXTURE_MODEL = 'meshy-7'
const TEXTURE_MODELS = [TEXTURE_MODEL, 'meshy-6-lite']
/** Meshy has withdrawn these, but boards still name them. They get `TEXTURE_MODEL`. */
const FORMER_TEXTURE_MODELS = ['latest', 'meshy-6']
const MAX_PROMPT_LENGTH = 800

/** Meshy refuses a body with a field that it doesn't know. */
export interface MeshyTask {
  endpoint: string
  body: object
}

export function meshyTask(input: Model3DGenerationInput, settings: Model3DUsageSettings): MeshyTask {
  const { operation = 'image' } = input
  if (operation === 'remesh') return remeshTask(input)
  if (operation === 'retexture') return retextureTask(input)
  return operation === 'text' ? textTask(input, settings) : imageTask(input, settings)
}

export function modelUrl(glb: Uint8Array): string {
  return `data:${GLB};base64,${base64Of(glb)}`
}

export function imageUrls({ images }: Model3DGenerationInput): string[] {
  return images.map(({ mediaType, data }) => `data:${mediaType};base64,${data}`)
}

function textTask(input: Model3DGenerationInput, settings: Model3DUsageSettings): MeshyTask {
  const shape = shapeFields(input, settings)
  if (!isTextRequest(input, MAX_PROMPT_LENGTH))
    throw refused(`Meshy text generation needs a prompt up to ${MAX_PROMPT_LENGTH} characters`)
  return { endpoint: 'text-to-3d', body: { prompt: input.prompt, ...shape } }
}

function imageTask(input: Model3DGenerationInput, settings: Model3DUsageSettings): MeshyTask {
  const { model } = input
  const { operation: endpoint, maxReferenceImages: maximum } = settings
  const name = model3DPreset('meshy', model.id)?.name ?? model.id
  requireImageCount(
    input,
    maximum,
    maximum === 1
      ? `${name} requires exactly one reference image`
      : `${name} takes 1 to ${maximum} reference images`,
  )
  const urls = imageUrls(input)
  const images = endpoint === 'image-to-3d' ? { image_url: urls[0] } : { image_urls: urls }
  return { endpoint, body: { ...images, ...shapeFields(input, settings) } }
}

function shapeFields(input: Model3DGenerationInput, settings: Model3DUsageSettings) {
  const { model, options } = input
  const faces = faceCount('Meshy', input, settings.polycount)
  const { texture, pbr } = textureChoices(input, settings)
  return {
    ai_model: model.id === 'meshy-7' ? 'meshy-7.1' : model.id, // withdrawn, except for textures
    pose_mode: options?.pose,
    should_texture: texture,
    ...(texture && { texture_model: TEXTURE_MODEL, enable_pbr: pbr }),
    target_polycount: faces,
    // Smart Topology builds its mesh with the face count, and takes neither.
    ...(settings.modelType === 'standard' && { should_remesh: true, topology: 'triangle' }),
    target_formats: ['glb'],
  }
}

function remeshTask(input: Model3DGenerationInput): MeshyTask {
  const source = sourceModel(input)
  const range = remeshPolycount('meshy')
  const faces = input.targetPolycount ?? range.default
  if (!isWithin(faces, range)) throw refused(`Meshy remesh face count must be ${range.min}–${range.max}`)
  const body = {
    model_url: modelUrl(source),
    target_polycount: faces,
    topology: 'triangle',
    target_formats: ['glb'],
  }
  return { endpoint: 'remesh', body }
}

function retextureTask(input: Model3DGenerationInput): MeshyTask {
  const { prompt, pbr = false, options: { textureModel = TEXTURE_MODEL } = {} } = input
  const source = sourceModel(input)
  if (hasSeveralStyles(input)) throw refused('Meshy retexture accepts one style image or a prompt')
  if (![...TEXTURE_MODELS, ...FORMER_TEXTURE_MODELS].includes(textureModel))
    throw refused('Unsupported Meshy texture version')
  const [image] = imageUrls(input)
  const body = {
    model_url: modelUrl(source),
    texture_model: TEXTURE_MODELS.includes(textureModel) ? textureModel : TEXTURE_MODEL,
    enable_pbr: pbr,
    ...(image ? { texture_image_url: image } : { texture_prompt: prompt }),
  }
  return { endpoint: 'retexture', body }
}
