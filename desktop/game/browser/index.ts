/*
 * Connects the browser panel in the main window to `BrowserViews`. Calls arrive over bridge
 * channels, have their arguments checked here and go on to the views, while state, commands and
 * screen messages travel back to the main window. An agent's requests go through a driver that
 * works on the same views. The returned hooks place the views again with the main window, and drop
 * every project when its document, page or window goes.
 */
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import { asRecord } from '#shared/core/record.ts'
import type { SavedBrowserTabs } from '#shared/desktop/bridge.ts'
import type { ScreenInput } from '#shared/desktop/browser-screen.ts'
import type { BrowserUseRequest } from '#shared/game/browser-use.ts'
import { isBrowserMenuLabels } from '#shared/game/browser.ts'
import { validRouteId } from '../../bridge/bridge-host.ts'
import type { WebTabs } from '../../platform/web-tab.ts'
import type { Shell } from '../../shell.ts'
import { handleForProject, requireId, requirePreviewLayout } from '../game-handlers.ts'
import type { GameService } from '../index.ts'
import { DesktopBrowserDriver } from './browser-driver.ts'
import { BrowserViews } from './browser-views.ts'

const INVALID_ATTACHMENT = 'Invalid browser attachment'
const INVALID_TAB = 'Invalid browser tab'
/**
 * A longer list is refused whole. A shorter one may still exceed the limit for live tabs, and is
 * cut when the project is restored.
 */
const MAX_SAVED_TABS = 100
const MAX_TITLE_LENGTH = 500

export function browserService(shell: Shell, webTabs: WebTabs): GameService {
  const { mainWindow } = shell
  const views = new BrowserViews({
    webTabs,
    os: shell.platform.os,
    onState: (state) => mainWindow.send('brivalto:browser-state', state),
    onCommand: (projectId, command) => mainWindow.send('brivalto:browser-command', projectId, command),
    onScreen: (tabId, message) => mainWindow.send('brivalto:browser-screen', tabId, message),
    openExternal: shell.openInBrowser,
  })
  const driver = new DesktopBrowserDriver(views, (projectId) => {
    // The command follows once the window is shown. Nobody waits for it, hence `void`.
    void mainWindow.show().then(() => mainWindow.send('brivalto:browser-command', projectId, 'reveal'))
  })
  panelHandlers(shell, views)
  tabHandlers(shell, views)
  if (webTabs.needsScreen) {
    // Pointer and key events go on to the DevTools protocol, which checks their fields.
    handleForProject(shell.bridge, 'brivalto:browser-input', (projectId, tabId, input) =>
      views.receive(projectId, requireId(tabId, INVALID_TAB), input as ScreenInput),
    )
  }

  const dispose = () => views.dispose()
  return {
    handleBrowserRequest: (request, signal) => driver.request(request as BrowserUseRequest, signal),
    mainWindowPlaced: () => views.synchronize(),
    mainDocumentChanged: dispose,
    mainPageGone: dispose,
    mainWindowClosed: dispose,
    close() {
      // The driver works on the views, so it closes before they do.
      driver.close()
      dispose()
    },
  }
}

function panelHandlers({ bridge, mainWindow }: Shell, views: BrowserViews) {
  const attachment = (id: unknown) => requireId(id, INVALID_ATTACHMENT)
  handleForProject(bridge, 'brivalto:attach-browser', (projectId, id, layout, saved, labels) => {
    const window = mainWindow.current
    if (!window) throw new Error('Invalid game player source')
    if (!validRouteId(id) || !isBrowserMenuLabels(labels)) throw new Error(INVALID_ATTACHMENT)
    // The layout and the saved tabs are checked before `attach` runs, so a refused call leaves the
    // current attachment as it was.
    return views.attach(
      projectId,
      { id, window, layout: requirePreviewLayout(layout), labels },
      requireSavedBrowser(saved),
    )
  })
  handleForProject(bridge, 'brivalto:layout-browser', (projectId, id, layout) =>
    views.layout(projectId, attachment(id), requirePreviewLayout(layout)),
  )
  handleForProject(bridge, 'brivalto:browser-ready', (projectId, id) =>
    views.ready(projectId, attachment(id)),
  )
  handleForProject(bridge, 'brivalto:detach-browser', (projectId, id) =>
    views.detach(projectId, attachment(id)),
  )
  handleForProject(bridge, 'brivalto:capture-browser', (projectId) => views.capture(projectId))
  // Registered directly because it takes no project: the data is cleared for all of them.
  bridge.handle('brivalto:clear-browser-data', 'Invalid browser data source', () => views.clearData())
}

function tabHandlers({ bridge }: Shell, views: BrowserViews) {
  // Without an address this opens a blank tab.
  handleForProject(bridge, 'brivalto:browser-open', (projectId, url = '') =>
    views.open(projectId, requireAddress(url)),
  )
  handleForProject(bridge, 'brivalto:browser-tab', (projectId, id, action, value) => {
    const tabId = requireId(id, INVALID_TAB)
    if (action === 'navigate') return views.navigate(projectId, tabId, requireAddress(value))
    // For a reload, a value of `true` means stop loading instead.
    if (action === 'reload') return views.reload(projectId, tabId, value === true)
    // The names are spelled out because `action` then picks a method of `views`; no other method
    // can be reached this way.
    if (action === 'select' || action === 'close' || action === 'back' || action === 'forward')
      return views[action](projectId, tabId)
    throw new Error('Invalid browser action')
  })
}

/**
 * Checks the type only. Whether it is a web address is decided in `BrowserViews`, which lets an
 * empty one through for a new tab.
 */
function requireAddress(value: unknown) {
  if (typeof value !== 'string') throw new Error('Invalid browser address')
  return value
}

/** Drops the tabs that can't be used. */
function requireSavedBrowser(value: unknown): SavedBrowserTabs {
  const { tabs, active } = asRecord(value)
  if (!Array.isArray(tabs) || tabs.length > MAX_SAVED_TABS) throw new Error('Invalid browser tabs')
  const usable = tabs.map(asRecord).flatMap(({ id, url, title }) => {
    const hasAddress = typeof url === 'string' && (url === '' || isBrowserUrl(url))
    // One unusable tab is left out without failing the rest. A blank address is usable, and a long
    // title is shortened.
    return validRouteId(id) && hasAddress && typeof title === 'string'
      ? [{ id, url, title: title.slice(0, MAX_TITLE_LENGTH) }]
      : []
  })
  // May name a tab that was just dropped; the first remaining tab is then selected.
  return { tabs: usable, active: typeof active === 'string' ? active : undefined }
}
