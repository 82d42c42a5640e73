import { execFileSync } from 'node:child_process'
import { readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { openCanvasWindow } from '../../support/canvas-window.ts'
import { solidImage } from '../../support/media/sample-media.ts'
import { openProjectWindow, showPanel } from '../../support/project-window.ts'

const app = sharedInterface()

const row = (page: Page, name: string) => page.getByRole('treeitem', { name, exact: true })
const selectedRow = (page: Page, name: string) =>
  page.getByRole('treeitem', { name, exact: true, selected: true }).waitFor()
const shows = (page: Page, text: string) => page.locator('.code-content').getByText(text).first().waitFor()

const script = (speed: number) =>
  Array.from({ length: 200 }, (_, line) => (line % 40 === 39 ? '' : `const speed${line} = ${speed}`)).join(
    '\n',
  ) + '// end'
const write = (speed: number) => ({
  calls: [{ name: 'write', args: { path: 'src/game/main.js', content: `${script(speed)}\n` } }],
})

test('a link in an answer opens its file, which follows the next turn and its undo', async () => {
  const { page, prompt, errors } = await openProjectWindow(app, {
    files: {
      'index.html': '<script src="build/library.js"></script>',
      'build/library.js': 'const own = true',
      'dist/built.js': 'const built = true',
    },
    steps: [
      write(111),
      {
        text: 'See [main](src/game/main.js), [library](build/library.js), [built](dist/built.js) and [lost](no/such.js).',
      },
      write(222),
      { text: 'Faster now.' },
    ],
    page: { permissions: ['clipboard-read', 'clipboard-write'] },
  })
  const say = async (text: string) => {
    await prompt.fill(text)
    await prompt.press('Enter')
  }
  const link = (name: string) => page.locator('.turn .markdown-content').getByText(name, { exact: true })
  await say('Make a game')
  await link('built').click()
  await shows(page, 'built = true')
  await row(page, 'index.html').waitFor()
  await link('lost').click()
  await shows(page, 'File not found')
  await link('library').click()
  await selectedRow(page, 'library.js')

  await link('main').click()
  await selectedRow(page, 'main.js')
  const text = page.locator('.code-text')
  await text.locator('.code-keyword').first().waitFor()
  await text.press('Control+a')
  await text.press('Control+c')
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(script(111))
  await text.click()

  await text.evaluate((element) => (element.scrollTop = 1500))
  await say('Faster')
  await shows(page, '222')
  expect(await text.evaluate((element) => element.scrollTop)).toBe(1500)
  expect(await accessibilityProblems(page, '.code-view')).toEqual([])
  await page.locator('.turn-changes').last().getByRole('button', { name: 'Undo' }).click()
  await shows(page, '111')
  expect(errors.filter((error) => !error.startsWith('Failed to load resource'))).toEqual([])
})

test('files are created, renamed and deleted on disk, and the tree works by keyboard', async () => {
  const odd = `a#b%20c?${'x'.repeat(243)}.txt`
  const { page, workspacePath } = await openProjectWindow(app, {
    files: {
      '.env': 'hidden',
      'ABOUT.md': '# Leap\n<script>document.title = "ran"</script>\n\n[odd](constructor/__proto__.txt)',
      'constructor/__proto__.txt': 'prototype',
      [`constructor/${odd}`]: 'odd name',
      'src/hero.png': await solidImage(64, 64).png().toBuffer(),
      'src/save.bin': new Uint8Array([0, 1]),
      'src/long.js': `"${'x'.repeat(300_000)}"`,
    },
  })
  await showPanel(page, 'Code')
  await page.locator('.code-content').getByRole('heading', { name: 'Leap' }).waitFor()
  expect(await page.title()).not.toBe('ran')
  expect(await row(page, 'constructor').getAttribute('aria-expanded')).toBe('false')

  await page.getByRole('tree').focus()
  await page.keyboard.press('ArrowRight')
  await row(page, odd).waitFor()
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await page.keyboard.press(key)
  await shows(page, 'odd name')

  const filter = page.getByRole('searchbox', { name: 'Filter files' })
  await filter.fill('SAVE')
  await row(page, 'save.bin').click()
  await shows(page, 'can’t be shown')
  await filter.fill('')
  await row(page, 'long.js').click()
  await page.getByText('First 256 KB only').waitFor()
  await page.locator('.code-text').press('Control+a')
  expect(await page.evaluate(() => String(getSelection()).length)).toBe(262_144)
  await row(page, 'hero.png').click()
  await page.getByRole('img', { name: 'hero.png' }).waitFor()
  await page.goto(page.url().replace(/#.*/, '#/'))
  await page.getByRole('img', { name: 'hero.png' }).waitFor({ state: 'detached' })
  await page.goBack()
  await page.getByRole('img', { name: 'hero.png' }).waitFor()

  const choose = async (entry: string, item: string, name?: string) => {
    await row(page, entry).click({ button: 'right' })
    await page.getByRole('menuitem', { name: item }).click()
    if (name === undefined) return
    await page.getByRole('textbox', { name: 'Name' }).fill(name)
    await page.keyboard.press('Enter')
  }
  await choose('src', 'New file', 'level.json')
  await selectedRow(page, 'level.json')
  await choose('src', 'Rename', 'a:b')
  await page.getByRole('alert').getByText('Invalid file or folder name').waitFor()
  await choose('src', 'Rename', 'game')
  await page.getByRole('group', { name: 'game/level.json' }).waitFor()
  await selectedRow(page, 'level.json')
  expect(await readdir(join(workspacePath, 'game'))).toContain('level.json')
  await choose('game', 'Delete')
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click()
  await row(page, 'game').waitFor({ state: 'detached' })
  expect(await readdir(workspacePath)).not.toContain('game')

  await row(page, odd).click()
  await rm(join(workspacePath, 'constructor'), { recursive: true })
  await page.getByRole('button', { name: 'Refresh files' }).click()
  await selectedRow(page, 'ABOUT.md')

  const resizer = page.getByRole('separator', { name: 'Resize the file list' })
  await resizer.hover()
  await page.mouse.down()
  await page.mouse.move(1400, 400)
  await page.mouse.up()
  await expect.poll(() => resizer.getAttribute('aria-valuenow')).toBe('480')
  await page.locator('.code-view').evaluate((view) => (view.style.width = '400px'))
  expect(await accessibilityProblems(page, '.code-view')).toEqual([])
})

test('a read of the git changes ends with the next one, so that slow ones never use up the connections', async () => {
  const { page } = await openProjectWindow(app)
  await page.route('**/git/changes', () => {}) // git is still reading
  const first = page.waitForRequest('**/git/changes')
  await showPanel(page, 'Code')
  const ended = page.waitForEvent('requestfailed', async (request) => request === (await first))
  await first
  await page.evaluate(`dispatchEvent(new Event('focus'))`)
  await ended
})

test('the changes of a repository are listed and compared, also before its first commit', async () => {
  const { page, workspacePath } = await openProjectWindow(app, {
    files: { 'both.txt': 'one\n', 'gone.txt': 'a\nb\n', 'image.bin': new Uint8Array([0, 1]) },
  })
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@example.test', ...args], {
      cwd: workspacePath,
      env: { PATH: process.env.PATH },
      stdio: 'pipe',
    })
  const put = (path: string, content: string) => writeFile(join(workspacePath, path), content)
  const rows = async () =>
    (await page.locator('.git-changes button').allInnerTexts()).map((text) => text.replace(/\s+/g, ' '))
  git('init', '-b', 'main')
  await showPanel(page, 'Code')
  await page.getByRole('button', { name: /^Changes/ }).click()
  await expect
    .poll(rows)
    .toEqual(expect.arrayContaining(['A both.txt +1 −0', 'A gone.txt +2 −0', 'A image.bin —']))
  await shows(page, 'Before the first commit')

  git('add', '.')
  git('commit', '-m', 'first')
  git('checkout', '-b', 'other')
  await put('both.txt', 'two\n')
  git('commit', '-am', 'two')
  git('checkout', 'main')
  await put('both.txt', 'three\n')
  git('commit', '-am', 'three')
  expect(() => git('merge', 'other')).toThrow()
  await Promise.all([
    put('new.txt', 'new\n'),
    put('image.bin', '\0\0\0'),
    rm(join(workspacePath, 'gone.txt')),
  ])
  await symlink('new.txt', join(workspacePath, 'link'))
  await page.getByRole('button', { name: 'Refresh changes' }).click()
  await expect
    .poll(rows)
    .toEqual(['! both.txt +4 −0', 'D gone.txt +0 −2', 'M image.bin —', 'A link —', 'A new.txt +1 −0'])
  // A change by another program is there when the person comes back from it.
  await put('new.txt', 'new\nlines\n')
  await page.evaluate(`dispatchEvent(new Event('focus'))`)
  await expect.poll(rows).toContain('A new.txt +2 −0')

  await page.locator('.git-changes').getByText('both.txt').click()
  await shows(page, '<<<<<<< HEAD')
  expect(await accessibilityProblems(page, '.code-view')).toEqual([])
  await page.locator('.git-changes').getByText('link').click()
  await shows(page, 'Links and submodules')
  await page.getByRole('searchbox', { name: 'Filter files' }).fill('nothing')
  await page.getByText('No changed file matches.').waitFor()
})

test('hidden panels request nothing, and catch up when they are shown', async () => {
  const { page, prompt } = await openProjectWindow(app, {
    files: { 'a.png': await solidImage(8, 8).png().toBuffer() },
    steps: [write(1), { text: 'Written.' }],
  })
  await showPanel(page, 'Assets')
  await page.locator('.assets-grid img').waitFor()
  await showPanel(page, 'Code')
  await page.getByRole('img', { name: 'a.png' }).waitFor()
  await showPanel(page, 'Game')
  const requests: string[] = []
  page.on(
    'request',
    (request) => /\/(files|git|asset-sources)\b/.test(request.url()) && requests.push(request.url()),
  )
  await prompt.fill('Write')
  await prompt.press('Enter')
  await page.locator('.turn-changes').waitFor()
  expect(requests).toEqual([])
  await showPanel(page, 'Code')
  await row(page, 'src').waitFor()
})

test('an asset canvas has both panels, and the desktop opens a file outside', async () => {
  const { page } = await openCanvasWindow(app)
  await showPanel(page, 'Assets')
  await page.getByText('No assets yet').waitFor()
  await page.evaluate(`globalThis.brivaltoDesktop = {
    platform: 'win32',
    installedEditors: async () => ['zed'],
    async openProjectFile(projectId, path, mode) {
      if (mode === 'default') throw new Error('No application for ' + path)
    },
  }`)
  await showPanel(page, 'Code')
  await page.locator('.code-header').getByRole('button', { name: 'Open the file in the default app' }).click()
  await page.getByRole('alert').getByText('No application for').waitFor()
  expect(await page.getByRole('menuitem').allInnerTexts()).toEqual([
    'Open in the default app',
    'Show in folder',
    'Open in Zed',
    'Open in Notepad',
  ])
  await page.getByRole('menuitem', { name: 'Open in Zed' }).click()
  await page.getByRole('menu').waitFor({ state: 'detached' })
})
