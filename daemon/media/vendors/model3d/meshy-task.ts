import { remeshPolycount } from '#shared/media/model3d/model3d-operations.ts'
import { model3DPreset } from '#shared/media/model3d/model3d-presets.ts'
import type { Model3DUsageSettings } from '#shared/models/custom-models/index.ts'
import type { Model3DGenerationInput } from '../../model3d/model3d.ts'
import {
  base64Of,
  faceCount,
  hasSeveralStyles,
  isTextRequest,
  isWithin,
  refused,
  requireImageCount,
  sourceModel,
  textureChoices,
} from './request-checks.ts'

const TEXTURE_MODELS = ['latest', 'meshy-7', 'meshy-6', 'meshy-6-lite']
const MAX_PROMPT_LENGTH = 800

export interface MeshyTask {
  endpoint: string
  body: object
}

/** The task that a request becomes. `refine` textures the preview that a text gives first. */
export function meshyTask(
  input: Model3DGenerationInput,
  settings: Model3DUsageSettings | undefined,
): MeshyTask & { refine?: { pbr: boolean } } {
  const { model, operation = 'image', prompt, options } = input
  if (!settings) throw refused(`Meshy does not offer ${model.provider}/${model.id}`)
  if (operation === 'remesh') return remeshTask(input)
  if (operation === 'retexture') return retextureTask(input)
  if (operation === 'image') return imageTask(input, settings)

  const faces = faceCount('Meshy', input, settings.polycount)
  const { texture, pbr } = textureChoices(input, settings)
  if (!isTextRequest(input, MAX_PROMPT_LENGTH))
    throw refused(`Meshy text generation needs a prompt up to ${MAX_PROMPT_LENGTH} characters`)
  const body = {
    mode: 'preview',
    prompt,
    ai_model: model.id,
    model_type: settings.modelType,
    ...(settings.modelType === 'standard' && { should_remesh: true }),
    target_polycount: faces,
    topology: 'triangle',
    pose_mode: options?.pose,
  }
  return { endpoint: 'text-to-3d', body, ...(texture && { refine: { pbr } }) }
}

export function modelUrl(glb: Uint8Array): string {
  return `data:application/octet-stream;base64,${base64Of(glb)}`
}

function imageTask(input: Model3DGenerationInput, settings: Model3DUsageSettings): MeshyTask {
  const { model, options } = input
  const { operation: endpoint, modelType, maxReferenceImages: maximum } = settings
  const name = model3DPreset('meshy', model.id)?.name ?? model.id
  requireImageCount(
    input,
    maximum,
    maximum === 1
      ? `${name} requires exactly one reference image`
      : `${name} takes 1 to ${maximum} reference images`,
  )
  const faces = faceCount('Meshy', input, settings.polycount)
  const { texture, pbr } = textureChoices(input, settings)
  const urls = imageUrls(input)
  const body = {
    ...(endpoint === 'image-to-3d' ? { image_url: urls[0] } : { image_urls: urls }),
    pose_mode: options?.pose,
    ai_model: model.id,
    should_texture: texture,
    enable_pbr: pbr,
    target_polycount: faces,
    ...(modelType === 'smart-topology'
      ? { model_type: modelType }
      : { should_remesh: true, topology: 'triangle' }),
  }
  return { endpoint, body }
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
  const { prompt, pbr = false, options: { textureModel = 'latest' } = {} } = input
  const source = sourceModel(input)
  if (hasSeveralStyles(input)) throw refused('Meshy retexture accepts one style image or a prompt')
  if (!TEXTURE_MODELS.includes(textureModel)) throw refused('Unsupported Meshy texture version')
  const [image] = imageUrls(input)
  const style = image ? { image_style_url: image } : { text_style_prompt: prompt }
  return {
    endpoint: 'retexture',
    body: { model_url: modelUrl(source), ai_model: textureModel, enable_pbr: pbr, ...style },
  }
}

function imageUrls({ images }: Model3DGenerationInput) {
  return images.map(({ mediaType, data }) => `data:${mediaType};base64,${data}`)
}
