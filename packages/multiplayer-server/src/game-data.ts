/*
 * Keeps saves and scores in nested maps, by game id and then by player or board name. Reads such
 * as `top` and `entry` look a game up without creating it. `putSave` and `submit` check their
 * limits first, charge the shared total through `#spend` and write last, so a refused call changes
 * nothing. Guests may hold saves and scores, but they are left out of `top` and don't push others
 * down in rank.
 */
import { BrivaltoError } from '../../game-sdk/src/errors.ts'
import { LIMITS, WINS_BOARD, type LeaderboardEntry, type SaveRecord } from '../../game-sdk/src/protocol.ts'
import type { Visitor } from './identities.ts'

type Order = 'desc' | 'asc'

/** Kept as JSON text, so that its length is what it costs. */
interface StoredSave {
  text: string | undefined
  updatedAt: number
}

interface Board {
  order: Order
  /** In the order in which the scores were reached, which breaks ties in a list. */
  scores: Map<string, { player: Visitor; score: number }>
}

interface GameData {
  saves: Map<string, { player: Visitor; records: Map<string, StoredSave> }>
  boards: Map<string, Board>
}

const MAX_BOARDS = 64
/** Removals are remembered, so that another browser doesn't bring the save back. */
const MAX_RECORDS = 4 * LIMITS.saveKeys
/** Guests cost nothing to make, so the store as a whole is bounded too. */
const CAPACITY = 64 * 1024 * 1024
/**
 * Charged for each kept record or score on top of any text, so that many tiny entries count as
 * well.
 */
const ENTRY_COST = 512

/** Saves and leaderboards, for as long as the process lives. */
export class MemoryGameDataStore {
  #games = new Map<string, GameData>()
  #used = 0

  saves(player: Visitor): Record<string, SaveRecord> {
    const records = this.#games.get(player.gameId)?.saves.get(player.id)?.records ?? []
    return Object.fromEntries(Array.from(records, ([key, save]) => [key, toRecord(save)]))
  }

  /** Keeps the later of this record and the stored one, and returns it. */
  putSave(player: Visitor, key: string, { value, updatedAt }: SaveRecord): SaveRecord {
    // A copy, so that the stored map stays as it was if a limit throws below.
    const records = new Map(this.#games.get(player.gameId)?.saves.get(player.id)?.records)
    const old = records.get(key)
    // A tie goes to the stored record, so sending the same one twice changes nothing.
    if (old && old.updatedAt >= updatedAt) return toRecord(old)

    const save = { text: JSON.stringify(value) as string | undefined, updatedAt }
    if (sizeOf(save) > LIMITS.save)
      throw new BrivaltoError('too_large', `A save holds at most ${LIMITS.save} characters of JSON.`)
    const countBefore = records.size
    records.set(key, save)
    // Removals have size 0 and don't count as saves.
    const sizes = [...records.values()].map(sizeOf).filter((size) => size > 0)
    if (sizes.length > LIMITS.saveKeys || sizes.reduce((sum, size) => sum + size, 0) > LIMITS.saves)
      throw new BrivaltoError('storage_full', "This player's saves are full.")
    // At most `LIMITS.saveKeys` records have text here, and `MAX_RECORDS` is four times that, so
    // there is a removal to find. The one whose key came first into the map goes.
    if (records.size > MAX_RECORDS) records.delete([...records].find(([, kept]) => sizeOf(kept) === 0)![0])

    // A new save of 100 characters costs 100 - 0 + 512 = 612. Removing it later gives 0 - 100 + 0
    // = -100: the text is paid back, while the 512 stays for the remembered removal.
    this.#spend(sizeOf(save) - sizeOf(old) + (records.size - countBefore) * ENTRY_COST)
    this.#game(player.gameId).saves.set(player.id, { player, records })
    return toRecord(save)
  }

  submit(player: Visitor, name: string, { score, order }: { score: number; order: Order }) {
    const boards = this.#games.get(player.gameId)?.boards
    const board: Board = boards?.get(name) ?? { order, scores: new Map() }
    if (board.order !== order)
      throw new BrivaltoError('invalid_request', `The leaderboard "${name}" has the order "${board.order}".`)
    if (boards && !boards.has(name) && boards.size >= MAX_BOARDS)
      throw new BrivaltoError('storage_full', `A game has at most ${MAX_BOARDS} leaderboards.`)

    const best = board.scores.get(player.id)
    const improved = !best || compare(order, score, best.score) < 0
    if (!best) this.#spend(ENTRY_COST)
    if (improved) {
      // Setting a key that a map already has keeps its old place. Deleting it first moves the
      // player to the end, behind those who reached the same score earlier.
      board.scores.delete(player.id)
      board.scores.set(player.id, { player, score })
    }
    this.#game(player.gameId).boards.set(name, board)
    // The entry shows the best score, not the one just sent: with "desc", 40 after a best of 50
    // returns 50 and `improved` false.
    return { ...this.entry(player, name)!, improved }
  }

  addWin(player: Visitor) {
    this.submit(player, WINS_BOARD, {
      score: (this.entry(player, WINS_BOARD)?.score ?? 0) + 1,
      order: 'desc',
    })
  }

  /** Signed-in players only. */
  top(gameId: string, name: string, limit: number): LeaderboardEntry[] {
    const board = this.#games.get(gameId)?.boards.get(name)
    const listed = board ? sorted(board).filter(({ player }) => !player.isGuest) : []
    // Ties share a rank: scores of 90, 90 and 70 give ranks 1, 1 and 3.
    return listed.slice(0, limit).map(({ player, score }) => ({
      rank: listed.findIndex((other) => other.score === score) + 1,
      playerId: player.id,
      name: player.name,
      score,
    }))
  }

  /** A player's rank among the signed-in players, also for a guest. */
  entry({ gameId, id }: Visitor, name: string): LeaderboardEntry | null {
    const board = this.#games.get(gameId)?.boards.get(name)
    const own = board?.scores.get(id)
    if (!board || !own) return null
    const better = [...board.scores.values()].filter(
      ({ player, score }) => !player.isGuest && compare(board.order, score, own.score) < 0,
    )
    return { rank: better.length + 1, playerId: id, name: own.player.name, score: own.score }
  }

  /** Everything of one game, guests included, for its developer. */
  overview(gameId: string) {
    const { saves = [], boards = [] } = this.#games.get(gameId) ?? {}
    return {
      boards: Array.from(boards, ([name, board]) => ({ name, order: board.order, scores: sorted(board) })),
      saves: [...saves].flatMap(([, { player, records }]) =>
        [...records].flatMap(([key, { text, updatedAt }]) =>
          text ? [{ player, key, text, updatedAt }] : [],
        ),
      ),
    }
  }

  #game(gameId: string) {
    const game = this.#games.get(gameId) ?? { saves: new Map(), boards: new Map() }
    this.#games.set(gameId, game)
    return game
  }

  #spend(size: number) {
    if (this.#used + size > CAPACITY) throw new BrivaltoError('storage_full', 'The game service is full.')
    this.#used += size
  }
}

function toRecord({ text, updatedAt }: StoredSave): SaveRecord {
  // A removal comes back without a `value` key, rather than with an undefined one.
  return { ...(text !== undefined && { value: JSON.parse(text) }), updatedAt }
}

function sizeOf(save: StoredSave | undefined) {
  return save?.text?.length ?? 0
}

/** Negative when `a` is the better score. */
function compare(order: Order, a: number, b: number) {
  return order === 'asc' ? a - b : b - a
}

function sorted({ order, scores }: Board) {
  return [...scores.values()].sort((a, b) => compare(order, a.score, b.score))
}
