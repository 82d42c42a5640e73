/*
 * Shows one creator's page: a summary with totals and a grid of games that can be filtered. The
 * outer component works out whether the viewer is the creator, and the inner one loads, stores and
 * draws the profile. The read puts its answer into the shared community cache and returns only an
 * access token, while everything drawn is selected from that cache. A change that a card stores in
 * the cache therefore shows without another read.
 */
import { useState, type ComponentProps } from 'react'
import type { CommunityGame, CreatorProfile } from '#shared/publish/community.ts'
import { getCommunityAuthor, listMyCommunityGames } from '../../client/requests/community.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import type { PageName } from '../../navigation/hash-routes.ts'
import { GameIcon } from '../../ui/game-icons/game-icon.tsx'
import { RefreshIcon, SearchIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { Skeleton } from '../../ui/kit/waiting.tsx'
import { CreatorAvatar } from './creator-link.tsx'
import { CommunityFilterBar, CommunitySearchField } from './filter-bar.tsx'
import { countValues } from './formats.ts'
import { CommunityGrid, CommunitySkeletonGrid } from './game-cards.tsx'
import { DEFAULT_COMMUNITY_FILTERS, filterCommunityGames } from './game-filters.ts'
import { CommunityGameOwnerActions } from './owner/owner-actions.tsx'
import { CommunityPageFrame, CommunityState, LoadFailure } from './page-frame.tsx'
import './texts.ts'
import { useCached, useCommunity, type Community } from './use-community.ts'

interface CommunityProfilePageProps {
  authorId: string
  onNavigate: (page: PageName) => void
  onBack: () => void
  onOpenGame: (gameId: string) => void
}

export function CommunityProfilePage(props: CommunityProfilePageProps) {
  const community = useCommunity()
  // A visitor's `userId` is `undefined`, which equals no author id, so a visitor is never taken
  // for the owner.
  const isOwner = community.userId === props.authorId
  // The owner's list has unlisted games, which must not outlast a sign-out.
  return (
    <CreatorPage key={`${isOwner} ${props.authorId}`} {...props} community={community} isOwner={isOwner} />
  )
}

interface CreatorPageProps extends CommunityProfilePageProps {
  community: Community
  isOwner: boolean
}

function CreatorPage({ authorId, onNavigate, onBack, onOpenGame, community, isOwner }: CreatorPageProps) {
  const { cache, connect } = community
  // The key holds the viewer as well as the author, because the request and its answer depend on
  // who is asking: the owner gets another list than everyone else.
  const { data, failure, loading, reload } = useRead(
    ['community-creator', cache.viewer, authorId],
    async (signal) => {
      // Taken before the waits and the request, so that the mark handed over with the answer
      // stands for the time before it was asked for, not the time it arrived.
      const mark = cache.mark()
      const token = await connect()
      // Only the owner's list needs a token. Without one the owner gets a message about signing in
      // and no request is made, while a visitor goes on with `undefined`.
      if (isOwner && !token) throw new Error(t('community.manageSignIn'))
      const loaded = await (isOwner ? listMyCommunityGames(token) : getCommunityAuthor(authorId, token))
      // The requests aren't given the signal, so one that was aborted can still finish. Throwing
      // here keeps its late answer out of the cache.
      signal.throwIfAborted()
      cache.storeCreatorProfile(authorId, loaded, mark)
      return { ownerToken: isOwner ? token : undefined }
    },
  )
  // Passing on `undefined` for a profile that isn't cached matters: it makes `useCached` fall back
  // to the previous viewer's cache. Every game goes through `adopt`, since that fallback must not
  // show another account's likes.
  const profile = useCached(cache, (source, adopt) => {
    const cached = source.cachedCreatorProfile(authorId)
    return cached && { ...cached, games: cached.games.map(adopt) }
  })
  // Cached games can be drawn before the read has ended, so `accessToken` may still be `undefined`
  // here.
  const ownerActions = (game: CommunityGame) => (
    <CommunityGameOwnerActions
      game={game}
      size="sm"
      accessToken={data?.ownerToken}
      onChange={cache.updateCachedCommunityGame}
      onUnpublished={() => cache.forgetCommunityGame(game.id)}
    />
  )
  // Content and loading state are independent. A cached profile stays visible during a reload and
  // beside a failure, the skeleton appears only when there is nothing to show, and an old failure
  // is hidden while a retry runs.
  return (
    <CommunityPageFrame
      scrollKey={`profile:${authorId}`}
      onNavigate={onNavigate}
      onBack={onBack}
      actions={
        <IconButton label={t('common.refresh')} disabled={loading} onClick={reload}>
          <RefreshIcon className={loading ? 'spin' : undefined} />
        </IconButton>
      }
    >
      {profile && <CreatorSummary profile={profile} isOwner={isOwner} />}
      {failure && !loading && (
        <LoadFailure failure={failure} hasContent={profile !== undefined} onRetry={reload} />
      )}
      {loading && !profile && <LoadingProfile />}
      {profile && (
        <CreatorGames
          games={profile.games}
          loading={loading}
          keepPageAs={`community-profile:${authorId}`}
          onOpen={onOpenGame}
          {...(isOwner
            ? { accessToken: data?.ownerToken, owned: ownerActions }
            : { onChange: cache.updateCachedCommunityGame })}
        />
      )}
    </CommunityPageFrame>
  )
}

function CreatorSummary({ profile, isOwner }: { profile: CreatorProfile; isOwner: boolean }) {
  const { author, games, totalLikes } = profile
  const totalViews = games.reduce((sum, { stats }) => sum + (stats?.viewCount ?? 0), 0)
  // Views are shown only if every game has stats, because a partial sum would look like the total.
  // Counts of 10 and 5 give 15, but 10 and a game without stats give no views entry at all. With
  // no games, `every` is true and the total is 0.
  const totals = [
    t('community.publishedGames', { count: games.length }),
    ...(games.every(({ stats }) => stats) ? [t('community.views', countValues(totalViews))] : []),
    t('community.likes', countValues(totalLikes)),
  ]
  return (
    <div className="community-profile">
      <CreatorAvatar name={author.displayName} avatarUrl={author.avatarUrl} />
      <div>
        <h1>
          <bdi title={author.displayName}>{author.displayName}</bdi>{' '}
          {isOwner && <small>{t('community.myProfile')}</small>}
        </h1>
        <p>{totals.join(' · ')}</p>
      </div>
    </div>
  )
}

/**
 * The first skeleton is round, its radius being half of its 72 pixels, and stands where the avatar
 * will be.
 */
function LoadingProfile() {
  return (
    <>
      <div className="community-profile" role="status" aria-busy aria-label={t('community.loadingProfile')}>
        <Skeleton width={72} height={72} radius={36} />
        <div>
          <Skeleton width={180} height={22} />
          <Skeleton width={240} />
        </div>
      </div>
      <CommunitySkeletonGrid count={4} />
    </>
  )
}

/**
 * `games` and `loading` are taken out so that the grid gets the filtered list. The other props
 * pass through untouched, among them either the owner's actions and token or the `onChange` of
 * other viewers.
 */
function CreatorGames({
  games,
  loading,
  ...grid
}: ComponentProps<typeof CommunityGrid> & { loading: boolean }) {
  const [filters, setFilters] = useState(DEFAULT_COMMUNITY_FILTERS)
  const shown = filterCommunityGames(games, filters)
  // An empty result has two causes: 12 games of which none match give the search message, 0 games
  // give the message that there are none. Neither appears while loading, when the answer may still
  // change.
  const emptyState =
    games.length > 0 ? (
      <CommunityState icon={<SearchIcon size="lg" />} title={t('community.noMatches')} />
    ) : (
      <CommunityState art={<GameIcon name="rocket" tone="neutral" />} title={t('community.none')} />
    )
  return (
    <section className="community-profile-games" aria-labelledby="community-games">
      <header>
        <h2 id="community-games">{t('community.games')}</h2>
        <CommunityFilterBar value={filters} onChange={setFilters}>
          <CommunitySearchField
            value={filters}
            onChange={setFilters}
            placeholder={t('community.searchGames')}
          />
        </CommunityFilterBar>
      </header>
      {shown.length > 0 ? <CommunityGrid games={shown} {...grid} /> : !loading && emptyState}
    </section>
  )
}
