import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import type { CommunityGame } from '#shared/publish/community.ts'
import { waitForService } from '../../client/api-request.ts'
import { listCommunityGames } from '../../client/requests/community.ts'
import { useAuth, type AuthState } from '../../shell/account/auth-context.ts'
import { communityCacheFor, withoutLikedFlag, type CommunityCache } from './community-cache.ts'

export interface Community {
  cache: CommunityCache
  /** `undefined` for a visitor. */
  userId: string | undefined
  /** Waits for the local service, then gives the viewer's access token. A visitor has none and isn't asked. */
  connect: () => Promise<string | undefined>
}

/** The current viewer's cache. The component draws again whenever it changes. */
export function useCommunity(): Community {
  const { state, requestAccessToken } = useAuth()
  const cache = communityCacheFor(communityViewerKey(state))
  useSyncExternalStore(cache.subscribe, cache.getVersion)
  const userId = state.status === 'signed-in' ? state.user.id : undefined
  const connect = async () => {
    await waitForService()
    return userId === undefined ? undefined : requestAccessToken()
  }
  return { cache, userId, connect }
}

export function communityViewerKey(state: AuthState): string {
  return state.status === 'signed-in' ? `user:${state.user.id}` : 'visitor'
}

/**
 * Selects from the cache. After a sign-in or sign-out the cache is empty, so the page keeps the previous viewer's
 * answer until the new one arrives; `select` must pass each game through `adopt`, which then drops the liked flag.
 */
export function useCached<Value>(
  cache: CommunityCache,
  select: (cache: CommunityCache, adopt: (game: CommunityGame) => CommunityGame) => Value | undefined,
): Value | undefined {
  const [previous, setPrevious] = useState(cache)
  const value = select(cache, (game) => game)
  if (value !== undefined && previous !== cache) setPrevious(cache)
  return value ?? select(previous, (game) => cache.replay(withoutLikedFlag(game), 0))
}

export function useCachedList(cache: CommunityCache): CommunityGame[] | undefined {
  return useCached(cache, (source, adopt) => source.cachedCommunityList()?.map(adopt))
}

/** Reads the whole list into the cache. */
export async function loadCommunityList({ cache, connect }: Community, signal: AbortSignal): Promise<null> {
  const mark = cache.mark()
  const games = await listCommunityGames(await connect())
  signal.throwIfAborted()
  cache.storeCommunityList(games, mark)
  return null
}

/**
 * Asks for the access token for a change. Gives `undefined` when the person declines, or when the component went away
 * meanwhile: another account may have signed in.
 */
export function useTokenRequest(): () => Promise<string | undefined> {
  const { requestAccessToken } = useAuth()
  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    return () => {
      isMounted.current = false
    }
  }, [])
  return async () => {
    const token = await requestAccessToken()
    return isMounted.current ? token : undefined
  }
}
