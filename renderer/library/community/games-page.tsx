import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { creatorRoute, type PageName } from '../../navigation/hash-routes.ts'
import { useAuth } from '../../shell/account/auth-context.ts'
import '../../shell/sidebar/texts.ts'
import { GameIcon } from '../../ui/game-icons/game-icon.tsx'
import { GamepadIcon, SearchIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { COMMUNITY_LIST_FRESH_MS } from './community-cache.ts'
import { isWithoutCommunity } from './failures.ts'
import { CommunityFilterBar, CommunitySearchField } from './filter-bar.tsx'
import { CommunityGrid, CommunitySkeletonGrid } from './game-cards.tsx'
import { DEFAULT_COMMUNITY_FILTERS, filterCommunityGames, type CommunityFilters } from './game-filters.ts'
import { CommunityPageFrame, CommunityState, LoadFailure } from './page-frame.tsx'
import './texts.ts'
import { loadCommunityList, useCachedList, useCommunity, type Community } from './use-community.ts'

/** For as long as the window lives, whoever the viewer is. */
let rememberedCommunityFilters = DEFAULT_COMMUNITY_FILTERS

function rememberCommunityFilters(filters: CommunityFilters) {
  rememberedCommunityFilters = filters
}

interface GamesPageProps {
  onNavigate: (page: PageName) => void
  /** Opens a game's page. */
  onBrivalto: (gameId: string) => void
}

export function GamesPage({ onNavigate, onBrivalto }: GamesPageProps) {
  const community = useCommunity()
  const { games, failure, reload } = useGameList(community)
  const [filters, setFilters] = useState(rememberedCommunityFilters)
  const heading = useRef<HTMLHeadingElement>(null)
  const changeFilters = (next: CommunityFilters) => {
    rememberCommunityFilters(next)
    setFilters(next)
    heading.current!.closest('main')!.scrollTop = 0 // the best matches come first
  }
  const shown = filterCommunityGames(games ?? [], filters)
  const hasNoGames = games?.length === 0
  return (
    <CommunityPageFrame scrollKey="games" onNavigate={onNavigate}>
      <h1 ref={heading} className="visually-hidden">
        {t('community.title')}
      </h1>
      {!isWithoutCommunity(failure) && (
        <div className="community-sticky-head">
          <CommunityFilterBar value={filters} onChange={changeFilters} count={games && shown.length}>
            <CommunitySearchField value={filters} onChange={changeFilters} />
            <MyGamesButton />
          </CommunityFilterBar>
        </div>
      )}
      {!games && (failure ? <LoadFailure failure={failure} onRetry={reload} /> : <CommunitySkeletonGrid />)}
      {hasNoGames && (
        <CommunityState
          art={<GameIcon name="ghost" tone="neutral" />}
          title={t('community.none')}
          action={
            <Button size="sm" onClick={() => onNavigate('projects')}>
              {t('community.publishFromProjects')}
            </Button>
          }
        />
      )}
      {games && !hasNoGames && shown.length === 0 && (
        <CommunityState
          icon={<SearchIcon size="lg" />}
          title={t('community.noMatches')}
          action={
            <Button
              size="sm"
              onClick={() => changeFilters({ ...DEFAULT_COMMUNITY_FILTERS, sort: filters.sort })}
            >
              {t('community.clearFilters')}
            </Button>
          }
        />
      )}
      {shown.length > 0 && (
        <CommunityGrid
          games={shown}
          keepPageAs="community-games"
          onOpen={onBrivalto}
          onChange={community.cache.updateCachedCommunityGame}
        />
      )}
    </CommunityPageFrame>
  )
}

/** Loads on opening, and when the person returns to the window after a while. With a list on the screen it fails silently. */
function useGameList(community: Community) {
  const { cache } = community
  const { failure, loading, reload } = useRead(['community-games', cache.viewer], (signal) =>
    loadCommunityList(community, signal),
  )
  const games = useCachedList(cache)

  const lastAttempt = useRef(0)
  const refresh = useEffectEvent(() => {
    const isDue = !cache.isCommunityListFresh() && Date.now() - lastAttempt.current >= COMMUNITY_LIST_FRESH_MS
    if (document.hidden || loading || !games || !isDue) return
    lastAttempt.current = Date.now()
    void reload()
  })
  useEffect(() => {
    const leave = new AbortController()
    window.addEventListener('focus', () => refresh(), leave)
    document.addEventListener('visibilitychange', () => refresh(), leave)
    return () => leave.abort()
  }, [])
  return { games, failure: games || loading ? undefined : failure, reload }
}

/** Takes a visitor through the sign-in first. */
function MyGamesButton() {
  const { state, requestAccessToken } = useAuth()
  const [isWanted, setWanted] = useState(false)
  const userId = state.status === 'signed-in' ? state.user.id : undefined
  useEffect(() => {
    if (isWanted && userId !== undefined) window.location.assign(creatorRoute(userId))
  }, [isWanted, userId])
  const open = async () => {
    if (userId !== undefined) return window.location.assign(creatorRoute(userId))
    setWanted(true)
    if (!(await requestAccessToken())) setWanted(false)
  }
  return (
    <Button icon={<GamepadIcon />} disabled={isWanted || state.status === 'loading'} onClick={open}>
      {t('community.myGames')}
    </Button>
  )
}
