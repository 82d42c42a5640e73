/*
 * Tests the community's filters, its relative times and the viewer's cache. Filters and times are
 * measured against the fixed `NOW`, while the cache's freshness uses the real clock.
 */
import { describe, expect, test } from 'vitest'
import type { CommunityGame } from '#shared/publish/community.ts'
import { CommunityCache, communityCacheFor } from './community-cache.ts'
import { relativeCommentTime } from './formats.ts'
import { DEFAULT_COMMUNITY_FILTERS, filterCommunityGames } from './game-filters.ts'

const NOW = Date.parse('2026-05-31T12:00:00Z')
const author = { id: 'ada', displayName: 'Ada Lovelace' }
const stats = (viewCount: number, likeCount = 0) => ({ viewCount, likeCount, commentCount: 0 })

/**
 * Unless a test says otherwise, a game was published a day before `NOW`, is by Ada Lovelace and
 * has no stats.
 */
function game(id: string, fields: Partial<CommunityGame> = {}): CommunityGame {
  const publishedAt = '2026-05-30T12:00:00Z'
  return { id, title: id, description: '', deploymentId: '1', playUrl: '', publishedAt, author, ...fields }
}

// `updated` drops out of the week because it was first listed ten days before `NOW`, though
// published a day before. The search finds Ada's two games by her surname, ignoring case and outer
// spaces. `undated` appears in no result.
test.for([
  { filters: {}, ids: ['plain', 'fresh', 'updated'] },
  { filters: { period: 'week' }, ids: ['plain', 'fresh'] },
  { filters: { sort: 'views' }, ids: ['updated', 'fresh', 'plain'] },
  { filters: { sort: 'likes' }, ids: ['fresh', 'updated', 'plain'] },
  { filters: { search: ' LOVE ' }, ids: ['plain', 'fresh'] },
] as const)('filters $filters give $ids', ({ filters, ids }) => {
  const games = [
    game('updated', {
      firstListedAt: '2026-05-21T12:00:00Z',
      stats: stats(9),
      author: { id: 'bo', displayName: 'Bo' },
    }),
    game('fresh', { stats: stats(0, 2) }),
    game('plain'),
    game('undated', { publishedAt: 'never' }),
  ]
  const shown = filterCommunityGames(games, { ...DEFAULT_COMMUNITY_FILTERS, ...filters }, NOW)
  expect(shown.map(({ id }) => id)).toEqual(ids)
})

// 11:55:10 is 290 seconds back, and 290 / 60 = 4.8 rounds to 5 minutes. 25 hours pass the limit
// for hours and round to one day, "yesterday". A time that doesn't parse fits no unit and ends as
// an empty date.
test.for([
  ['2026-05-31T12:00:00Z', 'now'],
  ['2026-05-31T11:55:10Z', '5 minutes ago'],
  ['2026-05-30T11:00:00Z', 'yesterday'],
  ['2026-05-01T11:00:00Z', 'May 1, 2026'],
  ['never', ''],
] as const)('a comment of %s was written "%s"', ([time, text]) => {
  expect(relativeCommentTime(time, NOW)).toBe(text)
})

describe('the cache', () => {
  // The title change comes before the mark, so it isn't replayed. The like comes after it and is
  // kept although the game isn't cached yet. Its view count of 3 loses to the 5 in the answer.
  test('keeps a like that was given while a list was loading, and the higher view count', () => {
    const cache = new CommunityCache('visitor')
    cache.updateCachedCommunityGame('a', { title: 'Older than the request' })
    const mark = cache.mark()
    cache.updateCachedCommunityGame('a', { stats: { ...stats(3, 1), liked: true } })
    expect(cache.cachedCommunityGame('a')).toBeUndefined()
    cache.storeCommunityList([game('a', { stats: stats(5) })], mark)
    expect(cache.cachedCommunityList()).toEqual([game('a', { stats: { ...stats(5, 1), liked: true } })])
  })

  // Of the 10 likes, 2 + 3 belong to the listed games, which leaves 5 for others. With `b` at 4
  // and `a` forgotten, the total is 5 + 4 = 9.
  test('a creator’s total follows likes and forgotten games', () => {
    const cache = new CommunityCache('visitor')
    const games = [game('a', { stats: stats(0, 2) }), game('b', { stats: stats(0, 3) })]
    cache.storeCommunityList(games, 0)
    cache.storeCreatorProfile('ada', { author, games, totalLikes: 10 }, 0)
    cache.updateCachedCommunityGame('b', { stats: { likeCount: 4 } })
    cache.forgetCommunityGame('a')
    expect(cache.cachedCreatorProfile('ada')).toMatchObject({ totalLikes: 9, games: [{ id: 'b' }] })
    expect(cache.cachedRelatedGames('b', 10)).toEqual([])
  })

  test('is fresh for a minute, and empty for the next viewer', () => {
    const cache = communityCacheFor('visitor')
    cache.storeCommunityList([game('a')], 0)
    expect([cache.isCommunityListFresh(), cache.isCommunityListFresh(Date.now() + 60_000)]).toEqual([
      true,
      false,
    ])
    expect(communityCacheFor('user:ada').cachedCommunityList()).toBeUndefined()
    // There is one cache at a time, so returning to an earlier viewer starts empty as well.
    expect(communityCacheFor('visitor').cachedCommunityList()).toBeUndefined()
  })
})
