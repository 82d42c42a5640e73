import { mkdtemp, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { INDEX_URL, npmPack, startPluginHosts } from '../../plugins/market/plugin-hosts.ts'
import { writePlugin } from '../../plugins/plugin-folders.ts'
import { addGame } from '../../publish/games.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'
import { listedPlugin, sampleListing } from './sample-listing.ts'

const app = sharedInterface()

async function openPlugins() {
  const [folder, dataDirectory] = [await temporaryFolder(), await temporaryFolder()]
  const hosts = await startPluginHosts(folder)
  // The hosts are closed when the test ends, also when it fails, since the hook is registered as
  // soon as they run.
  onTestFinished(() => hosts[Symbol.asyncDispose]())
  await hosts.trust(dataDirectory)
  const service = await startTestService(await hosts.serviceOptions(dataDirectory))
  // The ids are sorted so that the order in which plugins were added doesn't matter to the checks.
  const installed = async () => (await service.call('GET /plugin-store/plugins')).map(({ id }) => id).sort()
  return { folder, hosts, installed, ...(await app.openPage('#/plugins', { service })) }
}

/**
 * A dialog can stand over a page that has a button with the same name. Taking the last match picks
 * the one that comes later in the document.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last()
const cardNames = (page: Page) => page.locator('.plugin-card strong').allTextContents()

test(
  'from no market to an added plugin, and plugins from GitHub, a file and a folder',
  { timeout: 120_000 },
  async () => {
    const { page, errors, folder, hosts, installed } = await openPlugins()
    const picture = sharp({ create: { width: 640, height: 400, channels: 3, background: 'teal' } })
    // This manifest names no id and ends up as "acme/kit", the id that the final list of installed
    // plugins expects.
    await hosts.publish({
      manifest: {
        displayName: 'Sprite Kit',
        categories: ['art'],
        keywords: ['outline'],
        screenshots: [{ path: './shot.png', caption: 'The editor' }],
        capabilities: { 'project.files': 'write', network: ['sprites.example'] },
      },
      native: 'export function activate() {}',
      files: { 'shot.png': await picture.png().toBuffer() },
    })
    await hosts.publish({ manifest: { id: 'acme/notes', displayName: 'Notes' } })

    await page.getByText('No plugin market is set up').waitFor()
    // Before an index is set, the page must neither show an error nor have sent the hosts a single
    // request.
    expect([await page.getByRole('alert').count(), hosts.requests]).toEqual([0, []])
    await button(page, 'Market settings').click()
    await page.getByLabel('Main index').fill(INDEX_URL)
    await button(page, 'Save').click()
    await page.getByText('Saved', { exact: true }).waitFor()
    expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
    await button(page, 'Close').click()
    await expect.poll(() => cardNames(page)).toEqual(['Sprite Kit', 'Notes'])

    // The second word is Chinese for "pixel" and isn't in the manifest published above, so the
    // search has to match more than the plugin's own words.
    for (const [word, found] of [
      ['notes', 'Notes'],
      ['像素', 'Sprite Kit'],
    ] as const) {
      await page.getByLabel('Search plugins').fill(word)
      await expect.poll(() => cardNames(page)).toEqual([found])
    }
    await expect.poll(() => accessibilityProblems(page, 'main')).toEqual([]) // a colour may be in transition
    await page.locator('.plugin-card').click()
    await button(page, 'The editor').waitFor()
    expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
    await button(page, 'Get').click()
    const review = page.getByRole('dialog', { name: 'Add Sprite Kit 1.0.0?' })
    await review.getByText('This plugin can do all that you can').waitFor()
    await review.getByText('Adding allows all that it asks for.').waitFor()
    expect(await accessibilityProblems(page, '.plugin-add-dialog')).toEqual([])
    // Opening the review installs nothing; the plugin comes in only with the press on "Add" that
    // follows.
    expect(await installed()).toEqual([])

    // Confirms the review that is open, then closes the details that appear by themselves. The
    // order matters: the plugin's page is awaited after the add dialog is gone, and closing it
    // leaves the list free for the next form.
    const addAndClose = async (name: string) => {
      await page.locator('.plugin-add-dialog').getByRole('button', { name: 'Add', exact: true }).click()
      await page.locator('.plugin-add-dialog').waitFor({ state: 'detached' })
      await page.getByRole('article', { name, exact: true }).waitFor() // its own page opens once the list is read again
      await page
        .getByRole('dialog', { name, exact: true })
        .getByRole('button', { name: 'Close' })
        .first()
        .click()
    }
    const openForm = async () => {
      await button(page, 'Add').click()
      await page.getByRole('menuitem', { name: 'Add a plugin…' }).click()
    }
    await addAndClose('Sprite Kit')
    await page.locator('.plugin-card').getByText('Installed').waitFor()

    // The push returns the commit's full hash, and the review shows its first 7 characters, which
    // ties what is reviewed to that very commit.
    const commit = await hosts.push({ manifest: { id: 'acme/pushed', displayName: 'Pushed' } })
    await openForm()
    await page.getByLabel('Repository address').fill('https://github.com/acme/kit')
    await button(page, 'Continue').click()
    await page.getByText(`github.com/acme/kit · ${commit.slice(0, 7)}`).waitFor()
    await addAndClose('Pushed')

    // The plugin gets a fresh folder and a `package.json` because `npm pack` needs a name and
    // version; these also give the archive its name, "packed-1.0.0.tgz".
    const packed = await writePlugin(await mkdtemp(join(folder, 'packed-')), {
      manifest: { id: 'acme/packed', displayName: 'Packed' },
      files: { 'package.json': { name: 'packed', version: '1.0.0' } },
    })
    await openForm()
    await page.getByRole('tab', { name: 'This computer' }).click()
    // A path is typed first so that the file chosen next has something to replace. If the path
    // won, the review would not show the archive's name.
    await page.getByRole('textbox', { name: 'Folder' }).fill('/replaced/by/the/file')
    await page
      .locator('input[type=file]')
      .setInputFiles(join(packed, (await npmPack(packed, folder)).filename))
    await button(page, 'Continue').click()
    await page.getByText('packed-1.0.0.tgz').waitFor()
    await page.getByText('Nobody has checked').waitFor()
    await addAndClose('Packed')
    expect(errors).toEqual([])

    // The first form of this plugin has no native code and is tied to the presence of "cave.json",
    // which the review has to spell out.
    const manifest = { id: 'acme/draft', displayName: 'Draft', activation: { files: ['cave.json'] } }
    const draft = await writePlugin(join(folder, 'draft'), { manifest })
    await openForm()
    await page.getByRole('tab', { name: 'This computer' }).click()
    await page.getByRole('textbox', { name: 'Folder' }).fill(draft)
    await page.getByText('Develop from this folder').click()
    await button(page, 'Continue').click()
    await page.getByText(`${draft} · In development`).waitFor()
    await page.getByText(/on in projects that have one of these files.*: cave\.json$/).waitFor()
    // The folder changes while its review is open. "Add" must then refuse, because what was read
    // no longer matches what would be added. Going back and continuing reads the folder again, and
    // the new review warns about the native code.
    await writePlugin(draft, { manifest, native: 'export function activate() {}' })
    await button(page, 'Add').click()
    await page
      .getByRole('alert')
      .getByText(/changed/)
      .waitFor()
    await button(page, 'Back').click()
    await button(page, 'Continue').click()
    await page.getByText('This plugin can do all that you can').waitFor()
    await addAndClose('Draft')
    expect(await installed()).toEqual(['acme/draft', 'acme/kit', 'acme/packed', 'acme/pushed'])
  },
)

test('a slow, huge and hostile listing', { timeout: 120_000 }, async () => {
  const { page } = await app.openPage('#/projects', { service: await startTestService() })
  // The name starts with a character that reverses the text direction, holds markup and runs to
  // over a million characters. The plugin asks for 502 rights: one unknown, 500 network hosts and
  // `native`. `adds` has a number where the interface may expect something else to show.
  const hostile = listedPlugin('evil/kit', {
    displayName: `\u202E<b>Evil</b>${'x'.repeat(1_000_000)}`,
    description: 'y'.repeat(1_000_000),
    asks: ['teleport', ...Array.from({ length: 500 }, (_, at) => `network:h${at}.example`), 'native'],
    adds: { projectTypes: 1 },
  })
  const listing = sampleListing(2000)
  listing.plugins.push(hostile)
  // The listing is held until the loading text has been seen, which a quick answer could skip.
  const answered = Promise.withResolvers<void>()
  await page.route('**/plugin-market?*', (route) =>
    answered.promise.then(() => route.fulfill({ json: listing })),
  )
  let hangingPictures = 0
  // The handler counts the request and never answers it, so the pictures stay pending and the rest
  // of the page has to work without them.
  await page.route('**/plugin-market/images?*', () => hangingPictures++)

  await page.evaluate(() => location.assign('#/plugins?section=featured'))
  await page.getByText('Loading plugins…').waitFor()
  answered.resolve()
  // 2000 sample plugins and the hostile one make 2001, so the odd entry is counted and doesn't
  // spoil the list.
  await page
    .getByRole('navigation', { name: 'Categories' })
    .getByRole('button', { name: 'All 2001' })
    .waitFor()
  await page.locator('.plugin-card').first().waitFor()
  await page.getByRole('button', { name: /^Making/ }).click()
  // Scrolling to the very end must bring up a late plugin while fewer than 100 cards are in the
  // document, so cards are drawn for the part in view and not for the whole list.
  await page.locator('.sidebar-page').evaluate((scroller) => scroller.scrollTo(0, scroller.scrollHeight))
  await page.getByText('Plugin 999', { exact: true }).waitFor()
  expect(await page.locator('.plugin-card').count()).toBeLessThan(100)
  expect(hangingPictures).toBeGreaterThan(0)

  await page.evaluate(() => location.assign('#/plugins/evil%2Fkit'))
  const rights = page.locator('.plugin-capabilities > li')
  // The 502 rights are gathered into 3 rows.
  await expect.poll(() => rights.count()).toBe(3)
  // The direction character is gone and the markup stands as plain text. The 11 characters of
  // "<b>Evil</b>", 68 times "x" and the ellipsis make 80, so the name is cut to that length.
  expect(await page.getByRole('dialog').getByRole('heading', { level: 1 }).textContent()).toMatch(
    /^<b>Evil<\/b>x{68}…$/,
  )
  expect(await rights.first().textContent()).toContain('all that you can')
  // The row's height is bounded, although the listing names 500 hosts.
  expect((await rights.nth(1).boundingBox())!.height).toBeLessThan(120)

  await page.evaluate(() => location.assign('#/plugins/acme%2Fplugin-0'))
  // The focus is put on a button inside the dialog, so the arrow keys are pressed from there and
  // not from the list behind it.
  await page
    .getByRole('dialog', { name: 'Plugin 0', exact: true })
    .getByRole('button', { name: 'Get' })
    .focus()
  // One press leads from "Plugin 0" to "Plugin 100" and the next to "Plugin 1000", so the
  // neighbours don't follow the numbers in the names.
  for (const name of ['Plugin 100', 'Plugin 1000']) {
    await page.keyboard.press('ArrowRight')
    await page.getByRole('dialog', { name, exact: true }).waitFor()
  }

  await page.evaluate(() => location.assign('#/plugins/no%2Fsuch'))
  await page.getByText('Plugin not found').waitFor()
})

test('a game’s missing plugin is offered where the market has it', async () => {
  const dataDirectory = await temporaryFolder()
  const hosts = await startPluginHosts(await temporaryFolder())
  onTestFinished(() => hosts[Symbol.asyncDispose]())
  await hosts.trust(dataDirectory)
  await hosts.publish({ manifest: { id: 'acme/notes', displayName: 'Notes' } })
  const service = await startTestService(await hosts.serviceOptions(dataDirectory))
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  // The market is set through the service, as this test starts at the game and not at the settings
  // form.
  await service.ask(
    '/settings/plugin-market',
    { index: INDEX_URL, extra: [], download: 'auto', proxy: '' },
    'PUT',
  )
  const { id, workspacePath } = await addGame(service)
  const projectFile = join(workspacePath, 'brivalto.json')
  const settings = JSON.parse(await readFile(projectFile, 'utf8')) as object
  // The project's file is changed on disk to turn on a plugin that was published but never
  // installed. The other settings are spread in first so that they survive the write.
  await writeFile(projectFile, JSON.stringify({ ...settings, plugins: { 'acme/notes': true } }))
  const { page } = await app.openPage(`#/projects/${id}`, { service })
  await page.locator('.project-name').click()
  await page.getByRole('menuitem', { name: 'Plugins' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Install' }).click()
  // "Install" only leads to the plugin's details in the market. The "Get" button there shows that
  // nothing has been added yet.
  await page.getByRole('dialog', { name: 'Notes' }).getByRole('button', { name: 'Get' }).waitFor()
})
