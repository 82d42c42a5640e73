/*
 * Checks the tab handling, the agent's driver and the shortcuts without a real window.
 * `attachPanel` attaches one project named `game` and marks it ready, with a `FakeTab` behind each
 * view that gets created. A test then plays the interface by calling `views`, or the page by
 * emitting events on a fake and calling its `rules`.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import type { BrowserMenuLabels, WindowArea } from '#shared/desktop/bridge.ts'
import { MemoryPage, MemoryWindow } from '../../platform/memory.ts'
import type { WebTab, WebTabEvents, WebTabRules } from '../../platform/web-tab.ts'
import { DesktopBrowserDriver } from './browser-driver.ts'
import { browserKey } from './browser-keys.ts'
import { BrowserViews } from './browser-views.ts'

const url = 'https://example.com/'
const layout = { bounds: { x: 100, y: 50, width: 400, height: 300 }, visible: true }

/** A native view in a window that is zoomed to 125%. */
class FakeTab extends EventEmitter<WebTabEvents> {
  readonly content = new MemoryPage()
  rules!: WebTabRules
  bounds: WindowArea | undefined
  isVisible = false
  page = async () => this.content
  /**
   * Ignores its argument, so the surface stays on screen whichever window is passed.
   */
  moveTo = () => ({ size: { width: 600, height: 800 }, zoomFactor: 1.25, isOnScreen: true })
  setBounds = (bounds: WindowArea) => (this.bounds = bounds)
  setVisible = (visible: boolean) => (this.isVisible = visible)
  /**
   * Emits nothing: a load starts, ends or fails only when a test says so.
   */
  load() {}
  /**
   * Closing the content lets a test see from `isClosed` that the view was destroyed.
   */
  destroy = () => this.content.destroy()
}

function attachPanel(ids: string[], active?: string) {
  const created: FakeTab[] = []
  const create = (_window: unknown, rules: WebTabRules) => {
    // Filled in the order views are created, not in tab order, so the first entry belongs to the
    // tab selected at the start.
    created.push(Object.assign(new FakeTab(), { rules }))
    return created.at(-1) as unknown as WebTab
  }
  const ignore = () => {}
  const opened: string[] = []
  const webTabs = { needsScreen: false, create, clearData: async () => {} }
  const views = new BrowserViews({
    webTabs,
    os: 'linux',
    onState: ignore,
    onCommand: ignore,
    onScreen: ignore,
    openExternal: (address) => opened.push(address),
  })
  const attachment = {
    id: 'first',
    window: new MemoryWindow({ width: 600, height: 800 }),
    layout,
    labels: {} as BrowserMenuLabels,
  }
  views.attach('game', attachment, { tabs: ids.map((id) => ({ id, url, title: '' })), active })
  views.ready('game', 'first')
  return { views, created, attachment, opened }
}

test('only the selected tab gets a page, and closing it selects its right neighbour, then its left', () => {
  const { views, created } = attachPanel(['a', 'b', 'c'], 'b')
  expect(created).toHaveLength(1)
  views.select('game', 'b')
  // Selecting the tab that is already selected doesn't count as a change.
  expect(views.selectionRevision('game')).toBe(0)
  const selected = ['b', 'c', 'a'].map((id) => {
    views.close('game', id)
    return views.state('game').active
  })
  expect(selected).toEqual(['c', 'a', undefined])
  // Each neighbour got a view when it became selected, which makes three in all.
  expect(created.map(({ content }) => content.isClosed)).toEqual([true, true, true])
})

test('a new attachment keeps the live tabs, and the old one can no longer detach them', () => {
  // No saved tab is called `gone`, so the first one is selected.
  const { views, created, attachment } = attachPanel(['a'], 'gone')
  // The empty list has no effect, because the project still has live tabs.
  views.attach('game', { ...attachment, id: 'second' }, { tabs: [] })
  views.detach('game', 'first')
  expect(views.state('game').active).toBe('a')
  views.detach('game', 'second')
  expect(created[0]!.content.isClosed).toBe(true)
  expect(() => views.open('game')).toThrow("The browser isn't open in this project.")
})

test('a view follows the zoom, fills the window in full screen, and hides behind a failure', () => {
  const view = attachPanel(['a']).created[0]!
  // At 125%, x is 100 × 1.25 = 125 and y is 62.5, rounded to 63. The width of 500 is cut to the
  // 600 − 125 = 475 left in the window, and the height of 375 fits.
  expect(view).toMatchObject({ isVisible: true, bounds: { x: 125, y: 63, width: 475, height: 375 } })
  view.emit('fullscreen-changed', true)
  expect(view.bounds).toEqual({ x: 0, y: 0, width: 600, height: 800 })
  // The view hides although it was in full screen, since this event ends that too.
  view.emit('process-gone')
  expect(view.isVisible).toBe(false)
  view.emit('loading-started')
  expect(view.isVisible).toBe(true)
})

test('a popup counts as a tab', () => {
  const { views, created } = attachPanel(Array.from({ length: 19 }, (_, index) => `tab-${index}`))
  const { rules } = created[0]!
  const popup = new MemoryPage()
  // With 19 tabs, the popup takes the last of 20 places. The link is then dropped silently, while
  // `open` throws.
  rules.popupOpened(popup)
  rules.openLink(url)
  expect(rules.allowsPopup(url)).toBe(false)
  expect(() => views.open('game')).toThrow('A project can have at most 20 tabs.')
  popup.destroy()
  expect(views.open('game').tabs).toHaveLength(20)
})

test('a page opens the mail program once for a press', () => {
  const { created, opened } = attachPanel(['a'])
  const { rules } = created[0]!
  const mail = () => {
    rules.allowsNavigation('mailto:a@b.test', false)
    rules.openLink('tel:1')
  }
  // No press has happened yet, so neither address is opened.
  mail()
  expect(opened).toEqual([])
  created[0]!.emit('pressed')
  // One press pays for one address: `mailto:` uses it up and `tel:` is dropped.
  mail()
  expect(opened).toEqual(['mailto:a@b.test'])
})

test('a cancel frees a request whose page hangs, and releases its key; a second agent must wait', async () => {
  const { views, created } = attachPanel(['a'])
  const driver = new DesktopBrowserDriver(views, () => {})
  const cancel = new AbortController()
  const sent: string[] = []
  // `keyDown` never settles, like a page that hangs, while other events are answered at once.
  created[0]!.content.devtools.send = ((_method: string, { type }: { type: string }) => {
    sent.push(type)
    return type === 'keyDown' ? new Promise(() => {}) : Promise.resolve()
  }) as never
  const acting = driver.request(
    { projectId: 'game', operation: 'act', tabId: 'a', actions: [{ type: 'press', key: 'w' }] },
    cancel.signal,
  )
  const list = () => driver.request({ projectId: 'game', operation: 'tabs' }, new AbortController().signal)
  await expect(list()).rejects.toThrow("Another agent is using this project's browser")
  // Waits until the key is down; a cancel before that would have no key to release.
  await expect.poll(() => sent).toEqual(['keyDown'])
  cancel.abort(new Error('Stopped'))
  await expect(acting).rejects.toThrow('Stopped')
  expect(sent).toEqual(['keyDown', 'keyUp'])
  expect((await list()).state.active).toBe('a')
})

// Shift doesn't stop F5, but it leaves Control+T to the page. On macOS, Meta is the command key,
// so Control+R isn't a shortcut there.
test.each([
  ['linux', { key: 'F5', shift: true }, 'reload'],
  ['linux', { key: 'ArrowLeft', alt: true }, 'back'],
  ['linux', { key: 'T', control: true, shift: true }, undefined],
  ['darwin', { key: 'ArrowLeft', alt: true }, undefined],
  ['darwin', { key: 'r', control: true }, undefined],
  ['darwin', { key: 'L', meta: true }, 'focus-address'],
] as const)('on %s, %j is %s', (os, press, command) => {
  expect(
    browserKey({ isAutoRepeat: false, control: false, meta: false, alt: false, shift: false, ...press }, os),
  ).toBe(command)
})
