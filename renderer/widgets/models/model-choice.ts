import { findAgentModel } from '#shared/agent/agent-models.ts'
import { isAgentRuntimeId, nativeEffort } from '#shared/agent/agent-runtimes.ts'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'
import { clampReasoningLevel } from '#shared/models/reasoning.ts'
import type { CatalogModel } from './catalog-model.ts'
import type { RecentModel } from './recent-models.ts'

const RECENT_MODEL_ROWS = 3

/** What is chosen, as the caller keeps it. */
export interface ModelSettings {
  value?: ModelRef | CatalogModel
  /** The level that the built-in agent gets. */
  reasoningLevel?: AgentReasoningLevel
  /** The level that an outside coding agent gets. */
  nativeReasoningLevel?: string
  fastMode?: boolean
}

export interface CurrentModel {
  value?: ModelRef
  /** Absent for a model that is neither offered nor known by name. */
  record?: CatalogModel
  name?: string
  levels: readonly string[]
  level: string
  /** There is a level to choose. */
  hasLevels: boolean
  offersFast: boolean
  isFast: boolean
}

export function currentModel(
  models: readonly CatalogModel[],
  { value, reasoningLevel = 'medium', nativeReasoningLevel, fastMode = false }: ModelSettings,
  allowFast: boolean,
): CurrentModel {
  const record = findAgentModel(models, value) ?? (value && 'name' in value ? value : undefined)
  const levels = record ? offeredLevels(record) : []
  const offersFast = record !== undefined && offersFastMode(record, allowFast)
  return {
    value,
    record,
    name: record?.name ?? value?.id,
    levels,
    level: isAgentRuntimeId(value?.provider)
      ? (nativeEffort(record, nativeReasoningLevel) ?? 'off')
      : clampReasoningLevel(reasoningLevel, record?.reasoningLevels ?? []),
    hasLevels: levels.length > 1,
    offersFast,
    isFast: offersFast && fastMode,
  }
}

/** The current model as an entry of the recent list. */
export function currentAsRecent({ value, level, hasLevels, isFast }: CurrentModel): RecentModel[] {
  if (!value) return []
  const { provider, id } = value
  return [{ provider, id, ...(hasLevels && { level }), ...(isFast && { fastMode: true }) }]
}

export interface RecentRow {
  model: CatalogModel
  level?: string
  fast: boolean
}

/** The models used last, without the one in force and those that are no longer offered. */
export function recentRows(
  models: readonly CatalogModel[],
  recent: readonly RecentModel[],
  value: ModelRef | undefined,
  allowFast: boolean,
): RecentRow[] {
  const rows = recent
    .filter((entry) => !isSameModel(entry, value))
    .flatMap((entry) => {
      const model = findAgentModel(models, entry)
      if (!model) return []
      const fast = offersFastMode(model, allowFast) && entry.fastMode === true
      return [{ model, level: rememberedLevel(model, entry), fast }]
    })
  return rows.slice(0, RECENT_MODEL_ROWS)
}

export interface ModelChoice {
  reasoningLevel: AgentReasoningLevel
  /** The level that was last used with the model. */
  rememberedLevel?: string
  /** Unset where the model wasn't used before, or has no fast mode. */
  fastMode?: boolean
}

/** The settings with which a newly chosen model starts. */
export function chooseModel(
  model: CatalogModel,
  entry: RecentModel | undefined,
  reasoningLevel: AgentReasoningLevel = 'medium',
  allowFast: boolean,
): ModelChoice {
  const remembered = rememberedLevel(model, entry)
  return {
    reasoningLevel:
      model.reasoningLevels.find((level) => level === remembered) ??
      clampReasoningLevel(reasoningLevel, model.reasoningLevels),
    rememberedLevel: remembered,
    fastMode: entry && offersFastMode(model, allowFast) ? entry.fastMode === true : undefined,
  }
}

function rememberedLevel(model: CatalogModel, entry: RecentModel | undefined) {
  const levels = offeredLevels(model)
  return levels.length > 1 ? levels.find((level) => level === entry?.level) : undefined
}

function offeredLevels({ provider, reasoningLevels, nativeReasoningLevels = [] }: CatalogModel) {
  return isAgentRuntimeId(provider) ? nativeReasoningLevels : reasoningLevels
}

function offersFastMode({ provider, fastMode }: CatalogModel, allowFast: boolean) {
  return allowFast && fastMode === true && isAgentRuntimeId(provider)
}
