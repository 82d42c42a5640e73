import { isRecord } from '#shared/core/record.ts'
import { isSameModel, type ModelRef } from '#shared/models/model-ref.ts'
import { readStored, writeStored } from '../../local-storage.ts'

/** A model with how it was last used. */
export interface RecentModel extends ModelRef {
  level?: string
  fastMode?: true
}

const RECENT_MODELS_KEY = 'brivalto:recent-models'
const RECENT_MODELS_MAX = 8

/** The newest first. */
export function readRecentModels(): RecentModel[] {
  try {
    const stored: unknown = JSON.parse(readStored(RECENT_MODELS_KEY) ?? '[]')
    return Array.isArray(stored) ? stored.flatMap(recentModel).slice(0, RECENT_MODELS_MAX) : []
  } catch {
    return [] // not JSON: as if nothing had been used
  }
}

/** The last entry ends up first. */
export function rememberRecentModels(entries: readonly RecentModel[]) {
  const recent = entries.reduce((list, entry) => [entry, ...list.filter(isOther(entry))], readRecentModels())
  writeStored(RECENT_MODELS_KEY, JSON.stringify(recent.slice(0, RECENT_MODELS_MAX)))
}

function isOther(entry: RecentModel) {
  return (other: RecentModel) => !isSameModel(entry, other)
}

function recentModel(entry: unknown): RecentModel[] {
  if (!isRecord(entry)) return []
  const { provider, id, level, fastMode } = entry
  if (typeof provider !== 'string' || typeof id !== 'string') return []
  return [
    { provider, id, ...(typeof level === 'string' && { level }), ...(fastMode === true && { fastMode }) },
  ]
}
