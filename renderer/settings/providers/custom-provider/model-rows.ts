/*
 * Holds the rules for a custom provider's models as pure functions over rows, each pairing a model
 * with its enabled state. Saved settings become rows through `rowsOf`, listings and typed ids are
 * worked in by `mergeDiscoveredModels` and `addModelRow`, and `savedRows` turns the result back
 * into settings. A model's `automaticFields` decides what a listing may overwrite: a field missing
 * from it counts as set by the person. Inputs aren't mutated, so callers can pass React state
 * directly.
 */
import { DISCOVERED_LANGUAGE_FIELDS, type CustomModelApi } from '#shared/core/contracts.ts'
import { usesModel3DPresets } from '#shared/media/model3d/model3d-presets.ts'
import {
  defaultModel3DSettings,
  modelUsageList,
  modelUsages,
  namedNotForChat,
  type ModelUsages,
} from '#shared/models/custom-models/index.ts'
import { normalizeModelUsages } from '#shared/models/custom-models/normalize.ts'
import type {
  CustomProviderModel,
  CustomProviderSettings,
  DiscoveredModel,
} from '#shared/models/custom-provider.ts'
import {
  automaticThinkingLevelMap,
  compatibleReasoningProtocols,
  supportedReasoningLevels,
} from '#shared/models/reasoning.ts'
import { errorText } from '../../../client/api-error.ts'
import { t } from '../../../i18n/translate.ts'
import type { ProviderConnection } from '../provider-groups.ts'
import './texts.ts'

/** A model of a custom provider, and whether the application may use it. */
export interface ModelRow {
  model: CustomProviderModel
  enabled: boolean
}

export const MODEL_API_LABELS: Record<CustomModelApi, string> = {
  'openai-completions': 'OpenAI Chat Completions',
  'openai-responses': 'OpenAI Responses',
  'anthropic-messages': 'Anthropic Messages',
  'google-generative-ai': 'Google Generative AI',
  'google-vertex': 'Google Vertex AI',
}

/** Up to this many rows need no search field. */
export const ROWS_WITHOUT_SEARCH = 8

/** What a language model that is added by hand starts with. */
export const USUAL_LANGUAGE_LIMITS = {
  contextWindow: 128_000,
  maxTokens: 16_384,
  reasoning: false,
  supportsImages: false,
}

/**
 * Settings store the ids that are switched off, so a model that isn't among them comes out
 * enabled.
 */
export function rowsOf({ models, hiddenModelIds }: CustomProviderSettings): ModelRow[] {
  const hidden = new Set(hiddenModelIds)
  return models.map((model) => ({ model, enabled: !hidden.has(model.id) }))
}

/** The rows as the fields of a provider that is saved. */
export function savedRows(rows: readonly ModelRow[]) {
  // The reverse of `rowsOf`: switched-off models are saved too, with their ids repeated in
  // `hiddenModelIds`. A name of only spaces is replaced by the id.
  return {
    modelConfigurationVersion: 2 as const,
    models: rows.map(({ model }) => ({ ...model, name: model.name.trim() || model.id })),
    hiddenModelIds: rows.filter(({ enabled }) => !enabled).map(({ model }) => model.id),
  }
}

/** The rows with what the service lists. What the person set for a model stays. */
export function mergeDiscoveredModels(
  rows: readonly ModelRow[],
  discovered: readonly DiscoveredModel[],
  baseUrl: string,
): ModelRow[] {
  // Keyed by id, so an id that is listed twice meets its own first entry and never makes a second
  // row.
  const merged = new Map(rows.map((row) => [row.model.id, row]))
  for (const found of discovered) {
    const known = merged.get(found.id)
    if (!known) merged.set(found.id, { model: discoveredModel(found), enabled: false })
    else if (isFromConnection(known.model, found, baseUrl)) {
      merged.set(found.id, { ...known, model: refreshedModel(known.model, found) })
    }
  }
  // Sorts the whole list by name, so a typed model that stood first moves to its alphabetical
  // place after a new listing.
  return [...merged.values()].toSorted((one, other) => one.model.name.localeCompare(other.model.name))
}

function discoveredModel(found: DiscoveredModel): CustomProviderModel {
  // `reportedFields` only steers a merge and isn't kept on the model. All discoverable fields
  // start as automatic, so later listings may update them.
  const { reportedFields: _, ...model } = found
  // Empty uses are kept only where the name rules out chat; otherwise language is assumed.
  // `text-embedding-3` therefore stays without a use and can't be ticked.
  const hasUses = Object.keys(model.usages).length > 0 || namedNotForChat(model.id)
  return {
    ...model,
    automaticFields: [...DISCOVERED_LANGUAGE_FIELDS],
    usages: hasUses ? model.usages : { language: true },
  }
}

function isFromConnection(known: CustomProviderModel, found: DiscoveredModel, baseUrl: string) {
  // A model without an address of its own belongs to the connection. One with a different address
  // is left alone even when its id is listed.
  const isElsewhere = known.baseUrl !== undefined && known.baseUrl !== baseUrl
  return !isElsewhere && compatibleReasoningProtocols(known.api, found.api)
}

function refreshedModel(known: CustomProviderModel, found: DiscoveredModel): CustomProviderModel {
  // Limits are taken over only on the identical protocol, while a compatible one still updates the
  // reasoning data. These two fields follow the spread so that they win. Capabilities are replaced
  // even by `undefined`, but a known adaptive thinking flag survives when the listing has none.
  return {
    ...(known.api === found.api ? applyReportedFields(withLargerLimits(known, found), found) : known),
    reasoningCapabilities: found.reasoningCapabilities,
    reportedAdaptiveThinking: found.reportedAdaptiveThinking ?? known.reportedAdaptiveThinking,
  }
}

/** A model that was unknown got the usual limits. Its vendor's may be known by now. */
function withLargerLimits(model: CustomProviderModel, found: DiscoveredModel): CustomProviderModel {
  const fields = ['contextWindow', 'maxTokens', 'supportsImages'] as const
  // Raises a field only if it is automatic, still holds the usual value and the found one is
  // larger. An output limit of 16384 becomes 64000, but a found 4000 changes nothing. For image
  // support, `true > false` compares as 1 > 0.
  const larger = fields.filter((field) => {
    const usual = USUAL_LANGUAGE_LIMITS[field]
    return model.automaticFields?.includes(field) && model[field] === usual && found[field] > usual
  })
  return { ...model, ...Object.fromEntries(larger.map((field) => [field, found[field]])) }
}

/** Applies the values that the provider reports, except those that the person overrode. */
export function applyReportedFields(model: CustomProviderModel, found: DiscoveredModel): CustomProviderModel {
  const automatic = model.automaticFields ?? []
  const reported = (found.reportedFields ?? []).filter((field) => automatic.includes(field))
  const next = { ...model, ...Object.fromEntries(reported.map((field) => [field, found[field]])) }
  // A limit that the person set isn't capped, even above the window; `validateCustomModel` reports
  // that instead. An automatic 16384 with a reported window of 8000 becomes 8000.
  if (!automatic.includes('maxTokens')) return next
  return { ...next, maxTokens: Math.min(next.contextWindow, next.maxTokens) }
}

/** Resets a model's detected reasoning settings, which hold only for the connection that they were detected on. */
export function resetModelReasoning(model: CustomProviderModel, api = model.api): CustomProviderModel {
  const { reasoningCapabilities, reportedAdaptiveThinking: _, ...rest } = model
  // The catalog's map is either the active one or was stored beside the provider's. Only this map
  // can outlast a change of connection, and only between compatible protocols. Levels that the
  // person set are in `rest` and stay.
  const fromCatalog =
    reasoningCapabilities?.source === 'catalog'
      ? reasoningCapabilities.thinkingLevelMap
      : reasoningCapabilities?.catalogThinkingLevelMap
  const isKept = fromCatalog !== undefined && compatibleReasoningProtocols(model.api, api)
  return {
    ...rest,
    api,
    ...(isKept && { reasoningCapabilities: { source: 'catalog', thinkingLevelMap: fromCatalog } }),
  }
}

/** A model that the person names by its id. */
export function typedModelDraft(
  { api, baseUrl, preset }: Pick<ProviderConnection, 'api' | 'baseUrl' | 'preset'>,
  id: string,
): CustomProviderModel {
  // Matters only when the connection uses the 3D presets; any preset other than these two falls
  // back to `meshy`.
  const protocol = preset === 'tripo' || preset === 'hyper3d' ? preset : 'meshy'
  const usages: ModelUsages = usesModel3DPresets(baseUrl, preset)
    ? { '3d': defaultModel3DSettings('standard', protocol) }
    : { language: true }
  // Leaves out `automaticFields`, so a later listing doesn't replace these limits.
  return { id, name: id, api, ...USUAL_LANGUAGE_LIMITS, usages }
}

/** Puts a model first, or turns on the one with its id. */
export function addModelRow(
  rows: readonly ModelRow[],
  model: CustomProviderModel,
): { rows: ModelRow[] } | { error: string } {
  // Checked as enabled, because the row is switched on in both outcomes below.
  const error = validateCustomModel(model, true)
  if (error) return { error }
  if (!rows.some((row) => row.model.id === model.id)) return { rows: [{ model, enabled: true }, ...rows] }
  const turnOn = (row: ModelRow) => {
    // A known row keeps its own name and limits. It borrows only the new model's uses, and only
    // when it has none itself.
    const usages = modelUsageList(row.model).length > 0 ? row.model.usages : model.usages
    return { model: { ...row.model, usages }, enabled: true }
  }
  return { rows: rows.map((row) => (row.model.id === model.id ? turnOn(row) : row)) }
}

/**
 * The id field's `maxLength` and the wording of the `modelId` error repeat this number, so they
 * must change together.
 */
const MAX_MODEL_ID = 200
export const MAX_CONTEXT_WINDOW = 100_000_000
export const MAX_LEVEL_PARAMETER = 100
// oxlint-disable-next-line no-control-regex -- that is what it looks for
const CONTROL_CHARACTER = /[\0-\x1F]/

/** What the person must mend before the model can be saved, in a sentence. */
export function validateCustomModel(model: CustomProviderModel, enabled = false): string | undefined {
  const name = model.name || model.id
  if (
    !model.id.trim() ||
    /\s/.test(model.id) ||
    CONTROL_CHARACTER.test(model.id) ||
    model.id.length > MAX_MODEL_ID
  )
    return t('customProvider.errors.modelId')
  try {
    // Called only for the error that it throws on uses it can't accept; the result is dropped.
    normalizeModelUsages(model.usages)
  } catch (error) {
    return errorText(error)
  }
  // A switched-off model may lack a use, so listed embedding models don't block saving.
  if (enabled && modelUsageList(model).length === 0) return t('customProvider.errors.chooseUse', { name })
  if (modelUsages(model).language && !hasValidLimits(model))
    return t('customProvider.errors.tokenLimits', { name })

  const levels = model.thinkingLevelMap
  if (!levels) return undefined
  // The person's levels override the detected ones. The check for at least one level runs on the
  // combined map, the parameter check below only on what the person set.
  const thinkingLevelMap = { ...automaticThinkingLevelMap(model.reasoningCapabilities), ...levels }
  if (supportedReasoningLevels({ reasoning: model.reasoning, thinkingLevelMap }).length === 0)
    return t('customProvider.errors.enableLevel', { name })
  // `null` is accepted as it is, but a string must hold a visible character: ' ' is refused.
  const isInvalid = (parameter: string | null) =>
    parameter !== null &&
    (!parameter.trim() || parameter.length > MAX_LEVEL_PARAMETER || CONTROL_CHARACTER.test(parameter))
  return Object.values(levels).some(isInvalid)
    ? t('customProvider.errors.levelParameter', { name })
    : undefined
}

function hasValidLimits({ contextWindow, maxTokens }: CustomProviderModel) {
  const isWithin = (value: number, most: number) => Number.isInteger(value) && value >= 1 && value <= most
  // The output limit may equal the window but not exceed it: 128000 and 128000 pass, 128000 and
  // 200000 don't. Fractions, zero and `NaN` fail as well.
  return isWithin(contextWindow, MAX_CONTEXT_WINDOW) && isWithin(maxTokens, contextWindow)
}

/** What a model is for besides language. */
export function usageLabels(model: CustomProviderModel): string[] {
  return modelUsageList(model)
    .filter((usage) => usage !== 'language')
    .map((usage) => t(`capability.${usage}`))
}
