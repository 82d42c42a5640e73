/*
 * Shows one community game: the player with its details, and a row of other games beneath. The
 * hooks request data from the service and write it to the shared cache, and the views draw the
 * games from that cache instead of from the responses. A game that is already cached can therefore
 * appear before its request ends. When the player's frame loads, the counters are read once more
 * through the same cache.
 */
import { useRef } from 'react'
import { getCommunityGame, listCommunityGames } from '../../../client/requests/community.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { communityGameRoute, creatorRoute, type PageName } from '../../../navigation/hash-routes.ts'
import { keepHigherViewCount } from '../community-cache.ts'
import { statusOf } from '../failures.ts'
import { CommunityGrid } from '../game-cards.tsx'
import { CommunityGameOwnerActions } from '../owner/owner-actions.tsx'
import { CommunityPageFrame, LoadFailure } from '../page-frame.tsx'
import '../texts.ts'
import { useCached, useCommunity, type Community } from '../use-community.ts'
import { CommunityGameView } from './game-view.tsx'

/**
 * Sent to the service, and applied again to its answer and to the cached list that stands in for
 * it.
 */
const RELATED_GAMES_LIMIT = 10

interface GamePlayerProps {
  gameId: string
  onBack: () => void
  backTo?: 'home'
  onNavigate: (page: PageName) => void
  onBrivalto: (gameId: string) => void
}

/**
 * The key on `GamePage` remounts it for another game, so that no state or counter of the previous
 * game carries over.
 */
export function GamePlayer({ gameId, onBack, backTo, onNavigate, onBrivalto }: GamePlayerProps) {
  return (
    <CommunityPageFrame scrollKey={`game:${gameId}`} backTo={backTo} onBack={onBack} onNavigate={onNavigate}>
      <GamePage key={gameId} gameId={gameId} onOpenGame={onBrivalto} />
    </CommunityPageFrame>
  )
}

function GamePage({ gameId, onOpenGame }: { gameId: string; onOpenGame: (gameId: string) => void }) {
  const community = useCommunity()
  const { cache, userId } = community
  const { game, token, failure, reload } = useGame(community, gameId)
  const refreshViews = useViewRefresh(community, gameId)
  const related = useRelatedGames(community, gameId)

  const leaveUnpublished = (authorId: string) => {
    cache.forgetCommunityGame(gameId)
    // The person may have gone elsewhere during the request.
    if (window.location.hash === communityGameRoute(gameId)) window.location.assign(creatorRoute(authorId))
  }
  const ownerActions = game && game.author.id === userId && (
    <CommunityGameOwnerActions
      game={game}
      accessToken={token}
      onChange={cache.updateCachedCommunityGame}
      onUnpublished={() => leaveUnpublished(game.author.id)}
    />
  )
  // A failed read with a cached game shows both the message and the game. Without a game only the
  // message shows, and while there is neither, the view draws its loading state.
  return (
    <>
      {failure && <LoadFailure failure={failure} hasContent={game !== undefined} onRetry={reload} />}
      {(game || !failure) && (
        <CommunityGameView
          gameId={gameId}
          game={game}
          actions={ownerActions}
          onPlayerLoad={refreshViews}
          onChange={cache.updateCachedCommunityGame}
        >
          {related.length > 0 && (
            <section className="community-section" aria-labelledby="community-more-games">
              <h2 id="community-more-games">{t('community.moreGames')}</h2>
              <CommunityGrid games={related} onOpen={onOpenGame} onChange={cache.updateCachedCommunityGame} />
            </section>
          )}
        </CommunityGameView>
      )}
    </>
  )
}

function useGame({ cache, connect }: Community, gameId: string) {
  const { data, failure, loading, reload } = useRead(
    ['community-game', cache.viewer, gameId],
    async (signal) => {
      // Taken before the first `await`, so that it marks the cache as it was before the request.
      // It is handed back with the result.
      const mark = cache.mark()
      const token = await connect()
      const loaded = await getCommunityGame(gameId, token).catch((error: unknown) => {
        // An aborted read must not touch the cache. The error goes on either way, so that
        // `useRead` still reports the failure.
        if (statusOf(error) === 404 && !signal.aborted) cache.forgetCommunityGame(gameId)
        throw error
      })
      signal.throwIfAborted()
      // An answer with another id becomes a failure before it reaches the cache.
      if (loaded.id !== gameId) throw new Error(t('community.wrongGame'))
      // The cached copy is looked up here, after the requests, to compare with the newest view
      // count instead of the one at the start.
      cache.cacheCommunityGames([keepHigherViewCount(loaded, cache.cachedCommunityGame(gameId))], mark)
      return { token }
    },
  )
  const game = useCached(cache, (source, adopt) => source.cachedGames([gameId]).map(adopt)[0])
  // A 404 hides the game, while other failures leave the cached one on show. During a retry the
  // old failure is held back.
  return {
    game: statusOf(failure) === 404 ? undefined : game,
    token: data?.token,
    failure: loading ? undefined : failure,
    reload,
  }
}

/** Loading the frame counts a view. The returned function reads the counters again, so that it shows at once. */
function useViewRefresh({ cache, connect }: Community, gameId: string) {
  // Numbers the refreshes. If a second load starts while the first request is running, the first
  // finds 1 where `newest` is 2, and its answer is dropped.
  const newest = useRef(0)
  const refresh = async (deploymentId: string) => {
    const number = ++newest.current
    const mark = cache.mark()
    const { stats } = await getCommunityGame(gameId, await connect())
    // Read after the request, so that changes made meanwhile survive: only `stats` is replaced
    // below. A game that has left the cache, or has another deployment by now, is not written.
    const shown = cache.cachedCommunityGame(gameId)
    if (number !== newest.current || shown?.deploymentId !== deploymentId || !stats) return
    cache.cacheCommunityGames([keepHigherViewCount({ ...shown, stats }, shown)], mark)
  }
  return (deploymentId: string) => void refresh(deploymentId).catch(() => {}) // the earlier counts stay
}

/** The cached list stands in until the service's choice arrives, and after a failure. */
function useRelatedGames({ cache, connect }: Community, gameId: string) {
  const { data: gameIds } = useRead(
    ['community-related', cache.viewer, gameId],
    async (signal) => {
      const mark = cache.mark()
      const games = await listCommunityGames(await connect(), {
        limit: RELATED_GAMES_LIMIT,
        excludeGameId: gameId,
      })
      signal.throwIfAborted()
      return cache.cacheCommunityGames(
        games.filter(({ id }) => id !== gameId).slice(0, RELATED_GAMES_LIMIT),
        mark,
      )
    },
    { keepPrevious: true },
  )
  // An empty answer from the service counts as an answer: it gives no games and hides the section.
  // The cached list is used only while there are no ids at all.
  const games = useCached(cache, (source, adopt) => {
    const found = gameIds
      ? source.cachedGames(gameIds)
      : source.cachedRelatedGames(gameId, RELATED_GAMES_LIMIT)
    return found.length > 0 ? found.map(adopt) : undefined
  })
  return games ?? []
}
