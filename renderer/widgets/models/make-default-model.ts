import { isAgentRuntimeId, nativeEffort } from '#shared/agent/agent-runtimes.ts'
import type { DefaultModel } from '#shared/models/api.ts'
import { clampReasoningLevel } from '#shared/models/reasoning.ts'
import { setDefaultModel } from '../../client/requests/models.ts'
import { refreshModelCatalogs, type ModelCatalogSnapshot } from './model-catalog-store.ts'

/** Makes a model the default, with the reasoning level closest to the one in use. */
export function makeDefaultModel(
  catalog: ModelCatalogSnapshot,
  model: ModelCatalogSnapshot['models'][number],
) {
  return saveDefaultModel({
    model,
    ...(isAgentRuntimeId(model.provider)
      ? { nativeReasoningLevel: nativeEffort(model, catalog.defaultNativeReasoningLevel) }
      : { reasoningLevel: clampReasoningLevel(catalog.defaultReasoningLevel, model.reasoningLevels) }),
  })
}

export async function saveDefaultModel(choice: DefaultModel) {
  await setDefaultModel(choice)
  refreshModelCatalogs()
}
