/*
 * Keeps the tabs of each project whose panel is attached, and the native view behind a tab once it
 * has been selected with an address. Opening, selecting, navigating and closing all end in
 * `#show`, which creates the selected tab's view if it has none, places the views and reports the
 * state through `onState`. Events from a view take the same path through `update`. The order is
 * `attach`, `ready`, any number of `layout` calls, then `detach`; before `ready`, no view is
 * visible.
 */
import { randomUUID } from 'node:crypto'
import { isBrowserUrl } from '#shared/core/browser-url.ts'
import type {
  BrowserCommand,
  BrowserMenuLabels,
  BrowserState,
  NativeViewLayout,
  SavedBrowserTabs,
} from '#shared/desktop/bridge.ts'
import type { PageDialog, ScreenInput, ScreenMessage } from '#shared/desktop/browser-screen.ts'
import { BROWSER_MAX_TABS } from '#shared/game/browser.ts'
import type { WebTab, WebTabRules, WebTabs } from '../../platform/web-tab.ts'
import type { Page, Window } from '../../platform/window.ts'
import { boundsWithin } from '../../windows/bounds.ts'
import { installZoomShortcuts } from '../../windows/menus.ts'
import { pressedLinks } from '../game-window.ts'
import { browserKey, type BrowserKey } from './browser-keys.ts'
import { pageMenu } from './context-menu.ts'

interface Needs {
  webTabs: WebTabs
  os: NodeJS.Platform
  onState(state: BrowserState): void
  onCommand(projectId: string, command: BrowserCommand): void
  onScreen(tabId: string, message: ScreenMessage): void
  openExternal(url: string): void
}

/** One mounting of a project's panel. */
interface Attachment {
  /**
   * `layout`, `ready` and `detach` must name this id, so late calls from an earlier mounting do
   * nothing once a newer one has taken over.
   */
  id: string
  window: Window
  layout: NativeViewLayout
  labels: BrowserMenuLabels
}

interface Tab {
  id: string
  /** Empty for a blank tab. */
  url: string
  title: string
  /** Created when the tab is first selected with an address. */
  view?: WebTab
  /**
   * Written by `place` alone, so it tells what the last placement decided.
   */
  isShown?: boolean
  isFullscreen?: boolean
  favicon?: string
  /**
   * While this is set, `place` hides the view, except in full screen.
   */
  error?: string
  /** Only on a platform whose pages the interface draws. */
  dialog?: PageDialog
  /** The tab whose link opened this one, and the selection's revision then. */
  openedBy?: { id: string; revision: number }
}

interface Project {
  id: string
  tabs: Tab[]
  active: Tab | undefined
  /**
   * Windows opened by pages. They count towards the tab limit and are destroyed with the project.
   */
  popups: Set<Page>
  selectionRevision: number
  attachment: Attachment & { isReady?: boolean }
}

/** The live tabs of every project whose Browser panel is attached. */
export class BrowserViews {
  #needs: Needs
  #projects = new Map<string, Project>()

  constructor(needs: Needs) {
    this.#needs = needs
  }

  attached(projectId: string): boolean {
    const attachment = this.#projects.get(projectId)?.attachment
    return attachment?.isReady === true && !attachment.window.page.isClosed
  }

  pageVisible(projectId: string, tabId: string): boolean {
    const active = this.#projects.get(projectId)?.active
    return active?.id === tabId && active.isShown === true
  }

  /** The dialog that waits for the person, and blocks the page until then. */
  dialog(projectId: string, tabId: string): PageDialog | undefined {
    return this.#projects.get(projectId)?.tabs.find(({ id }) => id === tabId)?.dialog
  }

  /** Rises whenever another tab becomes the selected one. */
  selectionRevision(projectId: string): number | undefined {
    return this.#projects.get(projectId)?.selectionRevision
  }

  /** The selected tab, when a link of this one has opened it and nobody has selected another since. */
  openedBy(projectId: string, tabId: string): string | undefined {
    // Without a project or an opener, `id` is undefined and equals no tab's id. Say a link in tab
    // a opened b at revision 4: selecting c and then b again raises it to 6, so b no longer counts
    // as opened by a.
    const { active, selectionRevision } = this.#projects.get(projectId) ?? {}
    const { id, revision } = active?.openedBy ?? {}
    return id === tabId && revision === selectionRevision ? active?.id : undefined
  }

  state(projectId: string): BrowserState {
    const project = this.#projects.get(projectId)
    const tabs = (project?.tabs ?? []).map(({ id, url, title, view, favicon, error }) => ({
      id,
      url,
      title,
      loading: view?.isLoading ?? false,
      canGoBack: view?.canGoBack ?? false,
      canGoForward: view?.canGoForward ?? false,
      favicon,
      error,
    }))
    return { projectId, tabs, active: project?.active?.id }
  }

  async page(projectId: string, tabId: string): Promise<Page> {
    // A blank tab, or one not selected yet, has no view, and ends in the same error as a closed
    // page.
    const page = await this.#tab(projectId, tabId).view?.page()
    if (!page || page.isClosed) throw new Error('This tab has no page')
    return page
  }

  /** A project that has live tabs keeps them, and `saved` is ignored. */
  attach(projectId: string, attachment: Attachment, saved: SavedBrowserTabs): BrowserState {
    const project = this.#projects.get(projectId) ?? restore(projectId, attachment, saved)
    // Replaced for a live project too: its views then move to the new window, and the old
    // attachment's id stops matching.
    project.attachment = attachment
    this.#projects.set(projectId, project)
    this.#show(project)
    return this.state(projectId)
  }

  layout(projectId: string, attachmentId: string, layout: NativeViewLayout) {
    const project = this.#attachedAs(projectId, attachmentId)
    if (!project) return
    project.attachment.layout = layout
    place(project)
  }

  ready(projectId: string, attachmentId: string) {
    const project = this.#attachedAs(projectId, attachmentId)
    if (!project) return
    project.attachment.isReady = true
    place(project)
  }

  detach(projectId: string, attachmentId: string) {
    const project = this.#attachedAs(projectId, attachmentId)
    if (!project) return
    // Removed from the map before anything closes, because `#hasRoom` and `popupOpened` look there
    // to refuse whatever still arrives for this project.
    this.#projects.delete(projectId)
    project.tabs.forEach(closeView)
    // A popup's `closed` listener may delete it from this set during the loop, which a Set's
    // iteration allows.
    for (const popup of project.popups) popup.destroy()
  }

  dispose() {
    for (const { id, attachment } of this.#projects.values()) this.detach(id, attachment.id)
  }

  /**
   * Applies the stored layouts again, since a window's size, zoom and presence on screen are read
   * afresh at each placement.
   */
  synchronize() {
    this.#projects.forEach(place)
  }

  async capture(projectId: string) {
    const view = this.#projects.get(projectId)?.active?.view
    if (!view) throw new Error('No page is open.')
    return await (await view.page()).captureJpeg(85)
  }

  open(projectId: string, url = ''): BrowserState {
    if (url) requireWebAddress(url)
    const project = this.#project(projectId)
    if (!this.#hasRoom(project)) throw new Error(`A project can have at most ${BROWSER_MAX_TABS} tabs.`)
    const tab = { id: randomUUID(), url, title: '' }
    project.tabs.push(tab)
    this.#select(project, tab)
    return this.state(projectId)
  }

  navigate(projectId: string, tabId: string, url: string) {
    requireWebAddress(url)
    const tab = this.#tab(projectId, tabId)
    // The address is stored first: a selected tab without a view gets one in `#show`, which loads
    // `tab.url`. An unselected one loads it when it is selected.
    Object.assign(tab, { url, error: undefined })
    tab.view?.load(url)
    this.#show(this.#project(projectId))
  }

  select(projectId: string, tabId: string) {
    this.#select(this.#project(projectId), this.#tab(projectId, tabId))
  }

  close(projectId: string, tabId: string) {
    const project = this.#project(projectId)
    const { tabs, active } = project
    const index = tabs.findIndex(({ id }) => id === tabId)
    // Closing a tab that is already gone does nothing, where the other tab methods throw.
    if (index === -1) return
    closeView(tabs.splice(index, 1)[0]!)
    // After the splice, `index` points at the right neighbour. Closing b in [a, b, c] selects c;
    // closing c in [a, c] finds nothing at 1 and falls back to a. Closing an unselected tab passes
    // `active` through, so the revision stays.
    this.#select(project, active?.id === tabId ? (tabs[index] ?? tabs[index - 1]) : active)
  }

  back(projectId: string, tabId: string) {
    this.#tab(projectId, tabId).view?.go(-1)
  }

  forward(projectId: string, tabId: string) {
    this.#tab(projectId, tabId).view?.go(1)
  }

  reload(projectId: string, tabId: string, stop = false) {
    const tab = this.#tab(projectId, tabId)
    if (stop) return tab.view?.stop()
    tab.error = undefined
    tab.view?.reload()
  }

  /** The person's input, on a platform whose pages the interface draws. */
  async receive(projectId: string, tabId: string, input: ScreenInput) {
    await this.#tab(projectId, tabId).view?.receive?.(input)
  }

  async clearData() {
    try {
      await this.#needs.webTabs.clearData()
    } finally {
      // The pages reload even when clearing fails, and the caller still gets that error.
      for (const { id, tabs } of this.#projects.values()) for (const tab of tabs) this.reload(id, tab.id)
    }
  }

  #project(projectId: string) {
    const project = this.#projects.get(projectId)
    if (!project) throw new Error("The browser isn't open in this project.")
    return project
  }

  #tab(projectId: string, tabId: string) {
    const tab = this.#project(projectId).tabs.find(({ id }) => id === tabId)
    if (!tab) throw new Error('That tab is closed.')
    return tab
  }

  #attachedAs(projectId: string, attachmentId: string) {
    const project = this.#projects.get(projectId)
    return project?.attachment.id === attachmentId ? project : undefined
  }

  #hasRoom(project: Project) {
    // Compares the object and not just the id: a project that was detached and attached again is a
    // new object, and callbacks of the old one must not add tabs to it.
    return (
      this.#projects.get(project.id) === project &&
      project.tabs.length + project.popups.size < BROWSER_MAX_TABS
    )
  }

  #select(project: Project, tab: Tab | undefined) {
    // Selecting the current tab again leaves the revision alone, so `openedBy` stays valid.
    if (project.active !== tab) project.selectionRevision++
    project.active = tab
    this.#show(project)
  }

  #show(project: Project) {
    const { active } = project
    // A view is kept when its tab loses the selection, so coming back doesn't load the page again.
    if (active?.url && !active.view) this.#createView(project, active)
    place(project)
    this.#needs.onState(this.state(project.id))
  }

  #createView(project: Project, tab: Tab) {
    const { webTabs, os } = this.#needs
    const mail = pressedLinks((url) => this.#needs.openExternal(url))
    const rules = this.#rules(project, tab, mail.open)
    // Stored on the tab at once, because an event that reaches `#show` while `tab.view` is empty
    // would create a second view.
    const view = (tab.view = webTabs.create(project.attachment.window, rules))
    const update = (change?: Partial<Tab>) => {
      Object.assign(tab, change)
      this.#show(project)
    }
    view.on('pressed', mail.pressed)
    view.on('loading-started', () => update({ error: undefined }))
    view.on('changed', update)
    view.on('navigated', (url) => update({ url }))
    view.on('title', (title) => update({ title }))
    // A page whose icons include no web address clears the previous favicon.
    view.on('icons', (urls) => update({ favicon: urls.find(isBrowserUrl) }))
    // An empty description falls back to the code, and an empty address keeps the tab's own.
    view.on('load-failed', ({ description, code, url }) =>
      update({ error: description || `The page didn't load (${code}).`, url: url || tab.url }),
    )
    // Full screen has to end here as well, since `place` would otherwise keep the dead page over
    // the interface in spite of the error.
    view.on('process-gone', () =>
      update({ error: 'The page stopped. Reload it to try again.', isFullscreen: false }),
    )
    view.on('fullscreen-changed', (isFullscreen) => update({ isFullscreen }))
    view.on('screen', (message) => {
      if (message.type === 'status') tab.dialog = message.dialog
      this.#needs.onScreen(tab.id, message)
    })
    const openLink = (url: string) => {
      mail.pressed() // in the menu, where the page doesn't hear it
      rules.openLink(url)
    }
    view.on('context-menu', (click) =>
      view.showMenu(pageMenu(view, click, { labels: project.attachment.labels, openLink })),
    )
    // Only a browser shortcut is taken from the page; other keys go on to it.
    view.on('key-down', (press, preventDefault) => {
      const key = browserKey(press, os)
      if (!key) return
      preventDefault()
      this.#runKey(project.id, tab.id, key)
    })
    // Loading starts after the listeners are in place, so they hear its first events.
    view.load(tab.url)
    view.page().then(
      (page) => installZoomShortcuts(page, os),
      () => {},
    ) // a page that can't open is a failed load
  }

  #runKey(projectId: string, tabId: string, key: BrowserKey) {
    // The interface carries out these two. The remaining keys are named like the methods that
    // handle them, except `close-tab`.
    if (key === 'focus-address' || key === 'new-tab') this.#needs.onCommand(projectId, key)
    else this[key === 'close-tab' ? 'close' : key](projectId, tabId)
  }

  #rules(project: Project, tab: Tab, openExternal: (url: string) => void): WebTabRules {
    const handToSystem = (url: string) => {
      if (/^(mailto|tel):/i.test(url)) openExternal(url)
    }
    return {
      allowsNavigation(url, isRedirect) {
        // An address reached by a redirect isn't handed to the system.
        if (!isRedirect) handToSystem(url)
        return isBrowserUrl(url)
      },
      allowsPopup: (url) => isBrowserUrl(url) && this.#hasRoom(project),
      popupOpened: (popup) => {
        // The project may have been detached while the popup was opening, and then nothing else
        // would close it.
        if (this.#projects.get(project.id) !== project) return popup.destroy()
        project.popups.add(popup.once('closed', () => project.popups.delete(popup)))
        installZoomShortcuts(popup, this.#needs.os)
      },
      openLink: (url) => {
        handToSystem(url)
        if (!isBrowserUrl(url) || !this.#hasRoom(project)) return
        this.open(project.id, url)
        // `open` has already selected the new tab and raised the revision, so both are read after
        // it.
        project.active!.openedBy = { id: tab.id, revision: project.selectionRevision }
      },
    }
  }
}

/**
 * Copies the saved tabs, because live tabs are changed in place. If the saved selection was cut
 * off by the limit or never existed, the first tab is selected.
 */
function restore(id: string, attachment: Attachment, saved: SavedBrowserTabs): Project {
  const tabs = saved.tabs.slice(0, BROWSER_MAX_TABS).map((tab) => ({ ...tab }))
  const active = tabs.find((tab) => tab.id === saved.active) ?? tabs[0]
  return { id, tabs, active, popups: new Set(), selectionRevision: 0, attachment }
}

function place({ tabs, active, attachment: { window, layout, isReady } }: Project) {
  for (const tab of tabs) {
    const surface = tab.view?.moveTo(window.page.isClosed ? undefined : window)
    // Starts as hidden for each tab, so only the selected one in a ready panel can become visible.
    tab.isShown = false
    if (surface && isReady && tab === active) {
      const { bounds, visible } = layout
      // An empty rectangle counts as hidden. Full screen overrides this whole check, but not
      // `isOnScreen`.
      const fitsPanel = visible && bounds.width > 0 && bounds.height > 0 && !tab.error
      tab.view?.setBounds(
        tab.isFullscreen
          ? { x: 0, y: 0, ...surface.size }
          : boundsWithin(bounds, surface.zoomFactor, surface.size),
      )
      tab.isShown = surface.isOnScreen && (tab.isFullscreen || fitsPanel)
    }
    tab.view?.setVisible(tab.isShown)
  }
}

/**
 * Listeners go first, so that nothing the view emits while closing reaches `update` and reports
 * state for a tab that is gone.
 */
function closeView({ view }: Tab) {
  view?.removeAllListeners()
  view?.moveTo(undefined)
  view?.destroy()
}

function requireWebAddress(url: string) {
  if (!isBrowserUrl(url)) throw new Error('The browser opens web pages only.')
}
