import { isAgentRuntimeId, nativeEffort } from '#shared/agent/agent-runtimes.ts'
import { clampReasoningLevel } from '#shared/models/reasoning.ts'
import { setDefaultModel } from '../../client/requests/models.ts'
import type { ModelCatalogSnapshot } from './model-catalog-store.ts'

/** Makes a model the default, with the reasoning level closest to the one in use. */
export function makeDefaultModel(
  catalog: ModelCatalogSnapshot,
  model: ModelCatalogSnapshot['models'][number],
) {
  return setDefaultModel({
    model,
    ...(isAgentRuntimeId(model.provider)
      ? { nativeReasoningLevel: nativeEffort(model, catalog.defaultNativeReasoningLevel) }
      : { reasoningLevel: clampReasoningLevel(catalog.defaultReasoningLevel, model.reasoningLevels) }),
  })
}
