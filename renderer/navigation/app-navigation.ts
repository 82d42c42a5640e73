import { useCallback, useEffect, useRef, useState } from 'react'
import { t } from '../i18n/translate.ts'
import { pageRoute, type AppRoute } from './hash-routes.ts'
import {
  backPageLabel,
  initialNavigation,
  isReturnRecord,
  projectBackTarget,
  resolveNavigation,
  type HistoryState,
} from './navigation-state.ts'
import './texts.ts'

interface NavigateOptions {
  replace?: boolean
  /** The new history entry's state. Navigation within one page passes the current state on. */
  state?: HistoryState
}
export type Navigate = (hash: string, options?: NavigateOptions) => void

export interface AppNavigation {
  route: AppRoute
  navigate: Navigate
  leaveSettings: () => void
  projectReturnTo: string
  projectBackLabel: string
}

/** Follows the window's address. Used once, by the application's root. */
export function useAppNavigation(): AppNavigation {
  const [initial] = useState(() => initialNavigation(windowAddress()))
  const current = useRef(initial)
  const [navigation, setNavigation] = useState(initial)

  const resolve = useCallback(() => {
    current.current = resolveNavigation(current.current, windowAddress())
    setNavigation(current.current)
  }, [])
  useEffect(() => {
    resolve()
    window.addEventListener('hashchange', resolve)
    window.addEventListener('popstate', resolve)
    return () => {
      window.removeEventListener('hashchange', resolve)
      window.removeEventListener('popstate', resolve)
    }
  }, [resolve])

  const navigate = useCallback<Navigate>((hash, { replace = false, state = {} } = {}) => {
    if (replace) history.replaceState(state, '', hash)
    else history.pushState(state, '', hash)
    // The page being left decides where the new one's back button leads.
    current.current = { ...current.current, read: false }
    // `pushState` fires no `hashchange` by itself.
    window.dispatchEvent(new HashChangeEvent('hashchange'))
  }, [])
  const leaveSettings = () => {
    const { settingsReturnTo } = navigation.state
    if (isReturnRecord(settingsReturnTo)) navigate(settingsReturnTo.hash, { state: settingsReturnTo.state })
    else navigate(pageRoute('home'))
  }
  const projectReturnTo = projectBackTarget(navigation.state)
  return {
    route: navigation.route,
    navigate,
    leaveSettings,
    projectReturnTo,
    projectBackLabel: t('navigation.backTo', { page: backPageLabel(projectReturnTo) }),
  }
}

function windowAddress() {
  return {
    hash: window.location.hash,
    state: history.state as unknown,
    replace: (state: HistoryState, hash: string) => history.replaceState(state, '', hash),
  }
}
