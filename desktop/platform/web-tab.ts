import type { EventEmitter } from 'node:events'
import type { ScreenInput, ScreenMessage } from '#shared/desktop/browser-screen.ts'
import type { MenuItem } from './index.ts'
import type { ContextClick, KeyPress, Page, View, Window } from './window.ts'

/** The pages of the Browser panel. They share one storage on disk, which no other page can reach. */
export interface WebTabs {
  /** The interface draws the pages, from their "screen" messages. */
  needsScreen: boolean
  /** An empty white page. Its downloads go to the downloads folder. */
  create(window: Window, rules: WebTabRules): WebTab
  /** Site data, cache and HTTP sign-ins. Reload the tabs afterwards. */
  clearData(): Promise<void>
}

/** They hold for the tab and for its popups. */
export interface WebTabRules {
  /** Asked for the top frame. */
  allowsNavigation(url: string, isRedirect: boolean): boolean
  /** Asked for a window with features of its own, as a sign-in opens. A popup gets no popups. */
  allowsPopup(url: string): boolean
  popupOpened(popup: Page): void
  /** Every other request for a window or tab, which the platform has refused. */
  openLink(url: string): void
}

/** No operation fails: what goes wrong is told by an event. A hidden tab is muted where the platform can do that. */
export interface WebTab
  extends EventEmitter<WebTabEvents>, Pick<View, 'moveTo' | 'setBounds' | 'setVisible'> {
  /** True from the call of `load` on. */
  readonly isLoading: boolean
  readonly canGoBack: boolean
  readonly canGoForward: boolean
  page(): Promise<Page>
  load(url: string): void
  /** Does nothing at the end of the history. */
  go(offset: -1 | 1): void
  reload(): void
  stop(): void
  showMenu(items: MenuItem[]): void
  copyText(text: string): void
  /** Opens the developer tools on the element of the last context menu. */
  inspect?: () => void
  /** Only with `needsScreen`. */
  receive?(input: ScreenInput): Promise<void>
  /** Without running the page's unload handlers. */
  destroy(): void
}

export interface WebTabEvents {
  'loading-started': []
  /** Loading stopped, or the history changed. */
  changed: []
  /** The top frame has a new address, also within one document. */
  navigated: [url: string]
  title: [title: string]
  icons: [urls: string[]]
  /** The top frame failed to load. A cancelled navigation is no failure. */
  'load-failed': [failure: { description: string; code?: number; url?: string }]
  'process-gone': []
  'fullscreen-changed': [isFullscreen: boolean]
  /** The person pressed a key or a button in the tab or in one of its popups. */
  pressed: []
  /** Before the page gets the key. */
  'key-down': [key: KeyPress, preventDefault: () => void]
  'context-menu': [click: Omit<ContextClick, 'editFlags'>]
  screen: [message: ScreenMessage]
}
