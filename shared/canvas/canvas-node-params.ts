import { definedOnly, isRecord } from '#shared/core/record.ts'
import { AUDIO_SETTING_KEYS, audioSettings } from '#shared/media/audio/audio.ts'
import { migrateNodes, withoutFields, type NodeMigration, type SavedNode } from './legacy/saved-nodes.ts'
import type { CanvasNodeData } from './schemas/asset-canvas-schema.ts'

/** The settings that every image model has; a model's own settings can't take these names. */
export const IMAGE_NODE_PARAM_NAMES = ['resolution', 'aspectRatio'] as const

export const MODEL_3D_OPTION_KEYS = [
  'pose',
  'textureModel',
  'textureQuality',
  'rigModel',
  'rigType',
  'animateInPlace',
] as const

export type AudioNodeParams = NonNullable<CanvasNodeData<'audio'>['params']>
type Model3DNodeOptions = Pick<CanvasNodeData<'model-3d'>['params'], (typeof MODEL_3D_OPTION_KEYS)[number]>

/** The settings that older boards kept at the top of a node's data, by node type. */
const LEGACY_PARAMS = new Map<unknown, readonly string[]>([
  ['text', ['reasoningLevel', 'nativeReasoningLevel']],
  ['image', [...IMAGE_NODE_PARAM_NAMES, 'modelParams']],
  ['video', ['resolution', 'aspectRatio', 'duration']],
  ['audio', [...AUDIO_SETTING_KEYS, 'durationSeconds', 'loop', 'instrumental']],
  ['model-3d', ['targetPolycount', 'texture', 'pbr', 'options']],
  ['animate-3d', ['heightMeters', 'options']],
])
/** Parameters that held objects of settings, which move one by one. */
const NESTED_LEGACY_PARAMS = ['modelParams', 'options']

/** The selected image model's own settings. */
export function imageModelParams(
  params: Readonly<Record<string, string | number | boolean>>,
): Record<string, string | number | boolean> {
  const { resolution: _resolution, aspectRatio: _aspectRatio, ...own } = params
  return own
}

/** An audio node's `params`, from the flat fields that the editor keeps them in. */
export function audioNodeParams(data: AudioNodeParams): AudioNodeParams {
  const { durationSeconds, loop, instrumental } = data
  return definedOnly({ ...audioSettings(data), durationSeconds, loop, instrumental })
}

/** What goes to a 3D provider as `options`; `undefined` when there is none. */
export function model3DOptions(
  params: Model3DNodeOptions & Record<string, unknown>,
): Model3DNodeOptions | undefined {
  const options = Object.entries(params).filter(([key]) =>
    MODEL_3D_OPTION_KEYS.some((known) => known === key),
  )
  return options.length > 0 ? Object.fromEntries(options) : undefined
}

/** Moves the settings that older boards kept at the top of a node's data into `data.params`. */
export function migrateNodeParams<Value>(value: Value): NodeMigration<Value> {
  return migrateNodes(value, withSettingsInParams)
}

function withSettingsInParams(node: SavedNode): SavedNode {
  const { data } = node
  const present = LEGACY_PARAMS.get(node.type)?.filter((key) => Object.hasOwn(data, key)) ?? []
  if (present.length === 0) return node

  const settings = new Map<string, unknown>()
  const movedKeys: string[] = []
  for (const key of present) {
    const held = NESTED_LEGACY_PARAMS.includes(key) ? data[key] : { [key]: data[key] }
    if (!isRecord(held)) continue // stays in `data`, so that the schema refuses it instead of it being lost
    for (const [name, setting] of Object.entries(held)) if (!settings.has(name)) settings.set(name, setting)
    movedKeys.push(key)
  }
  const params = { ...Object.fromEntries(settings), ...(isRecord(data.params) && data.params) }
  return { ...node, data: { ...withoutFields(data, movedKeys), params } }
}
