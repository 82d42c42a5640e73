/*
 * Answers community requests from memory. `answer` splits the request line, turns away changes
 * without an account, narrows the games to the listed ones and passes the rest to a helper for
 * profiles, likes or comments. Likes are written into the game objects of the `games` map passed
 * in, and comments are kept in the map returned beside `answer`, so both last from one request to
 * the next.
 */
import type { CommunityAuthor, CommunityComment, CommunityGame } from '#shared/publish/community.ts'
import { solidImage } from '../support/media/sample-media.ts'

const COMMENTS_PER_PAGE = 3
const NOT_FOUND = { status: 404, body: { error: { code: 'not_found', message: 'Not found' } } }
const SIGN_IN = { status: 401, body: { error: { code: 'authentication_required', message: 'Sign in' } } }

/** The paths below /v1/community/ of `publish-cloud.ts`. A game's `liked` is that of the cloud's one account. */
export function communityPaths(games: Map<string, CommunityGame>) {
  /** By game id, newest first. */
  const comments = new Map<string, CommunityComment[]>()
  let posted = 0
  const ok = (body: unknown) => ({ status: 200, body })

  async function answer(line: string, body: Record<string, unknown>, account: CommunityAuthor | undefined) {
    const [method, target] = line.split(' ')
    const { pathname, searchParams: query } = new URL(target!, 'http://cloud')
    // `/v1/community/games/g1/comments?cursor=3` gives the kind `games`, the id `g1` and the part
    // `comments`. Without an id, `id` is empty and the whole list is answered.
    const [kind, id = '', part] = pathname.split('/').slice(3).map(decodeURIComponent)
    if (method !== 'GET' && !account) return SIGN_IN
    // Callers without an account get copies with `liked` set to false. An account gets the map's
    // own objects, which `like` needs for its change to last.
    const listed = [...games.values()]
      .filter(({ listingStatus }) => listingStatus !== 'unlisted')
      .map((game) => (account || !game.stats ? game : { ...game, stats: { ...game.stats, liked: false } }))

    if (kind === 'authors') return profile(listed.filter(({ author }) => author.id === id))
    if (kind === 'comments') return deleteComment(id)
    if (!id) {
      const others = listed.filter((game) => game.id !== query.get('excludeGameId'))
      return ok(others.slice(0, Number(query.get('limit') ?? Infinity)))
    }
    const game = listed.find((candidate) => candidate.id === id)
    if (!game) return NOT_FOUND
    if (!part) return ok(game)
    if (part === 'deployments') return ok(await solidImage(320, 180, 'teal').webp().toBuffer())
    if (part === 'like') return like(game, body.liked === true)
    return method === 'GET'
      ? commentPage(id, Number(query.get('cursor')))
      : post(id, String(body.body), account!)
  }

  function profile(own: CommunityGame[]) {
    const totalLikes = own.reduce((sum, { stats }) => sum + (stats?.likeCount ?? 0), 0)
    return own[0] ? ok({ author: own[0].author, totalLikes, games: own }) : NOT_FOUND
  }

  function like(game: CommunityGame, liked: boolean) {
    const before = game.stats ?? { viewCount: 0, likeCount: 0, commentCount: 0 }
    // The earlier like is taken off before the new one is added, so a repeat does not count twice:
    // from 4, liking gives 5, liking again gives 5 + 1 - 1 = 5, and unliking gives 4.
    game.stats = {
      ...before,
      liked,
      likeCount: before.likeCount + Number(liked) - Number(before.liked ?? false),
    }
    return ok(game.stats)
  }

  function commentPage(gameId: string, start: number) {
    const all = comments.get(gameId) ?? []
    // The cursor is an offset, and a missing one is 0 because `Number(null)` is 0. Seven comments
    // make pages from 0, 3 and 6, the last with a null `nextCursor`.
    const end = start + COMMENTS_PER_PAGE
    return ok({ comments: all.slice(start, end), nextCursor: end < all.length ? String(end) : null })
  }

  function post(gameId: string, body: string, author: CommunityAuthor) {
    const comment = { id: `posted-${++posted}`, body, createdAt: new Date().toISOString(), author }
    const all = [comment, ...(comments.get(gameId) ?? [])]
    comments.set(gameId, all)
    return { status: 201, body: { comment, commentCount: all.length } }
  }

  function deleteComment(commentId: string) {
    // The path of a deletion holds no game id, so the lists are searched until one has the
    // comment.
    for (const all of comments.values()) {
      const at = all.findIndex(({ id }) => id === commentId)
      if (at < 0) continue
      all.splice(at, 1)
      return { status: 204 }
    }
    return NOT_FOUND
  }

  return { answer, comments }
}
