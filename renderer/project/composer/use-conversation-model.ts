import { findAgentModel, preferredAgentModel, recommendedAgentModel } from '#shared/agent/agent-models.ts'
import { isAccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { CatalogModel } from '../../widgets/models/catalog-model.ts'
import { useModelCatalog } from '../../widgets/models/use-model-catalog.ts'
import { useWindowState } from '../window/use-project-window.ts'

/** What can answer in place of the open conversation's model while that isn't offered, first of all from its provider. */
export function useReplacementModel(): CatalogModel | undefined {
  const { catalog, settings } = useConversationModel()
  const { status, models, hiddenModels = [], defaultModel } = catalog
  const { model } = settings
  if (!model || status !== 'ready' || findAgentModel([...models, ...hiddenModels], model)) return undefined
  return recommendedAgentModel(models, model.provider) ?? preferredAgentModel(models, undefined, defaultModel)
}

/** The models on offer in the open conversation, and the one that answers in it. */
export function useConversationModel() {
  const isLoaded = useWindowState(({ conversation }) => conversation.conversation !== undefined)
  const settings = useWindowState(({ conversation }) => conversation.settings)
  const { accountProfiles, model: chosen } = settings
  const catalog = useModelCatalog({
    enabled: isLoaded,
    agentRuntimes: true,
    accountProfiles: {
      'claude-code-cli': accountProfiles?.['claude-code-cli'] ?? 'system',
      'codex-cli': accountProfiles?.['codex-cli'] ?? 'system',
    },
  })
  const model: ModelRef | CatalogModel | undefined = chosen
    ? (findAgentModel([...catalog.models, ...(catalog.hiddenModels ?? [])], chosen) ?? chosen)
    : preferredAgentModel(catalog.models, undefined, catalog.defaultModel)
  const runtime = isAccountRuntimeId(model?.provider) ? model.provider : undefined
  return {
    catalog,
    model,
    settings,
    accountProfileId: runtime && (accountProfiles?.[runtime] ?? 'system'),
  }
}
