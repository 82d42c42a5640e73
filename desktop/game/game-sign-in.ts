import { isLoopbackHostname } from '#shared/core/local-debug.ts'
import type { PopupRequest, Window, WindowOptions } from '../platform/window.ts'

export const GAME_SIGN_IN_WINDOW_NAME = 'brivalto-sign-in'
export const GAME_SIGN_IN_WINDOW_OPTIONS: WindowOptions = {
  width: 480,
  height: 680,
  minWidth: 360,
  minHeight: 480,
  autoHideMenuBar: true,
}
const SIGN_IN_PATH = '/v1/game-auth/'

/** The account service that published games sign in with. A variable that is present but empty ends the search. */
export function gameSignInIssuer(environment: Record<string, string | undefined>): string | undefined {
  const value =
    environment.BRIVALTO_ACCOUNT_ISSUER ?? environment.CLOUD_API_URL ?? environment.PUBLISH_API_URL ?? ''
  const url = parseWithoutCredentials(value.replace(/\/+$/, ''))
  if (url?.protocol !== 'https:' || url.search || url.hash) return undefined
  return url.href.replace(/\/+$/, '')
}

/** A page of the local game service, which stands in for the account service in previews and playtests. */
export function isLocalSignInPage(address: string): boolean {
  const url = parseWithoutCredentials(address)
  if (!url || !['http:', 'https:'].includes(url.protocol)) return false
  return isLoopbackHostname(url.hostname) && url.pathname.startsWith(SIGN_IN_PATH)
}

export function isGameSignInRequest({ frameName, url }: PopupRequest, issuer: string | undefined): boolean {
  if (frameName !== GAME_SIGN_IN_WINDOW_NAME) return false
  if (isLocalSignInPage(url)) return true
  if (!issuer) return false
  const authorize = new URL(`${issuer}${SIGN_IN_PATH}authorize`)
  const asked = parseWithoutCredentials(url)
  return asked?.origin === authorize.origin && asked.pathname === authorize.pathname
}

/** A sign-in passes through identity providers and ends at the game, which may be on this computer. */
export function guardGameSignInWindow({ page }: Window, openInBrowser: (url: string) => void) {
  page.decidePopup = ({ url }) => {
    if (/^https:/i.test(url)) openInBrowser(url)
    return undefined
  }
  page.allowsNavigation = ({ url: address, isMainFrame }) => {
    const url = URL.parse(address)
    return (
      !isMainFrame ||
      url?.protocol === 'https:' ||
      (url?.protocol === 'http:' && isLoopbackHostname(url.hostname))
    )
  }
}

function parseWithoutCredentials(address: string) {
  const url = URL.parse(address)
  return url && !url.username && !url.password ? url : undefined
}
