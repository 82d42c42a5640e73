import { isAgentRuntimeId, nativeEffort } from '#shared/agent/agent-runtimes.ts'
import { definedOnly } from '#shared/core/record.ts'
import { isSameModel } from '#shared/models/model-ref.ts'
import { clampReasoningLevel } from '#shared/models/reasoning.ts'
import type { CatalogModel } from '../../widgets/models/catalog-model.ts'
import type { TextEffort } from '../model/editor-node.ts'
import type { TextModels } from '../model/node-views.ts'

type Defaults = Partial<
  Pick<TextModels, 'defaultModel' | 'defaultReasoningLevel' | 'defaultNativeReasoningLevel'>
>

export function effortOf({ reasoningLevel, nativeReasoningLevel }: TextEffort): TextEffort {
  return definedOnly({ reasoningLevel, nativeReasoningLevel })
}

/** The effort that is shown and sent: the nearest to the wanted one that the model offers. */
export function composerEffort(
  model: CatalogModel | undefined,
  current: TextEffort,
  defaults: Defaults,
): TextEffort {
  if (!model) return {}
  if (isAgentRuntimeId(model.provider)) {
    const fallback = isSameModel(model, defaults.defaultModel)
      ? defaults.defaultNativeReasoningLevel
      : undefined
    return effortOf({ nativeReasoningLevel: nativeEffort(model, current.nativeReasoningLevel, fallback) })
  }
  const wanted = current.reasoningLevel ?? defaults.defaultReasoningLevel ?? 'medium'
  return { reasoningLevel: clampReasoningLevel(wanted, model.reasoningLevels) }
}
