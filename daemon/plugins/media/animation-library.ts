import { definedOnly, isRecord } from '#shared/core/record.ts'
import type { Model3DRig } from '#shared/media/model3d/model3d-catalog.ts'
import type { AnimationAction } from '#shared/media/model3d/model3d-operations.ts'
import type { PluginProcessingModel3D } from '#shared/plugins/manifest/media-schema.ts'
import { Model3DGenerationError } from '../../media/media-error.ts'
import type { ProviderNeeds } from './needs.ts'
import { previewUrl } from './previews.ts'
import { modelData, type MediaProviderItem } from './provider-items.ts'

const ACTIONS_TIMEOUT_MS = 30_000
const MAX_ACTIONS = 5000

interface Library {
  item: MediaProviderItem
  processing: PluginProcessingModel3D
  rig?: Model3DRig
}

/** The moves that a provider can give a rigged model. */
export async function animationLibrary(
  { adapters, log }: Pick<ProviderNeeds, 'adapters' | 'log'>,
  { item, processing, rig }: Library,
  signal?: AbortSignal,
): Promise<AnimationAction[]> {
  const query = {
    kind: '3d',
    step: 'actions',
    input: definedOnly({ model: processing.id, options: rig, ...modelData(processing) }),
    names: { query: 'animation library', answer: 'animation library' },
    timeoutMs: ACTIONS_TIMEOUT_MS,
    readOnly: 'Animation library requests must be read-only',
    Failure: Model3DGenerationError,
  } as const
  const answer = await adapters.ask(item, query, signal)
  if (!isRecord(answer) || !Array.isArray(answer.actions) || answer.actions.length > MAX_ACTIONS)
    throw new Model3DGenerationError('The plugin returned an invalid animation library')

  const taken = new Set<AnimationAction['id']>()
  return answer.actions.map((action: unknown) => {
    if (!isRecord(action)) throw new Model3DGenerationError('The plugin returned an invalid animation action')
    const { id, name, category = 'Other', subCategory = 'Other', previewUrl: address } = action
    if (!isActionId(id) || taken.has(id) || !isLabel(name) || !isLabel(category) || !isLabel(subCategory))
      throw new Model3DGenerationError('The plugin returned an invalid or repeated animation action')
    taken.add(id)
    const preview = { address, protocols: ['https:', 'http:'], of: `action ${id}` }
    return definedOnly({ id, name, category, subCategory, previewUrl: previewUrl(item, preview, log) })
  })
}

export function isActionId(id: unknown): id is AnimationAction['id'] {
  if (typeof id === 'number') return Number.isSafeInteger(id) && id >= 0
  return typeof id === 'string' && id !== '' && id.length <= 120
}

function isLabel(text: unknown): text is string {
  return typeof text === 'string' && text.trim() !== '' && text.length <= 256
}
