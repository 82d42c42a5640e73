import { useState } from 'react'
import { preferredAgentModel } from '#shared/agent/agent-models.ts'
import { isAgentRuntimeId, nativeEffort } from '#shared/agent/agent-runtimes.ts'
import type { DefaultModel } from '#shared/models/api.ts'
import { clampReasoningLevel } from '#shared/models/reasoning.ts'
import { toModelRef } from '../../../client/requests/models.ts'
import { useAction } from '../../../client/use-action.ts'
import type { CatalogModel } from '../../models/catalog-model.ts'
import { saveDefaultModel } from '../../models/make-default-model.ts'
import { useModelCatalog } from '../../models/use-model-catalog.ts'

type Levels = Omit<DefaultModel, 'model'>

/** The model that starts a new project. Choosing another makes it the default everywhere. */
export function useDefaultModel(onError: (error: unknown) => void) {
  const catalog = useModelCatalog({ agentRuntimes: true })
  const [chosen, setChosen] = useState<DefaultModel>()
  const { run, busy: saving } = useAction()
  const model = preferredAgentModel(catalog.models, chosen?.model, catalog.defaultModel)
  const current = {
    reasoningLevel: chosen?.reasoningLevel ?? catalog.defaultReasoningLevel,
    nativeReasoningLevel: chosen?.nativeReasoningLevel ?? catalog.defaultNativeReasoningLevel,
  }

  const choose = async (next: CatalogModel, wanted: Levels) => {
    const levels = isAgentRuntimeId(next.provider)
      ? {
          nativeReasoningLevel: nativeEffort(next, wanted.nativeReasoningLevel, current.nativeReasoningLevel),
        }
      : {
          reasoningLevel: clampReasoningLevel(
            wanted.reasoningLevel ?? current.reasoningLevel,
            next.reasoningLevels,
          ),
        }
    const choice = { model: toModelRef(next), ...levels }
    await run(() => saveDefaultModel(choice).then(() => setChosen(choice), onError))
  }
  return {
    catalog,
    model,
    saving,
    reasoningLevel: model && clampReasoningLevel(current.reasoningLevel, model.reasoningLevels),
    nativeReasoningLevel: nativeEffort(model, current.nativeReasoningLevel),
    choose,
  }
}
