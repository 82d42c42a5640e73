import { findAgentModel, preferredAgentModel, recommendedAgentModel } from '#shared/agent/agent-models.ts'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import type { CatalogModel } from '../../../widgets/models/catalog-model.ts'
import type { ModelCatalogSnapshot } from '../../../widgets/models/model-catalog-store.ts'

/** Brivalto's own agent, which works with the models of the providers. */
export const BUILT_IN_AGENT = 'built-in'

export interface AgentChoice {
  /** The agent that the person picked. Until then the default model decides. */
  agent?: string
  /** The model chosen for each agent. */
  models: Readonly<Record<string, ModelRef | undefined>>
  /** What was connected last; the built-in agent begins with its best model. */
  connectedProvider?: string
}

interface ChosenAgent {
  agent: string
  /** Those that the agent can use. */
  models: CatalogModel[]
  /** The one to begin with. */
  model?: CatalogModel
}

export function chosenAgent(catalog: ModelCatalogSnapshot, choice: AgentChoice): ChosenAgent {
  const start = preferredAgentModel(catalog.models, undefined, catalog.defaultModel)
  const startAgent = isAgentRuntimeId(start?.provider) ? start.provider : BUILT_IN_AGENT
  const agent = choice.agent ?? startAgent
  const models = catalog.models.filter(({ provider }) =>
    agent === BUILT_IN_AGENT ? !isAgentRuntimeId(provider) : provider === agent,
  )
  if (catalog.status !== 'ready') return { agent, models }

  const { connectedProvider } = choice
  const { defaultModel } = catalog
  const isRecommended =
    agent === BUILT_IN_AGENT && connectedProvider && defaultModel?.provider !== connectedProvider
  const fallback = isRecommended ? recommendedAgentModel(models, connectedProvider) : defaultModel
  return { agent, models, model: preferredAgentModel(models, choice.models[agent], fallback) }
}

export function isDefaultModel({ defaultModel }: ModelCatalogSnapshot, model: CatalogModel): boolean {
  return findAgentModel([model], defaultModel) !== undefined
}

/** Whether a provider has a model to offer, as far as that is known. */
export function hasModels(
  { status, models, loadingProviders }: ModelCatalogSnapshot,
  providerId: string,
): boolean {
  const isKnown = status === 'ready' && !loadingProviders?.includes(providerId)
  return !isKnown || models.some(({ provider }) => provider === providerId)
}

/** OpenAI's images can be connected without its language models. */
export function isProviderConnected({ languageConfigured, configured }: ProviderSummary): boolean {
  return languageConfigured ?? configured
}

/** Those that can bring a language model now. */
export function offeredProviders(providers: readonly ProviderSummary[]): ProviderSummary[] {
  return providers.filter((provider) => {
    const needsConnection = provider.plugin !== undefined || provider.id === 'openai-codex'
    return provider.capabilities.includes('language') && (!needsConnection || isProviderConnected(provider))
  })
}
