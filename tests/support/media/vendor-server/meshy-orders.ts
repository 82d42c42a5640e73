import { jsonAnswer, type Answer } from '../media-providers.ts'
import type { Exchange } from './protocols.ts'

const TEXTURE = ['texture_model', 'enable_pbr', 'texture_prompt', 'texture_image_url']
const MESH = ['topology', 'target_polycount', 'target_formats']
const GENERATION = [...TEXTURE, ...MESH, 'ai_model', 'should_texture', 'should_remesh', 'pose_mode']
const FIELDS: Record<string, string[]> = {
  'text-to-3d': ['prompt', ...GENERATION],
  'image-to-3d': ['image_url', ...GENERATION],
  'multi-image-to-3d': ['image_urls', ...GENERATION],
  retexture: ['model_url', 'input_task_id', 'uv_mode', ...TEXTURE],
  remesh: ['model_url', 'input_task_id', ...MESH],
  rigging: ['model_url', 'input_task_id', 'height_meters'],
  animations: ['rig_task_id', 'action_ids'],
}
/** Of text to 3D in two steps, whose first step an earlier version of the application may have paid for. */
const REFINE_FIELDS = ['mode', 'preview_task_id', 'enable_pbr']
const SMART_MODELS = ['meshy-t2', 'meshy-t2.5']
const AI_MODELS = ['latest', 'meshy-7.1', 'meshy-6', 'meshy-6-lite', ...SMART_MODELS]
const TEXTURE_MODELS = ['meshy-7', 'meshy-6-lite', 'meshy-n1']

/** The new task, or the refusal that Meshy's documentation has for such a body. */
export function answerMeshyOrder({ line, id, body }: Exchange): Answer {
  const operation = line.split('/').at(-1)!
  const refusal = refusalOf(operation, body)
  if (!refusal) return { id, status: 'PENDING', output: null }
  const [code, message] = refusal
  return jsonAnswer(400, { type: 'invalid_request_error', code, message, doc_url: 'https://docs.meshy.ai' })
}

function refusalOf(operation: string, body: Exchange['body']): [code: string, message: string] | undefined {
  const fields = body.mode === 'refine' ? REFINE_FIELDS : FIELDS[operation]!
  const unknown = Object.keys(body).find((field) => !fields.includes(field))
  if (unknown) return ['parameter_unknown', `Unknown parameter: ${unknown}.`]
  if (body.mode === 'refine') return undefined

  const isGeneration = fields.includes('ai_model')
  const isTextured = isGeneration ? body.should_texture !== false : operation === 'retexture'
  if (isTextured && !body.texture_model) return ['parameter_missing', 'Missing parameter: texture_model.']
  if (isTextured && !TEXTURE_MODELS.includes(body.texture_model))
    return ['parameter_invalid_value', 'Invalid texture_model.']
  if (isGeneration && !AI_MODELS.includes(body.ai_model ?? 'latest'))
    return ['parameter_invalid_value', 'Invalid ai_model.']

  const isSmart = SMART_MODELS.includes(body.ai_model)
  if (isSmart && (operation === 'multi-image-to-3d' || body.should_remesh))
    return ['parameters_conflict', 'Smart Topology takes one picture, and no remeshing.']
  if (isGeneration && body.target_polycount && !isSmart && !body.should_remesh)
    return ['parameters_conflict', 'target_polycount needs should_remesh.']
  if (body.texture_prompt && body.texture_image_url)
    return ['parameters_conflict', 'Send texture_prompt or texture_image_url.']
  if (fields.includes('model_url') && !body.model_url === !body.input_task_id)
    return ['parameters_conflict', 'Send model_url or input_task_id.']
  if (body.model_url && !body.model_url.startsWith('data:model/gltf-binary;base64,'))
    return ['input_file_invalid', 'Invalid model_url.']
  return undefined
}
