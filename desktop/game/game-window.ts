import type { Windows } from '../platform/index.ts'
import type { Page, Size, Window } from '../platform/window.ts'
import { GAME_SIGN_IN_WINDOW_OPTIONS, guardGameSignInWindow, isGameSignInRequest } from './game-sign-in.ts'

/** A game's window takes at most this share of the display's work area. */
const LARGEST_SHARE = 0.85
/** As long as browsers let a press open a popup. */
const PRESS_COUNTS = 5000

/** How much a game of this size must shrink to fit the display of `near`, or the one under the pointer. */
export async function scaleToFit(
  windows: Windows,
  { width, height }: Size,
  near: Window | undefined,
): Promise<number> {
  const area = await windows.workArea(near?.page.isClosed ? undefined : near)
  return Math.min(1, (area.width * LARGEST_SHARE) / width, (area.height * LARGEST_SHARE) / height)
}

/** A game may open its sign-in and nothing else; its links go to the person's browser. */
export function guardGamePopups(
  page: Page,
  signInIssuer: () => string | undefined,
  openInBrowser: (url: string) => void,
) {
  page.decidePopup = (request) => {
    if (isGameSignInRequest(request, signInIssuer())) {
      return {
        options: GAME_SIGN_IN_WINDOW_OPTIONS,
        created: (popup) => guardGameSignInWindow(popup, openInBrowser),
      }
    }
    if (isWebAddress(request.url)) openInBrowser(request.url)
    return undefined
  }
}

/** Opens links of a page outside it: one for each press, so that the page opens none by itself. */
export function pressedLinks(openOutside: (url: string) => void) {
  let pressedAt = -Infinity
  return {
    pressed: () => {
      pressedAt = Date.now()
    },
    open: (url: string) => {
      if (Date.now() - pressedAt > PRESS_COUNTS) return
      pressedAt = -Infinity
      openOutside(url)
    },
  }
}

export function isWebAddress(url: string): boolean {
  return /^https?:/i.test(url)
}
