/*
 * Translates a custom provider between the settings a person edits, the text of the model file and
 * the registry's entry. Reading merges the two stored forms into one view; saving splits the
 * settings again, into edited file text and a new entry. The file holds language models only,
 * while the entry can list all models along with what the provider reported about them. The chosen
 * thinking mode is the exception: it survives only as a flag in the file. Nothing is written to
 * disk here, as the functions return text or objects.
 */
import type { CustomModelApi } from '#shared/core/contracts.ts'
import { isRecord, ownEntry } from '#shared/core/record.ts'
import { modelUsages } from '#shared/models/custom-models/index.ts'
import type {
  CustomProviderInput,
  CustomProviderModel,
  CustomProviderSettings,
  ProviderPreset,
} from '#shared/models/custom-provider.ts'
import type { ThinkingLevelMap } from '#shared/models/reasoning.ts'
import { adaptiveThinking, type CustomModelCatalog } from '../custom-providers/custom-model-capabilities.ts'
import { normalizeCustomProviderModel } from '../custom-providers/custom-provider-validation.ts'
import { editJsoncList, modifyFormattedJsonc } from './formatted-jsonc.ts'
import { providerModels, type ModelFile } from './model-file.ts'
import { without, type CustomProviderEntry } from './preferences.ts'

/** A language model as the model runtime's file holds it. */
export function modelDefinition(model: CustomProviderModel, api?: string, baseUrl?: string) {
  const { thinkingMode } = model
  // Only an explicit choice yields a flag: 'adaptive' gives true and 'budget' gives false. With
  // 'automatic', no mode or another api, the compat key is left out altogether.
  const hasMode =
    model.api === 'anthropic-messages' && (thinkingMode === 'adaptive' || thinkingMode === 'budget')
  // An api or base URL equal to the provider's is omitted, so the model keeps following the
  // provider when that changes. The zero cost matters for new models only, since definitionEdits
  // does not compare cost.
  return {
    id: model.id,
    name: model.name,
    ...(model.api !== api && { api: model.api }),
    ...(model.baseUrl && model.baseUrl !== baseUrl && { baseUrl: model.baseUrl }),
    contextWindow: model.contextWindow,
    maxTokens: model.maxTokens,
    reasoning: model.reasoning,
    input: model.supportsImages ? ['text', 'image'] : ['text'],
    ...(model.thinkingLevelMap && { thinkingLevelMap: model.thinkingLevelMap }),
    ...(hasMode && { compat: { forceAdaptiveThinking: thinkingMode === 'adaptive' } }),
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
  }
}

/** Puts a provider together from both files; `undefined` when the model file has none of that id. */
export function customProviderView(
  id: string,
  entry: CustomProviderEntry,
  hidden: readonly string[],
  file: ModelFile,
  catalog: CustomModelCatalog,
): CustomProviderSettings | undefined {
  const stored = ownEntry(file.providers, id)
  if (!isRecord(stored)) return undefined
  const api = String(stored.api) as CustomModelApi
  const baseUrl = String(stored.baseUrl)
  const definitions = providerModels(file, id)
  // Taken from the file even when the registry lists the models, because savedModel drops the
  // thinking mode.
  const adaptive = new Map(definitions.map(({ id: modelId, compat }) => [modelId, adaptiveThinking(compat)]))
  // The registry's list wins because it also holds models without language use, which the file
  // never receives from a save. The file's definitions serve when the entry has no list.
  const models = (entry.models ?? definitions).map((model) => {
    const modelId = String(model.id)
    const flag = adaptive.get(modelId)
    const reported = ownEntry(entry.reasoningCapabilities, modelId)
    // The spread comes first so that the derived fields replace stored ones. Image support is a
    // boolean in the registry but an input list in the file, so ['text', 'image'] reads as true
    // when the boolean is missing.
    const completed = {
      ...model,
      thinkingMode: flag === undefined ? undefined : flag ? 'adaptive' : 'budget',
      reportedAdaptiveThinking: ownEntry(entry.reportedAdaptiveThinking, modelId),
      supportsImages: model.supportsImages ?? (Array.isArray(model.input) && model.input.includes('image')),
      ...(reported !== undefined && {
        reasoningCapabilities: { source: 'provider', thinkingLevelMap: reported },
      }),
    }
    return normalizeCustomProviderModel(completed, api, baseUrl, catalog)
  })
  return {
    id,
    name: String(stored.name),
    api,
    baseUrl,
    authentication: entry.authentication,
    ...(entry.preset && { preset: entry.preset as ProviderPreset }),
    ...(entry.modelConfigurationVersion === 2 && { modelConfigurationVersion: 2 }),
    models,
    hiddenModelIds: models.filter((model) => hidden.includes(model.id)).map((model) => model.id),
  }
}

/** The model file's text with a provider's settings; without models, those that are there stay untouched. */
export function editCustomProvider(
  file: ModelFile,
  id: string,
  settings: CustomProviderInput,
  models: CustomProviderModel[] | undefined,
): string {
  const path = ['providers', id]
  const existing = ownEntry(file.providers, id)
  let { text } = file
  // Fields that already match are skipped, which leaves their formatting alone. For a new provider
  // all three are written.
  for (const field of ['name', 'api', 'baseUrl'] as const) {
    if (!isRecord(existing) || existing[field] !== settings[field])
      text = modifyFormattedJsonc(text, [...path, field], settings[field])
  }
  // Undefined and an empty list differ: undefined keeps the stored models, while an empty list
  // removes them.
  if (!models) return text

  const language = models.filter((model) => modelUsages(model).language)
  const desired = new Map(
    language.map((model) => [model.id, modelDefinition(model, settings.api, settings.baseUrl)]),
  )
  const listed = isRecord(existing) && Array.isArray(existing.models) ? existing.models : []
  if (listed.length === 0) return modifyFormattedJsonc(text, [...path, 'models'], [...desired.values()])

  const automatic = new Set(
    language.filter(({ thinkingMode }) => thinkingMode === 'automatic').map((model) => model.id),
  )
  // Holds the models not yet matched to a stored element; what is left at the end is new. With a,
  // b, b stored and b, c wanted, a is dropped, the first b is edited, the second b finds nothing
  // left and is dropped, and c is appended.
  const remaining = new Map(desired)
  const edits = listed.map((stored: unknown) => {
    const modelId = isRecord(stored) ? String(stored.id) : ''
    const definition = remaining.get(modelId)
    if (!isRecord(stored) || !definition) return undefined
    remaining.delete(modelId)
    // The old api falls back to the provider's value from before this save, the new one to the
    // value being saved, because a model that follows its provider names no api itself.
    return definitionEdits(stored, definition, {
      oldApi: stored.api ?? (existing as Record<string, unknown>).api,
      newApi: definition.api ?? settings.api,
      isAutomatic: automatic.has(modelId),
    })
  })
  // An undefined entry drops the element, whereas an empty array of edits returns its text
  // unchanged. Indexes still fit because only fields outside the list have been edited so far.
  return editJsoncList(
    text,
    [...path, 'models'],
    (element, index) =>
      edits[index]?.reduce((edited, edit) => modifyFormattedJsonc(edited, edit.path, edit.value), element),
    [...remaining.values()],
  )
}

type ModelDefinition = ReturnType<typeof modelDefinition>

/** What must change in a model that stays; its price and other fields are the person's own. */
function definitionEdits(
  stored: Record<string, unknown>,
  definition: ModelDefinition,
  { oldApi, newApi, isAutomatic }: { oldApi: unknown; newApi: string; isAutomatic: boolean },
) {
  const fields = [
    'name',
    'api',
    'baseUrl',
    'contextWindow',
    'maxTokens',
    'reasoning',
    'thinkingLevelMap',
    'input',
  ] as const
  // Compared as JSON text, so lists and maps count by content, and a different key order counts as
  // a change. A field missing from the definition gets the value undefined, which removes it from
  // the file: a stored api goes away once it equals the provider's.
  const edits: { path: string[]; value: unknown }[] = fields
    .filter((field) => JSON.stringify(stored[field]) !== JSON.stringify(definition[field]))
    .map((field) => ({ path: [field], value: definition[field] }))

  const oldFlag = isRecord(stored.compat) ? stored.compat.forceAdaptiveThinking : undefined
  const newFlag = definition.compat?.forceAdaptiveThinking
  // On leaving this api the new flag is undefined, so the edit below removes the old one. Only the
  // flag's own path is edited, and other compat settings stay.
  const leavesAnthropic = oldApi === 'anthropic-messages' && newApi !== 'anthropic-messages'
  // Without a chosen mode, a flag that the person wrote by hand is left alone.
  if ((newFlag !== undefined || isAutomatic || leavesAnthropic) && oldFlag !== newFlag)
    edits.push({ path: ['compat', 'forceAdaptiveThinking'], value: newFlag })
  return edits
}

/** The registry's part of a provider, after a save. */
export function customProviderEntry(
  settings: CustomProviderInput,
  models: CustomProviderModel[] | undefined,
  old: CustomProviderEntry | undefined,
  stored: unknown,
): CustomProviderEntry {
  const version = settings.modelConfigurationVersion ?? old?.modelConfigurationVersion
  const shared = {
    authentication: settings.authentication,
    ...(settings.preset && { preset: settings.preset }),
    ...(version && { modelConfigurationVersion: version }),
  }
  if (models) {
    return {
      ...shared,
      ...filled('reportedAdaptiveThinking', models, (model) => model.reportedAdaptiveThinking),
      models: models.map((model) => savedModel(model, settings.baseUrl)),
      ...filled('reasoningCapabilities', models, reportedLevels),
    }
  }
  // What a provider reported holds only for the endpoint that reported it, so any new api,
  // address, authentication or key discards it. This needs the stored provider as it was before
  // the save; the edited one would match the new api and address every time.
  const isSameEndpoint =
    isRecord(stored) &&
    stored.api === settings.api &&
    stored.baseUrl === settings.baseUrl &&
    old?.authentication === settings.authentication &&
    !settings.apiKey
  // Saved models name their api even when it is the provider's. If the provider moves from A to B,
  // a model saved with A becomes B, and one saved with C keeps C.
  const follows = (model: Record<string, unknown>) => isRecord(stored) && model.api === stored.api
  return {
    ...shared,
    ...(isSameEndpoint &&
      old?.reportedAdaptiveThinking && { reportedAdaptiveThinking: old.reportedAdaptiveThinking }),
    ...(old?.models && {
      models: old.models.map((model) => (follows(model) ? { ...model, api: settings.api } : model)),
    }),
    ...(isSameEndpoint && old?.reasoningCapabilities && { reasoningCapabilities: old.reasoningCapabilities }),
  }
}

/**
 * Levels from any other source are not saved; customProviderView marks those it reads back as
 * coming from the provider.
 */
function reportedLevels({ reasoningCapabilities }: CustomProviderModel): ThinkingLevelMap | undefined {
  return reasoningCapabilities?.source === 'provider' ? reasoningCapabilities.thinkingLevelMap : undefined
}

/** A field of values by model id, left out when no model has one. */
function filled<Name extends string, T>(
  name: Name,
  models: CustomProviderModel[],
  value: (model: CustomProviderModel) => T | undefined,
): { [Key in Name]?: Record<string, T> } {
  // Only undefined counts as missing, so a reported false is kept.
  const entries = models.flatMap((model) => {
    const found = value(model)
    return found === undefined ? [] : [[model.id, found] as const]
  })
  if (entries.length === 0) return {}
  return { [name]: Object.fromEntries(entries) } as { [Key in Name]?: Record<string, T> }
}

function savedModel(model: CustomProviderModel, providerBaseUrl: string): Record<string, unknown> {
  // Reported values are stored in maps of their own by model id, and the mode lives in the file's
  // flag, so none of them is repeated in the model.
  const { reasoningCapabilities: _, reportedAdaptiveThinking: __, thinkingMode: ___, ...saved } = model
  return saved.baseUrl === providerBaseUrl ? without({ ...saved }, 'baseUrl') : saved
}
