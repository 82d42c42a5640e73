import type { CommunityGame } from '#shared/publish/community.ts'

export interface CommunityFilters {
  search: string
  sort: 'latest' | 'views' | 'likes'
  period: 'all' | 'week' | 'month'
}

export const DEFAULT_COMMUNITY_FILTERS: CommunityFilters = { search: '', sort: 'latest', period: 'all' }

const DAY = 86_400_000
const PERIOD_LENGTHS = { all: Infinity, week: 7 * DAY, month: 30 * DAY }

/** The games that pass the filters, in their order. A game whose listing time doesn't parse never passes. */
export function filterCommunityGames(
  games: readonly CommunityGame[],
  { search, sort, period }: CommunityFilters,
  now = Date.now(),
): CommunityGame[] {
  const wanted = search.trim().toLocaleLowerCase()
  const earliest = now - PERIOD_LENGTHS[period]
  const score = ({ stats }: CommunityGame) =>
    sort === 'latest' ? 0 : (stats?.[sort === 'views' ? 'viewCount' : 'likeCount'] ?? -1)
  return games
    .filter((game) => searchText(game).includes(wanted) && Date.parse(listedAt(game)) >= earliest)
    .sort((a, b) => score(b) - score(a) || listedAt(b).localeCompare(listedAt(a)) || b.id.localeCompare(a.id))
}

/** The most viewed of this week's games, then the most viewed of all time. */
export function popularCommunityGames(games: readonly CommunityGame[], count: number): CommunityGame[] {
  const mostViewed = (period: CommunityFilters['period']) =>
    filterCommunityGames(games, { search: '', sort: 'views', period })
  return [...new Set([...mostViewed('week'), ...mostViewed('all')])].slice(0, count)
}

function searchText({ title, description, author }: CommunityGame) {
  return `${title} ${description} ${author.displayName}`.toLocaleLowerCase()
}

function listedAt(game: CommunityGame) {
  return game.firstListedAt ?? game.publishedAt
}
