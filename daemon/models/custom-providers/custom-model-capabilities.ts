import type { Api, Model } from '@earendil-works/pi-ai'
import { AGENT_REASONING_LEVELS } from '#shared/core/contracts.ts'
import { hasControlCharacter } from '#shared/core/control-characters.ts'
import { isRecord } from '#shared/core/record.ts'
import {
  compatibleReasoningProtocols,
  type ReasoningCapabilities,
  type ThinkingLevelMap,
} from '#shared/models/reasoning.ts'

/** A model as the model runtime lists it, as far as capabilities go. */
export type CatalogModel = Pick<
  Model<Api>,
  'provider' | 'id' | 'api' | 'reasoning' | 'input' | 'contextWindow' | 'maxTokens'
> & { thinkingLevelMap?: ThinkingLevelMap; compat?: object }

/**
 * The runtime's models by id, and by their provider's id, a slash and their own, as relays name them. Those of vendors are
 * also there under `plainName`.
 */
export type CustomModelCatalog = ReadonlyMap<string, readonly CatalogModel[]>

interface AdaptiveThinking {
  forceAdaptiveThinking: boolean
}

const MAX_LEVEL_TEXT = 100

export function customModelCatalog(models: readonly CatalogModel[]): CustomModelCatalog {
  const catalog = new Map<string, CatalogModel[]>()
  for (const model of models) {
    const plain = VENDORS.has(model.provider) ? [plainName(model.id)] : []
    for (const key of [model.id, `${model.provider}/${model.id}`, ...plain]) {
      const same = catalog.get(key)
      if (same) same.push(model)
      else catalog.set(key, [model])
    }
  }
  return catalog
}

/** The vendor's own model that a relay's id stands for. */
export function knownCustomModel(
  id: string,
  api: string,
  catalog: CustomModelCatalog,
): CatalogModel | undefined {
  const candidates = catalog.get(id)
  const vendor = upstreamProvider(api)
  return (
    candidates?.find(({ provider }) => provider === vendor) ??
    // A relay never takes its capabilities from another relay.
    candidates?.find((model) => model.api === api && !/^(?:custom-|plugin\.)/.test(model.provider))
  )
}

/** The catalog's providers that make models. The others offer those of many makers, at times with limits of their own. */
const VENDORS = new Set([
  'anthropic',
  'deepseek',
  'google',
  'meta',
  'minimax',
  'mistral',
  'moonshotai',
  'openai',
  'xai',
  'xiaomi',
  'zai',
])

/**
 * The entry that tells what a relay's model sees and how much it takes. Both stay the same whatever interface the relay
 * speaks; reasoning levels don't.
 */
export function vendorsOwnModel(
  id: string,
  api: string,
  catalog: CustomModelCatalog,
): CatalogModel | undefined {
  return (
    catalog.get(id)?.find(({ provider }) => VENDORS.has(provider)) ??
    knownCustomModel(id, api, catalog) ??
    catalog.get(plainName(id))?.[0]
  )
}

/**
 * What remains of a name that relays spell in their own way: "cc/claude-x-4.6" and "claude-x-4-6-thinking" are
 * "claude-x-4-6". The space keeps these keys apart from ids, which have none.
 */
function plainName(id: string) {
  const name = id.toLowerCase().replace(/^.*\//, '').replaceAll('.', '-')
  return ` ${name.replace(/(?:[-:](?:thinking|free|20\d\d-?\d\d-?\d\d))+$/, '')}`
}

function upstreamProvider(api: string) {
  if (api === 'anthropic-messages') return 'anthropic'
  if (api === 'google-generative-ai') return 'google'
  return api === 'google-vertex' ? 'google-vertex' : 'openai'
}

/** The known model's levels, when the relay's interface takes the same words for them. */
export function customThinkingLevelMap(
  known: CatalogModel | undefined,
  api: string,
): ThinkingLevelMap | undefined {
  return known && compatibleReasoningProtocols(known.api, api) ? known.thinkingLevelMap : undefined
}

export function normalizeThinkingLevelMap(value: unknown): ThinkingLevelMap | undefined {
  if (value === undefined) return undefined
  if (!isRecord(value)) throw new Error('Invalid reasoning levels')
  const entries = Object.entries(value).map(([level, sent]) => {
    if (!AGENT_REASONING_LEVELS.some((known) => known === level) || !isLevelText(sent))
      throw new Error('Invalid reasoning levels')
    return [level, sent?.trim() ?? null]
  })
  return Object.fromEntries(entries) as ThinkingLevelMap
}

function isLevelText(value: unknown): value is string | null {
  if (value === null) return true
  return (
    typeof value === 'string' &&
    value.length <= MAX_LEVEL_TEXT &&
    value.trim() !== '' &&
    !hasControlCharacter(value)
  )
}

/** A custom model's reasoning levels where the person set none. What the endpoint reported wins over the catalog. */
export function automaticCustomReasoning(
  known: CatalogModel | undefined,
  api: string,
  reported: ThinkingLevelMap | undefined,
): ReasoningCapabilities | undefined {
  const fromCatalog = customThinkingLevelMap(known, api)
  if (reported) {
    return {
      source: 'provider',
      thinkingLevelMap: reported,
      ...(fromCatalog && { catalogThinkingLevelMap: fromCatalog }),
    }
  }
  return fromCatalog && { source: 'catalog', thinkingLevelMap: fromCatalog }
}

export function anthropicThinkingCompat(
  api: string,
  known: CatalogModel | undefined,
  reported: boolean | undefined,
): AdaptiveThinking | undefined {
  if (api !== 'anthropic-messages') return undefined
  const forceAdaptiveThinking = reported ?? (known?.api === api ? adaptiveThinking(known.compat) : undefined)
  return forceAdaptiveThinking === undefined ? undefined : { forceAdaptiveThinking }
}

export function adaptiveThinking(compat: unknown): boolean | undefined {
  const flag = isRecord(compat) ? compat.forceAdaptiveThinking : undefined
  return typeof flag === 'boolean' ? flag : undefined
}

/** A custom provider's model with the levels and thinking mode that selectors, checks and requests go by. */
export function resolveCustomModelCapabilities<Custom extends CatalogModel>(
  model: Custom,
  catalog: CustomModelCatalog,
  reportedLevels?: ThinkingLevelMap,
  reportedAdaptive?: boolean,
): Custom {
  if (!model.reasoning) return model
  const known = knownCustomModel(model.id, model.api, catalog)
  const automatic = customThinkingLevelMap(known, model.api)
  const compat = anthropicThinkingCompat(model.api, known, reportedAdaptive)
  return {
    ...model,
    ...((automatic || reportedLevels) && {
      thinkingLevelMap: { ...automatic, ...reportedLevels, ...model.thinkingLevelMap },
    }),
    ...(compat && { compat: { ...compat, ...model.compat } }),
  }
}
