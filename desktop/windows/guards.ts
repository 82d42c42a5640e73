import { embedNavigationAllowed } from '#shared/media/library-embeds.ts'
import { pluginFrameNavigationAllowed } from '#shared/plugins/pages/frame-navigation.ts'
import {
  GAME_SIGN_IN_WINDOW_OPTIONS,
  guardGameSignInWindow,
  isGameSignInRequest,
} from '../game/game-sign-in.ts'
import { withoutFragment, type Page } from '../platform/window.ts'

interface MainWindowRules {
  pageUrl: string
  embeddedOrigins: ReadonlySet<string>
  pluginUiOrigin(): string
  gameSignInIssuer: string | undefined
  openInBrowser: (url: string) => void
}

/** The window stays on the interface, embeds on their site and plugin pages in their plugin; links leave for the browser. */
export function guardMainWindow(page: Page, rules: MainWindowRules) {
  page.allowsNavigation = ({ url, isMainFrame, from, startedWith = from }) => {
    if (isMainFrame) return withoutFragment(url) === rules.pageUrl
    // A redirect is held to the site that the navigation was meant for, even on a frame's first load.
    const staysOnEmbed = [from, startedWith].every((start) =>
      embedNavigationAllowed(start, url, rules.embeddedOrigins),
    )
    return staysOnEmbed && pluginFrameNavigationAllowed(from, url, rules.pluginUiOrigin())
  }
  page.decidePopup = (request) => {
    if (isGameSignInRequest(request, rules.gameSignInIssuer)) {
      return {
        options: GAME_SIGN_IN_WINDOW_OPTIONS,
        created: (popup) => guardGameSignInWindow(popup, rules.openInBrowser),
      }
    }
    if (isOutsideLink(request.url)) rules.openInBrowser(request.url)
    return undefined
  }
}

/** Whether the system may be asked to open it. */
export function isOutsideLink(address: string): boolean {
  return ['http:', 'https:', 'mailto:'].includes(URL.parse(address)?.protocol ?? '')
}
