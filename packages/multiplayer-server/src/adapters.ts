/*
 * Gives the server its built-in rules by id, and puts a player range into words for messages.
 */
import { arena } from '../../game-sdk/games/arena.ts'
import { gomoku } from '../../game-sdk/games/gomoku.ts'
import { roam } from '../../game-sdk/games/roam.ts'
import { stones } from '../../game-sdk/games/stones.ts'
import type { PlayerRange, Rules } from '../../game-sdk/src/define-game.ts'

/**
 * Listed apart from the map below, so a new id has to be added in both places.
 */
export const BUILT_IN_ADAPTER_IDS = ['gomoku', 'stones', 'arena', 'roam'] as const

/** The rules that the game service runs and judges itself. */
export function createBuiltInAdapters(): Map<string, Rules> {
  return new Map(Object.entries<Rules>({ gomoku, stones, arena, roam }))
}

/** "2", or "2 to 8". */
export function describePlayerRange({ min, max }: PlayerRange): string {
  return min === max ? `${min}` : `${min} to ${max}`
}
