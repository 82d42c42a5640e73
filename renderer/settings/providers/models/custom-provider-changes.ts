import { modelUsageList } from '#shared/models/custom-models/index.ts'
import type { CustomProviderModel, CustomProviderSettings } from '#shared/models/custom-provider.ts'
import {
  discoverCustomProviderModels,
  getCustomProvider,
  saveCustomProvider,
} from '../../../client/requests/providers.ts'
import { t } from '../../../i18n/translate.ts'
import {
  addModelRow,
  mergeDiscoveredModels,
  rowsOf,
  savedRows,
  typedModelDraft,
  validateCustomModel,
  type ModelRow,
} from '../custom-provider/model-rows.ts'
import '../custom-provider/texts.ts'
import './texts.ts'

// Each function saves one change to a custom provider's models, and rejects with a sentence for the person.

export function setModelEnabled(providerId: string, modelId: string, enabled: boolean) {
  return changeRows(providerId, (rows) =>
    rows.map((row) => (row.model.id === modelId ? { ...row, enabled } : row)),
  )
}

export function addModel(providerId: string, modelId: string) {
  return changeRows(providerId, (rows, settings) => {
    const added = addModelRow(rows, typedModelDraft(settings, modelId))
    if ('error' in added) throw new Error(added.error)
    return added.rows
  })
}

export function deleteModel(providerId: string, modelId: string) {
  return changeRows(providerId, (rows) => rows.filter(({ model }) => model.id !== modelId))
}

/** A model that waited for a use is switched on once it has one. One that was deleted meanwhile comes back. */
export function saveModel(providerId: string, draft: CustomProviderModel) {
  const model = { ...draft, name: draft.name.trim() || draft.id }
  return changeRows(providerId, (rows) => {
    const before = rows.find((row) => row.model.id === model.id)
    const hadUse = before !== undefined && modelUsageList(before.model).length > 0
    const edited = { model, enabled: before?.enabled || (!hadUse && modelUsageList(model).length > 0) }
    const problem = validateCustomModel(model, edited.enabled)
    if (problem) throw new Error(problem)
    return before ? rows.map((row) => (row === before ? edited : row)) : [edited, ...rows]
  })
}

/** Asks the endpoint for its models again. New ones are saved switched off. */
export async function refreshModels(providerId: string) {
  const { baseUrl, api, authentication, preset } = await getCustomProvider(providerId)
  const listing = await discoverCustomProviderModels({ providerId, baseUrl, api, authentication, preset })
  let count = 0
  const merge = (rows: ModelRow[]) => {
    const merged = mergeDiscoveredModels(rows, listing.models, baseUrl)
    count = merged.length - rows.length
    return merged
  }
  const correct = (saved: string) => (saved === baseUrl && listing.baseUrl) || saved
  const saved = await changeRows(providerId, merge, correct)
  const notices = [
    ...(listing.warnings ?? []),
    ...(listing.truncated ? [t('customProvider.fetchedFirst', { count: listing.models.length })] : []),
    count > 0 ? t('models.newModels', { count }) : t('models.noNewModels'),
  ]
  return { saved, listing, notices, foundNew: count > 0 }
}

/**
 * The route saves the whole provider, so it is read again first. Saving the page's copy would undo another window's
 * changes, and pair a key saved there with the old address.
 */
async function changeRows(
  providerId: string,
  change: (rows: ModelRow[], settings: CustomProviderSettings) => ModelRow[],
  correctAddress = (baseUrl: string) => baseUrl,
) {
  const settings = await getCustomProvider(providerId)
  const { id, ...connection } = settings
  const baseUrl = correctAddress(settings.baseUrl)
  return saveCustomProvider({ ...connection, baseUrl, ...savedRows(change(rowsOf(settings), settings)) }, id)
}
