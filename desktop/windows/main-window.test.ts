/*
 * Checks the main window's navigation and popup rules, its menus and its zoom keys by calling the
 * page's hooks and emitting its events directly. `world` collects what the shell asked of the
 * system, such as the links it opened and the last menu it showed.
 */
import { expect, test } from 'vitest'
import { startMemoryShell } from '../../tests/support/memory-shell.ts'
import type { MenuItem } from '../platform/index.ts'
import { applicationMenuTemplate } from './menus.ts'

const outline = (items: MenuItem[] = []) => items.map((item) => item.label ?? item.role ?? '-').join(' ')

test('embeds stay on their site and plugin pages in their plugin, also after a restart', async () => {
  const { window, bridge, world } = await startMemoryShell('linux')
  const { page } = window
  await bridge.allowLibraryEmbed('https://art.test/page')
  // The plugin rows use the address of the restarted service, which the rule must follow in a
  // window that was wired before the restart.
  const plugin = `${(await bridge.runtimeService.restart()).runtime!.pluginUiUrl}/a/b/1.0.0`
  // The third row is a frame still on `about:blank` whose navigation started for art.test, so the
  // redirect is refused. The last only appends `1` to the plugin's path, which a plain prefix test
  // would let through.
  const cases: [from: string, url: string, allowed: boolean, startedWith?: string][] = [
    ['https://art.test/a', 'https://art.test/b', true],
    ['https://art.test/a', 'https://else.test/', false],
    ['about:blank', 'https://else.test/', false, 'https://art.test/a'],
    ['https://free.test/', 'https://else.test/', true],
    [`${plugin}/index.html`, `${plugin}/more.html`, true],
    [`${plugin}/index.html`, `${plugin}1/index.html`, false],
  ]
  for (const [from, url, allowed, startedWith] of cases) {
    expect([from, url, page.allowsNavigation({ from, url, startedWith, isMainFrame: false })]).toEqual([
      from,
      url,
      allowed,
    ])
  }
  const leads = (end: string) =>
    page.allowsNavigation({ from: page.url, url: page.url + end, isMainFrame: true })
  // Only the fragment may change on the main page; a different query counts as leaving it.
  expect([leads('#/projects'), leads('?a')]).toEqual([true, false])

  const opens = (url: string, frameName = '') => page.decidePopup({ url, frameName }) !== undefined
  const signIn = 'http://127.0.0.1:1/v1/game-auth/start'
  expect([opens(signIn, 'brivalto-sign-in'), opens('ftp://a.test/'), opens('mailto:a@b.test')]).toEqual([
    true,
    false,
    false,
  ])
  // The ftp link opens no popup and leaves no entry, so it was dropped and not passed to the
  // system.
  expect(world.done).toEqual(['link mailto:a@b.test'])
})

test('menus carry the interface’s labels, and the zoom keys work in both forms', async () => {
  const { window, bridge, world } = await startMemoryShell('linux')
  await bridge.windowMenu.setLabels({ file: '文件', selectall: '全选' })
  expect(outline(world.menu)).toBe('文件 editMenu viewMenu windowMenu')
  expect(outline(applicationMenuTemplate({}, 'darwin')[2]?.submenu)).toBe(
    'undo redo - cut copy paste pasteAndMatchStyle delete selectAll - Substitutions Speech',
  )

  const editFlags = { canCut: false, canCopy: false, canPaste: true, canSelectAll: true }
  window.page.emit('context-menu', {
    linkURL: 'mailto:a@b.test',
    isEditable: true,
    selectionText: '',
    editFlags,
  })
  expect(outline(world.menu)).toBe('Open Link Copy Link - cut copy paste - 全选')
  window.page.emit('context-menu', { linkURL: 'file:///a', isEditable: false, selectionText: 'a', editFlags })
  expect(outline(world.menu)).toBe('copy')

  for (const [key, alt] of [
    ['=', false],
    ['+', false],
    ['-', true],
  ] as const) {
    window.page.emit(
      'key-down',
      { key, isAutoRepeat: false, alt, control: true, meta: false, shift: false },
      () => {},
    )
  }
  // The level is read once, after the three presses, so 1 is their combined result.
  expect(window.page.zoomLevel).toBe(1)
})
