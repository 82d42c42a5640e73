import { ownEntry } from '#shared/core/record.ts'

/** Where a project may keep its tuning values, from its workspace; the first that exists counts. */
export const GAME_TUNING_FILES = ['public/tuning.json', 'tuning.json'] as const
export type GameTuningFile = (typeof GAME_TUNING_FILES)[number]

export type GameTuningItem =
  | { id: string; label: string; value: boolean }
  | { id: string; label: string; value: number; min: number; max: number; step?: number }
export type GameTuningValue = GameTuningItem['value']

/** A project's live tuning: the saved values, and those that the person tries out. */
export interface GameTuningState {
  /** Rises with every change, also over a restart of the service. */
  sequence: number
  file?: GameTuningFile
  values: GameTuningItem[]
  /** Unsaved values by id. */
  draft: Record<string, GameTuningValue>
  /** Why the file can't be used. */
  error?: string
  /** Whether a page of the game takes values now. */
  connected: boolean
}

/** The value that the game should use. */
export function gameTuningValue(
  { draft }: Pick<GameTuningState, 'draft'>,
  { id, value }: GameTuningItem,
): GameTuningValue {
  return ownEntry(draft, id) ?? value
}
