import type {
  CommunityAuthor,
  CommunityGame,
  CommunityGameStats,
  CreatorProfile,
} from '#shared/publish/community.ts'

export const COMMUNITY_LIST_FRESH_MS = 60_000

/** What the viewer changed of a game: a like, a comment count, an owner's edit. */
export type GameChange = Partial<Omit<CommunityGame, 'id' | 'stats'>> & {
  stats?: Partial<CommunityGameStats>
}

interface CreatorEntry {
  author: CommunityAuthor
  /** The likes of games that the profile's list leaves out. */
  otherLikes: number
  gameIds: string[]
}

/** What one viewer has seen of the community. Each game is held once; lists and profiles refer to it by id. */
export class CommunityCache {
  readonly viewer: string
  #games = new Map<string, CommunityGame>()
  #list: { gameIds: string[]; storedAt: number } | undefined
  #creators = new Map<string, CreatorEntry>()
  #changes: { gameId: string; change: GameChange }[] = []
  #listeners = new Set<() => void>()
  #version = 0

  constructor(viewer: string) {
    this.viewer = viewer
  }

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  getVersion = (): number => this.#version

  cachedCommunityList(): CommunityGame[] | undefined {
    return this.#list && this.cachedGames(this.#list.gameIds)
  }

  isCommunityListFresh(now = Date.now()): boolean {
    return this.#list !== undefined && now - this.#list.storedAt < COMMUNITY_LIST_FRESH_MS
  }

  cachedCommunityGame(id: string): CommunityGame | undefined {
    return this.#games.get(id)
  }

  /** Skips the ids that aren't cached. */
  cachedGames(ids: readonly string[]): CommunityGame[] {
    return ids.flatMap((id) => this.#games.get(id) ?? [])
  }

  cachedRelatedGames(gameId: string, count: number): CommunityGame[] {
    return this.cachedGames(this.#list?.gameIds.filter((id) => id !== gameId).slice(0, count) ?? [])
  }

  /** Its total follows the likes of the cached games. */
  cachedCreatorProfile(authorId: string): CreatorProfile | undefined {
    const entry = this.#creators.get(authorId)
    if (!entry) return undefined
    const games = this.cachedGames(entry.gameIds)
    return { author: entry.author, games, totalLikes: entry.otherLikes + likesOf(games) }
  }

  /** Call it before a request, and pass the mark on with the answer: changes made in between then survive. */
  mark(): number {
    return this.#changes.length
  }

  /** The game with the viewer's changes since `mark`. */
  replay(game: CommunityGame, mark: number): CommunityGame {
    return this.#changes
      .slice(mark)
      .filter(({ gameId }) => gameId === game.id)
      .reduce((changed, { change }) => applyChange(changed, change), game)
  }

  /** Returns their ids without repeats. */
  cacheCommunityGames(games: readonly CommunityGame[], mark: number): string[] {
    const gameIds = this.#store(games, mark)
    this.#notify()
    return gameIds
  }

  storeCommunityList(games: readonly CommunityGame[], mark: number) {
    this.#list = { gameIds: this.#store(games, mark), storedAt: Date.now() }
    this.#notify()
  }

  storeCreatorProfile(authorId: string, { author, games, totalLikes }: CreatorProfile, mark: number) {
    const gameIds = this.#store(games, mark)
    this.#creators.set(authorId, { author, otherLikes: totalLikes - likesOf(games), gameIds })
    this.#notify()
  }

  updateCachedCommunityGame = (gameId: string, change: GameChange) => {
    this.#changes.push({ gameId, change })
    const game = this.#games.get(gameId)
    if (game) this.#games.set(gameId, applyChange(game, change))
    this.#notify()
  }

  forgetCommunityGame(gameId: string) {
    this.#games.delete(gameId)
    for (const entry of [this.#list, ...this.#creators.values()]) {
      if (entry) entry.gameIds = entry.gameIds.filter((id) => id !== gameId)
    }
    this.#notify()
  }

  #store(games: readonly CommunityGame[], mark: number) {
    for (const game of games) this.#games.set(game.id, this.replay(game, mark))
    return [...new Set(games.map(({ id }) => id))]
  }

  #notify() {
    this.#version++
    for (const listener of this.#listeners) listener()
  }
}

let current: CommunityCache | undefined

/** The window's cache. Another viewer gets an empty one, so one account's likes and unlisted games never reach another. */
export function communityCacheFor(viewer: string): CommunityCache {
  if (current?.viewer !== viewer) current = new CommunityCache(viewer)
  return current
}

/** The cloud may answer from a copy that lags behind, but a view count on the screen never goes down. */
export function keepHigherViewCount(game: CommunityGame, earlier: CommunityGame | undefined): CommunityGame {
  if (!game.stats || !earlier?.stats || earlier.stats.viewCount <= game.stats.viewCount) return game
  return { ...game, stats: { ...game.stats, viewCount: earlier.stats.viewCount } }
}

export function withoutLikedFlag(game: CommunityGame): CommunityGame {
  return applyChange(game, { stats: { liked: undefined } })
}

function applyChange(game: CommunityGame, { stats, ...fields }: GameChange) {
  return keepHigherViewCount({ ...game, ...fields, stats: game.stats && { ...game.stats, ...stats } }, game)
}

function likesOf(games: readonly CommunityGame[]) {
  return games.reduce((sum, { stats }) => sum + (stats?.likeCount ?? 0), 0)
}
