/*
 * Turns unknown input about a custom provider and its models into checked objects that hold only
 * known fields, or throws at the first thing that is wrong. The provider's own fields come first,
 * because its interface and base URL are the defaults against which each model is then checked.
 * Rules that span several models, such as unique IDs, hidden IDs and assigned uses, follow once
 * the models are normalized. A single model can also be normalized alone, and replacing untouched
 * limits with a vendor's is a separate step on a finished model.
 */
import { CUSTOM_MODEL_APIS, DISCOVERED_LANGUAGE_FIELDS } from '#shared/core/contracts.ts'
import { hasControlCharacter } from '#shared/core/control-characters.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { countText } from '#shared/core/limit-text.ts'
import { isOneOf, trimmedText } from '#shared/core/outside-values.ts'
import { isRecord } from '#shared/core/record.ts'
import { modelUsageList } from '#shared/models/custom-models/index.ts'
import { normalizeEndpoint, normalizeModelUsages } from '#shared/models/custom-models/normalize.ts'
import {
  PROVIDER_PRESETS,
  THINKING_MODES,
  type CustomProviderInput,
  type CustomProviderModel,
  type DiscoveredLanguageField,
} from '#shared/models/custom-provider.ts'
import { isModelId } from '#shared/models/model-id.ts'
import {
  automaticThinkingLevelMap,
  supportedReasoningLevels,
  type ThinkingLevelMap,
} from '#shared/models/reasoning.ts'
import {
  automaticCustomReasoning,
  knownCustomModel,
  normalizeThinkingLevelMap,
  vendorsOwnModel,
  type CustomModelCatalog,
} from './custom-model-capabilities.ts'

export const MAX_MODELS = 2000
const MAX_CONTEXT_WINDOW = 100_000_000
/**
 * These two defaults also serve as the mark of untouched limits in withVendorsLimits. Changing one
 * means that models saved with the old value no longer count as untouched.
 */
export const DEFAULT_CONTEXT_WINDOW = 128_000
export const DEFAULT_MAX_TOKENS = 16_384

const NO_CATALOG: CustomModelCatalog = new Map()

/** Fails with a sentence for the person; the interface shows the same one before anything is sent. */
export function normalizeCustomProvider(
  value: unknown,
  catalog: CustomModelCatalog = NO_CATALOG,
): CustomProviderInput {
  if (!isRecord(value)) throw new Error('Invalid custom provider')
  const name = trimmedText(value.name)
  if (!name || name.length > 100 || hasControlCharacter(name))
    throw withCode('name_required', new Error('Provider name is required (up to 100 characters)'))
  const { api, authentication, preset, modelConfigurationVersion } = value
  if (!isOneOf(CUSTOM_MODEL_APIS, api)) throw new Error('Unsupported provider API')
  // The interface must be checked before this, since it decides whether a closing "/v1" is cut
  // off.
  const baseUrl = requestBase(api, normalizeEndpoint(value.baseUrl))
  if (authentication !== 'api_key' && authentication !== 'none')
    throw new Error('Invalid authentication method')
  if (preset !== undefined && !isOneOf(PROVIDER_PRESETS, preset)) throw new Error('Invalid provider preset')
  if (modelConfigurationVersion !== undefined && modelConfigurationVersion !== 2)
    throw new Error('Unsupported model configuration version')
  const apiKey = trimmedText(value.apiKey)
  // The key is optional, so the pattern lets an empty one through and the result then leaves it
  // out. Spaces inside a key pass, as the range runs from space to tilde.
  if (!/^[ -~]*$/.test(apiKey))
    throw withCode('api_key_invalid', new Error('API key must contain printable ASCII characters'))

  const models = value.models === undefined ? undefined : providerModels(value.models, api, baseUrl, catalog)
  const hiddenModelIds =
    value.hiddenModelIds === undefined ? undefined : hiddenModels(value.hiddenModelIds, models)
  // A single model with usages puts the whole list under the rule that enabled models need a use,
  // and the result is then marked as version 2 even if the input had no version.
  const hasUsages = modelConfigurationVersion === 2 || models?.some(({ usages }) => usages)
  if (hasUsages) {
    // Hidden models are exempt, so a model may stay without a use as long as it is hidden.
    const isUnused = (model: CustomProviderModel) =>
      !hiddenModelIds?.includes(model.id) && modelUsageList(model).length === 0
    if (models?.some(isUnused))
      throw withCode('model_without_use', new Error('Assign a use to each enabled model'))
  }
  // Spreading undefined or false adds no key, so absent options are missing from the result
  // instead of being undefined. An empty models list is still truthy and is kept, which tells it
  // apart from a list that wasn't submitted.
  return {
    name,
    api,
    baseUrl,
    authentication,
    ...(preset && { preset }),
    ...(hasUsages && { modelConfigurationVersion: 2 }),
    ...(apiKey && { apiKey }),
    ...(models && { models }),
    ...(hiddenModelIds && { hiddenModelIds }),
  }
}

/** The client appends "/v1" to an Anthropic base URL, so a typed "/v1" is dropped. */
export function requestBase(api: string, baseUrl: string): string {
  // The pattern is tied to the end: "/api/v1" becomes "/api", while "/v1/messages" stays. It
  // wouldn't match "/v1/", so the URL has to be normalized first.
  return api === 'anthropic-messages' ? baseUrl.replace(/\/v1$/, '') : baseUrl
}

function providerModels(value: unknown, api: string, baseUrl: string, catalog: CustomModelCatalog) {
  // The length is checked before the mapping, so an oversized list costs no work per model.
  if (!Array.isArray(value) || value.length > MAX_MODELS)
    throw new Error(`Provide up to ${countText(MAX_MODELS)} models`)
  const models = value.map((model) => normalizeCustomProviderModel(model, api, baseUrl, catalog))
  // This compares normalized IDs: "m" and " m " give a set of one for two models and are refused.
  if (new Set(models.map(({ id }) => id)).size < models.length) throw new Error('Model IDs must be unique')
  return models
}

function hiddenModels(value: unknown, models: CustomProviderModel[] | undefined): string[] {
  const ids = new Set(models?.map(({ id }) => id))
  // The list may not be longer than the models, even with repeats. With two models, "pic" twice
  // passes and is reduced to one; with one model it is refused. Without submitted models even an
  // empty list fails.
  if (!models || !Array.isArray(value) || value.length > models.length || !value.every((id) => ids.has(id)))
    throw new Error('Hidden model IDs must belong to the submitted model list')
  return [...new Set<string>(value)]
}

/** One model of a provider, whose interface and base URL hold where the model has none of its own. */
export function normalizeCustomProviderModel(
  value: unknown,
  defaultApi: string | undefined,
  defaultBaseUrl: string | undefined,
  catalog: CustomModelCatalog = NO_CATALOG,
): CustomProviderModel {
  if (!isRecord(value)) throw new Error('Invalid custom model')
  const id = trimmedText(value.id)
  const name = trimmedText(value.name)
  if (!isModelId(id) || !name || name.length > 200)
    throw new Error('Model ID and name are required (up to 200 characters)')
  // An api that isn't a string is ignored in favour of the provider's, while an unknown string is
  // refused below.
  const api = typeof value.api === 'string' ? value.api : defaultApi
  // A built-in provider may speak an interface that isn't offered for custom ones.
  if (api === undefined || (api !== defaultApi && !isOneOf(CUSTOM_MODEL_APIS, api)))
    throw new Error('Unsupported model API')
  const usages = normalizeModelUsages(value.usages)
  // A model without usages counts as a language model and gets the strict checks. Other models may
  // leave out their capabilities, which are then saved as false.
  const isLanguage = !usages || usages.language === true
  const limits = tokenLimits(value, isLanguage)
  const { reasoning, supportsImages, thinkingMode } = value
  if (isLanguage && (typeof reasoning !== 'boolean' || typeof supportsImages !== 'boolean'))
    throw new Error('Invalid model capabilities')
  if (thinkingMode !== undefined && !isOneOf(THINKING_MODES, thinkingMode))
    throw new Error('Invalid Anthropic thinking mode')
  const automaticFields = discoveredFields(value.automaticFields)
  const { reportedAdaptiveThinking } = value
  if (reportedAdaptiveThinking !== undefined && typeof reportedAdaptiveThinking !== 'boolean')
    throw new Error('Invalid adaptive thinking capability')

  const thinkingLevelMap = normalizeThinkingLevelMap(value.thinkingLevelMap)
  const reasoningCapabilities = isLanguage
    ? automaticCustomReasoning(
        knownCustomModel(id, api, catalog),
        api,
        reportedLevels(value.reasoningCapabilities),
      )
    : undefined
  // The person's levels are spread last and so override the automatic ones. The merged map serves
  // only the check below; the result keeps both parts separately, so it stays visible which levels
  // the person set.
  const offered = { ...automaticThinkingLevelMap(reasoningCapabilities), ...thinkingLevelMap }
  if (supportedReasoningLevels({ reasoning: reasoning === true, thinkingLevelMap: offered }).length === 0)
    throw new Error('Enable at least one reasoning level')

  // The provider's URL is only a fallback that has to exist. It isn't copied into the model, so
  // the model keeps following its provider.
  const baseUrl = value.baseUrl ? requestBase(api, normalizeEndpoint(value.baseUrl)) : undefined
  if (!baseUrl && !defaultBaseUrl) throw new Error('Model Base URL is required for this provider')
  const isAnthropic = api === 'anthropic-messages'
  return {
    id,
    name,
    api,
    ...(automaticFields.length > 0 && { automaticFields }),
    ...(isAnthropic && thinkingMode && { thinkingMode }),
    ...(isAnthropic && reportedAdaptiveThinking !== undefined && { reportedAdaptiveThinking }),
    ...(baseUrl && { baseUrl }),
    ...limits,
    reasoning: reasoning === true,
    ...(thinkingLevelMap && { thinkingLevelMap }),
    ...(reasoningCapabilities && { reasoningCapabilities }),
    supportsImages: supportsImages === true,
    ...(usages && { usages }),
  }
}

/** A model that was typed by hand comes with the usual limits. Where nobody has changed them, its vendor's hold. */
export function withVendorsLimits(
  model: CustomProviderModel,
  catalog: CustomModelCatalog,
): CustomProviderModel {
  const { id, api, automaticFields, contextWindow, maxTokens, supportsImages } = model
  // Both limits must still be the defaults. One changed number, discovered fields or image support
  // is taken as a sign that the model was set up deliberately, and it is returned as it is.
  const isUsual = contextWindow === DEFAULT_CONTEXT_WINDOW && maxTokens === DEFAULT_MAX_TOKENS
  const original =
    automaticFields || supportsImages || !isUsual ? undefined : vendorsOwnModel(id, api, catalog)
  if (!original) return model
  // The minimum keeps the rule that output never exceeds context, even if the catalog's entry
  // breaks it.
  return {
    ...model,
    contextWindow: original.contextWindow,
    maxTokens: Math.min(original.contextWindow, original.maxTokens),
    supportsImages: original.input.includes('image'),
  }
}

/** A language model's limits must be consistent. Other models hardly use them, so invalid ones get defaults. */
function tokenLimits({ contextWindow, maxTokens }: Record<string, unknown>, isLanguage: boolean) {
  // The second check uses the context window as its upper bound, which is sound only because the
  // first has already proved it a valid number.
  if (isTokenCount(contextWindow, MAX_CONTEXT_WINDOW) && isTokenCount(maxTokens, contextWindow))
    return { contextWindow, maxTokens }
  if (isLanguage) {
    throw new Error('Token limits must be positive integers, with output tokens no greater than context size')
  }
  const context = isTokenCount(contextWindow, MAX_CONTEXT_WINDOW) ? contextWindow : DEFAULT_CONTEXT_WINDOW
  // The default output is capped by the context: a context of 8,000 without an output limit gives
  // 8,000, not 16,384.
  const output = isTokenCount(maxTokens, context) ? maxTokens : Math.min(DEFAULT_MAX_TOKENS, context)
  return { contextWindow: context, maxTokens: output }
}

function isTokenCount(value: unknown, max: number): value is number {
  return typeof value === 'number' && Number.isInteger(value) && value >= 1 && value <= max
}

function discoveredFields(value: unknown): DiscoveredLanguageField[] {
  if (value === undefined) return []
  if (!Array.isArray(value) || !value.every((field) => isOneOf(DISCOVERED_LANGUAGE_FIELDS, field)))
    throw new Error('Invalid automatic model fields')
  // Filtering the constant list instead of the input gives a fixed order and drops duplicates.
  return DISCOVERED_LANGUAGE_FIELDS.filter((field) => value.includes(field))
}

/** Only what the endpoint itself reported is kept; the catalog is asked anew each time. */
function reportedLevels(value: unknown): ThinkingLevelMap | undefined {
  if (value === undefined) return undefined
  if (
    !isRecord(value) ||
    !isOneOf(['provider', 'catalog'] as const, value.source) ||
    value.thinkingLevelMap === undefined
  )
    throw new Error('Invalid reasoning capabilities')
  // A map from the catalog must have a valid outer shape too, but is then discarded.
  return value.source === 'provider' ? normalizeThinkingLevelMap(value.thinkingLevelMap) : undefined
}
