/*
 * Carries out what the page asks of its window, menus, embeds and sign-in. Handlers check the
 * untyped arguments first and then call the shell part concerned. The window is looked up at each
 * call, not at registration, so the handlers can be set up before it exists. A screenshot request
 * passes through `captureArea`, which turns unknown bounds into whole numbers that fit the
 * content.
 */
import { isOneOf } from '#shared/core/outside-values.ts'
import { isRecord } from '#shared/core/record.ts'
import type { WindowArea } from '#shared/desktop/bridge.ts'
import { embedOrigin } from '#shared/media/library-embeds.ts'
import { isOAuthAuthorizationUrl } from '../oauth-callback.ts'
import type { Size } from '../platform/window.ts'
import type { Shell } from '../shell.ts'
import { isApplicationMenuLabels } from '../windows/menus.ts'
import type { BridgeHost } from './bridge-host.ts'

const MAX_CAPTURE_SIDE = 4096
const INVALID_EMBED = 'The Library can only embed an https page'
const INVALID_LABELS = 'Invalid application menu labels'
const INVALID_SIGN_IN_SOURCE = 'Invalid sign-in source'

/** The window, its menus and frames, and the sign-in that leaves it for the person's browser. */
export function windowHandlers(bridge: BridgeHost, shell: Shell) {
  const { platform, mainWindow, shutdown, signIn } = shell
  const window = () => mainWindow.current! // a trusted call comes from it

  bridge.handle('brivalto:set-appearance', 'Invalid appearance source', (appearance) => {
    if (!isOneOf(['system', 'light', 'dark'] as const, appearance)) throw new Error('Invalid appearance')
    platform.windows?.setAppearance(appearance)
  })
  bridge.handle('brivalto:focus-window', 'Invalid focus source', () => window().bringForward())
  bridge.handle('brivalto:restart-app', 'Invalid restart source', () => {
    // A quit that is already under way stays a plain quit: the restart flag isn't added to it.
    if (shutdown.quitting) return
    // Set before `quit()`, so the flag already stands when quitting begins.
    shutdown.restartPending = true
    platform.application.quit()
  })
  bridge.handle('brivalto:ready-to-close', 'Invalid close source', (id, error) => {
    // A malformed answer is dropped without an error. The id goes along with it, so that `saved`
    // can tell which request is being answered.
    if (typeof id === 'number' && (error === undefined || typeof error === 'string'))
      mainWindow.saved(id, error)
  })
  bridge.handle('brivalto:library-embed', INVALID_EMBED, (address) => {
    // Only the origin is allowed, not the single address. A value that isn't a string and an
    // address without a usable origin end in the same error.
    const origin = typeof address === 'string' ? embedOrigin(address) : undefined
    if (!origin) throw new Error(INVALID_EMBED)
    mainWindow.allowEmbed(origin)
  })
  bridge.handle('brivalto:capture-page', 'Invalid capture source', async (bounds) => {
    const shown = window()
    return await shown.page.capture(captureArea(bounds, await shown.contentSize()))
  })

  bridge.handle('brivalto:set-application-menu-labels', INVALID_LABELS, (labels) => {
    if (!isApplicationMenuLabels(labels)) throw new Error(INVALID_LABELS)
    shell.setMenuLabels(labels)
  })
  // These channels are for Windows with a title bar drawn into the page, where the page's own
  // buttons must stand in for the system's.
  if (platform.os === 'win32' && platform.windows?.hasIntegratedTitleBar) {
    bridge.handle('brivalto:window-state', 'Invalid window state source', () => ({
      maximized: window().frame!.isMaximized(),
    }))
    bridge.handle('brivalto:window-control', 'Invalid window control source', (action) => {
      const frame = window().frame!
      if (action === 'minimize') frame.minimize()
      else if (action === 'toggle-maximize') frame.setMaximized(!frame.isMaximized())
      else if (action === 'close') frame.requestClose()
      else throw new Error('Invalid window control')
    })
  }

  bridge.handle('brivalto:open-auth-url', INVALID_SIGN_IN_SOURCE, (url) => {
    // Checked before the address leaves the app, because `openExternal` hands it to another
    // program.
    if (!isOAuthAuthorizationUrl(url)) throw new Error('Invalid OAuth authorization URL')
    return platform.system.openExternal(url)
  })
  bridge.handle('brivalto:auth-callback-url', INVALID_SIGN_IN_SOURCE, () => signIn.callbackUrl())
  bridge.handle('brivalto:take-auth-callback', INVALID_SIGN_IN_SOURCE, () => signIn.takeCallback())
  bridge.handle('brivalto:cancel-auth', INVALID_SIGN_IN_SOURCE, () => signIn.cancel())
}

/**
 * Rounds the bounds and refuses an area that is empty, too large or beyond the content. A missing
 * field, a string, NaN or infinity throws as well.
 */
function captureArea(bounds: unknown, content: Size): WindowArea {
  const whole = (name: keyof WindowArea) => {
    const value = isRecord(bounds) ? bounds[name] : undefined
    if (typeof value !== 'number' || !Number.isFinite(value)) throw new Error('Invalid capture bounds')
    return Math.round(value)
  }
  const area = {
    x: Math.max(0, whole('x')),
    y: Math.max(0, whole('y')),
    width: whole('width'),
    height: whole('height'),
  }
  // Checked after rounding, once for each axis. With content 1280 wide, x 1000.4 and width 280.3
  // become 1000 and 280, which just fits; a width of 281 would throw. A length that rounds to 0
  // throws too.
  const fits = (start: number, length: number, limit: number) =>
    length >= 1 && length <= MAX_CAPTURE_SIDE && start + length <= limit
  if (!fits(area.x, area.width, content.width) || !fits(area.y, area.height, content.height))
    throw new Error('Invalid capture bounds')
  return area
}
