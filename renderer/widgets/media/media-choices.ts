import type { MediaModelUsage } from '#shared/core/contracts.ts'
import type { AudioKind } from '#shared/media/audio/audio-kinds.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { translate } from '../../i18n/translate.ts'
import './texts.ts'

/** A menu with more options than this has a search field. */
export const CHIP_SELECT_SEARCH_THRESHOLD = 10
/** The choice that keeps the agent from generating a kind of media. */
export const MEDIA_USAGE_OFF = 'off'

export interface ChipNote {
  group?: string
  message: string
}

export interface ChipGroup<Option> {
  name?: string
  options: Option[]
  notes: string[]
}

interface AudioModel {
  provider: string
  id: string
  capabilities: { produces: readonly AudioKind[]; readsText?: boolean }
}

/** Options by their group, in the order in which groups first appear; a note stands with its provider's models. */
export function groupChipOptions<Option extends { group?: string }>(
  options: readonly Option[],
  notes: readonly ChipNote[],
): ChipGroup<Option>[] {
  const groups = new Map<string, ChipGroup<Option>>()
  const group = (name = '') => {
    const found = groups.get(name) ?? { ...(name && { name }), options: [], notes: [] }
    groups.set(name, found)
    return found
  }
  for (const option of options) group(option.group).options.push(option)
  for (const note of notes) group(note.group).notes.push(note.message)
  return [...groups.values()]
}

export function mediaUsageLabel(usage: MediaModelUsage): string {
  return translate(`mediaDefaults.usage.${usage}`)
}

/** The audio models of one usage. The first is the one that is used unless another is chosen. */
export function audioUsageCatalog<Model extends AudioModel>(
  catalog: { models: readonly Model[]; defaultModels?: Partial<Record<AudioKind, ModelRef>> },
  usage: AudioKind,
) {
  const models = catalog.models.filter(({ capabilities }) => capabilities.produces.includes(usage))
  const readsText = ({ capabilities }: Model) => capabilities.readsText === true
  const defaultModel = catalog.defaultModels?.[usage]
  return {
    models:
      usage === 'speech'
        ? [...models.filter(readsText), ...models.filter((model) => !readsText(model))]
        : models,
    providers: [],
    ...(defaultModel && { defaultModel }),
  }
}

/** A model as the value of an option: two models have one key only when they are the same. */
export function modelKey({ provider, id }: ModelRef): string {
  return JSON.stringify([provider, id])
}
