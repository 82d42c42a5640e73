import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { AGENT_REASONING_LEVELS } from '#shared/core/contracts.ts'
import type { ChatModelSummary, CodingAgentModel } from '#shared/models/provider-views.ts'
import { t } from '../../i18n/translate.ts'

/** A model as pickers list it. What only an outside coding agent's model has is optional. */
export type CatalogModel = ChatModelSummary &
  Partial<Pick<CodingAgentModel, 'nativeReasoningLevels' | 'fastMode' | 'standalone'>>

export interface ModelGroup {
  provider: string
  providerName: string
  models: CatalogModel[]
}

/** Models in which every word of the query occurs, whether in their name, id or provider. */
export function searchModels(models: readonly CatalogModel[], query: string): CatalogModel[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  return models.filter(({ name, id, provider, providerName }) => {
    const text = `${name} ${id} ${provider} ${providerName}`.toLowerCase()
    return words.every((word) => text.includes(word))
  })
}

/** In the service's own order, which begins with the providers. */
export function groupModelsByProvider(models: readonly CatalogModel[]): ModelGroup[] {
  return [...Map.groupBy(models, ({ provider }) => provider)].map(([provider, group]) => ({
    provider,
    providerName: group[0]!.providerName,
    models: group,
  }))
}

const SOURCE_AND_NAME = /^([a-z0-9][\w.-]*)\/([^/\s]+)$/i

/** A model's name, and who makes it where its id tells. */
export function modelLabel({ provider, id, name }: CatalogModel): { name: string; source?: string } {
  if (provider === 'opencode-cli') {
    const slash = id.indexOf('/')
    if (slash <= 0 || slash === id.length - 1) return { name }
    return { name: name === id ? id.slice(slash + 1) : name, source: id.slice(0, slash) }
  }
  if (isAgentRuntimeId(provider) || name !== id) return { name }
  const [, source, shortName] = SOURCE_AND_NAME.exec(id) ?? []
  return shortName ? { name: shortName, source } : { name }
}

export function reasoningLevelLabel(level = 'default'): string {
  const isOurs = level === 'default' || AGENT_REASONING_LEVELS.some((each) => each === level)
  return isOurs ? t(`reasoning.${level}`) : level // an outside agent's own word
}
