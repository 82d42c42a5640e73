/*
 * Tests the Assets panel in a project window, with real files and a real service behind it. The
 * first test goes through the kinds of asset, their viewers and filters, and trims a video into a
 * new file. The second browses an asset source whose answers are faked by routes in the browser,
 * so no plugin is needed. Tiles are found by name in the grid, and dialogs by their title.
 */
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { LibrarySearch } from '#shared/media/files-api.ts'
import type { LibraryItem, LibrarySource } from '#shared/media/library-sources.ts'
import { accessibilityProblems, sharedInterface } from '../support/browser.ts'
import { makeGlb } from '../support/glb.ts'
import { openProjectWindow, showPanel } from '../support/project-window.ts'
import { ffmpeg, probeVideo, solidImage, writeSampleVideo } from '../support/sample-media.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'

const app = sharedInterface()
/**
 * For lists that take longer to settle than a poll normally waits.
 */
const PATIENT = { timeout: 15_000 }

const tile = (page: Page, name: string) => page.locator('.assets-grid .ui-media', { hasText: name })
/**
 * Compares the names in order, so it checks the sorting as well as the filtering.
 */
const showsTiles = (page: Page, names: string[]) =>
  expect.poll(() => page.locator('.assets-grid .ui-media-name').allInnerTexts(), PATIENT).toEqual(names)

async function pick(page: Page, select: string, option: string) {
  await page.getByRole('combobox', { name: select }).click()
  await page.getByRole('option', { name: option }).click()
}

/**
 * Thirty seconds long, so that it is still playing when a test looks for the Pause button; the low
 * sample rate keeps the file small.
 */
async function sampleSound() {
  const path = join(await temporaryFolder(), 'sound.wav')
  await ffmpeg('-f', 'lavfi', '-i', 'sine=duration=30:sample_rate=8000', path)
  return readFile(path)
}

// The model is drawn twice, in software.
test(
  'each kind of asset is found and opened, and a trim becomes a new asset',
  { timeout: 180_000 },
  async () => {
    const video = await writeSampleVideo(join(await temporaryFolder(), 'intro.webm'), { seconds: 3 })
    const { page, model, project, service, workspacePath } = await openProjectWindow(app, {
      files: {
        'art/hero.png': await solidImage(300, 200).png().toBuffer(),
        'art/broken.png': 'no picture',
        'art/logo.svg':
          '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><circle cx="4" cy="4" r="4"/></svg>',
        'jump.wav': await sampleSound(),
        'ship.glb': await makeGlb(),
        'intro.webm': await readFile(video),
      },
    })
    await showPanel(page, 'Assets')
    await pick(page, 'Sort', 'Name')
    await showsTiles(page, ['broken.png', 'hero.png', 'intro.webm', 'jump.wav', 'logo.svg', 'ship.glb'])
    // The broken picture and the sound are left out, because no thumbnail is expected of them. The
    // broken one still has to be listed.
    for (const name of ['hero.png', 'logo.svg', 'intro.webm', 'ship.glb'])
      await tile(page, name).locator('img').waitFor()
    expect(await accessibilityProblems(page, '.assets-pane')).toEqual([])

    const dialog = page.getByRole('dialog')
    for (const [kind, name, viewer] of [
      ['Images', 'logo.svg', 'img[src^="data:"]'],
      ['Audio', 'jump.wav', 'audio'],
      ['3D', 'ship.glb', 'model-viewer'],
    ] as const) {
      await page.getByRole('tab', { name: kind }).click()
      // The video belongs to none of the three kinds, so its tile going away tells that the filter
      // has taken effect.
      await tile(page, 'intro.webm').waitFor({ state: 'detached' })
      await tile(page, name).click()
      await dialog.locator(viewer).waitFor()
      await page.keyboard.press('Escape')
    }
    await page.getByRole('tab', { name: 'All' }).click()
    // Typed in capitals, while the file's name is in small letters: the search ignores case.
    await page.getByRole('searchbox', { name: 'Search assets' }).fill('INTRO')
    await showsTiles(page, ['intro.webm'])

    await tile(page, 'intro.webm').click()
    // One step of the slider moves the start by a second, which leaves two of the three seconds.
    await dialog.getByRole('slider', { name: 'Start' }).press('ArrowRight')
    // Remembered to show below that neither the end of the turn nor the failed listing gives the
    // open dialog another video.
    const address = await dialog.locator('video').getAttribute('src')
    // A turn ends under the open dialog, and the listing after it fails.
    await page.route('**/files', (route) => route.fulfill({ status: 503, json: { error: 'No listing' } }))
    model.reply({ text: 'Done.' })
    const conversationId = /conversations\/([^/]+)/.exec(page.url())![1]!
    await service.ask(`/projects/${project.id}/conversations/${conversationId}/turns`, { prompt: 'Go on' })
    await page.getByText('No listing').waitFor()
    // The listing has to work again before the trim, whose new file must be found in it.
    await page.unroute('**/files')
    expect(await dialog.locator('video').getAttribute('src')).toBe(address)

    await dialog.getByRole('button', { name: 'Save as new video' }).click()
    await dialog.getByRole('heading', { name: /trimmed/ }).waitFor()
    const trimmed = await dialog.locator('dd').last().innerText()
    const [{ frames }, whole] = await Promise.all([
      probeVideo(join(workspacePath, trimmed)),
      probeVideo(video),
    ])
    // Two of three seconds should keep about 0.667 of the frames. One decimal of precision allows
    // 0.05 either way, as a cut needn't fall exactly on a frame.
    expect(frames / whole.frames).toBeCloseTo(2 / 3, 1)
    await dialog.getByRole('button', { name: 'Show in Code' }).click()
    await page.locator('.code-media video').waitFor()

    await showPanel(page, 'Assets')
    await pick(page, 'Source', 'Project files')
    await pick(page, 'Modified', 'Today')
    // With both filters on, the original is listed and the trimmed copy isn't.
    await showsTiles(page, ['intro.webm'])
    await page.getByRole('button', { name: 'Reset filters' }).click()
    // The same check again for the layout that the pane takes when it is narrow.
    await page.locator('.assets-pane').evaluate((pane) => (pane.style.width = '400px'))
    expect(await accessibilityProblems(page, '.assets-pane')).toEqual([])
  },
)

const SOURCE: LibrarySource = {
  id: 'acme/art:sprites',
  plugin: 'acme/art',
  pluginName: 'Art',
  title: 'Sprites',
  description: 'Free sprites',
  media: ['image', 'audio'],
}

test('a source is browsed page by page, heard, and its result added, shown and added again', async () => {
  const { page, workspacePath } = await openProjectWindow(app)
  const picture = await solidImage(16, 16, 'teal').png().toBuffer()
  const thumbnail = `data:image/png;base64,${picture.toString('base64')}`
  const featured: LibraryItem[] = [
    {
      id: 'hero',
      name: 'Hero',
      mediaType: 'image',
      thumbnail,
      author: 'Ann',
      license: 'CC BY',
      embed: 'https://art.test/hero',
    },
    {
      id: 'jump',
      name: 'Jump',
      mediaType: 'audio',
      preview: `data:audio/wav;base64,${(await sampleSound()).toString('base64')}`,
    },
  ]
  const searches: LibrarySearch[] = []
  const embedded: string[] = []
  await page.route('**/asset-sources?*', (route) => route.fulfill({ json: [SOURCE] }))
  await page.route('**/asset-sources/search', (route) => {
    const search = route.request().postDataJSON() as LibrarySearch
    searches.push(search)
    // A typed search fails, for the last step of the test. Browsing sends no query and gets pages.
    if (search.query) return route.fulfill({ status: 502, json: { error: 'The plugin is gone' } })
    // The third page names itself as the next one, for ever.
    const at = Number(search.cursor ?? 1)
    const items = Array.from({ length: 30 }, (_, n) => ({
      id: `${at}-${n}`,
      name: `Tile ${at}-${n}`,
      mediaType: 'image',
    }))
    return route.fulfill({
      json: { items: [...(at === 1 ? featured : []), ...items], next: String(Math.min(at + 1, 3)) },
    })
  })
  // Adding really writes the file into the workspace, so the project's own listing finds it and
  // deleting it later has an effect.
  await page.route('**/assets/source', async (route) => {
    await writeFile(join(workspacePath, 'hero.png'), picture)
    await route.fulfill({ json: { path: 'hero.png', name: 'hero.png' } })
  })
  // Records whether the embedded page was requested, which must not happen before the person
  // agrees.
  await page.route('https://art.test/**', (route) => {
    embedded.push(route.request().url())
    return route.fulfill({ contentType: 'text/html', body: '<h1>Turntable</h1>' })
  })
  await showPanel(page, 'Assets')
  await page.getByText('No assets yet').waitFor()
  const sourceTab = page.getByRole('tab', { name: 'Sprites' })
  await sourceTab.click()
  await page.getByRole('button', { name: 'Play Jump' }).click()
  await page.getByRole('button', { name: 'Pause Jump' }).waitFor()
  expect(await accessibilityProblems(page, '.assets-pane')).toEqual([])

  const view = page.locator('.assets-view')
  // Each poll scrolls to the end again, as every page that arrives makes the list longer and moves
  // the end away.
  const scrolledCursors = async () => {
    await view.evaluate((element) => (element.scrollTop = element.scrollHeight))
    return searches.map(({ cursor }) => cursor)
  }
  // Page 3 is asked for twice, as it named itself. After that the panel has to stop, or the list
  // would grow for ever.
  await expect.poll(scrolledCursors, PATIENT).toEqual([undefined, '2', '3', '3'])
  // Three pages of 30 and the two featured items make 92, so the repeated page added nothing.
  expect(await page.locator('.asset-result').count()).toBe(92)

  const sheet = page.getByRole('dialog', { name: 'Hero' })
  await tile(page, 'Hero').click()
  await sheet.getByText('Loads a page from art.test').waitFor()
  // Opening the sheet only names the site. The request waits for the button.
  expect(embedded).toEqual([])
  await sheet.getByRole('button', { name: 'Load preview' }).click()
  await sheet.frameLocator('iframe').getByText('Turntable').waitFor()
  await sheet.getByRole('button', { name: 'Add to project' }).click()
  await sheet.getByRole('button', { name: 'Show in project' }).click()
  await page.getByRole('dialog', { name: 'hero.png' }).getByRole('button', { name: 'Show in Code' }).click()
  await page.getByRole('img', { name: 'hero.png' }).waitFor()
  // Deleted behind the panel's back, to see whether the listing and the source's sheet notice.
  await rm(join(workspacePath, 'hero.png'))
  await showPanel(page, 'Assets')
  await page.getByText('No assets yet').waitFor()

  await sourceTab.click()
  await tile(page, 'Hero').click()
  // The sheet still takes the result for added. Following it to a file that no longer exists
  // brings the Add button back, so it can be added a second time.
  await sheet.getByRole('button', { name: 'Show in project' }).click()
  await sheet.getByRole('button', { name: 'Add to project' }).click()
  await sheet.getByRole('button', { name: 'Show in project' }).waitFor()
  expect(searches).toHaveLength(4) // the pages came from the cache
  await sheet.getByRole('button', { name: 'Close' }).click()
  await page.getByRole('searchbox', { name: 'Search assets' }).fill('dragon')
  // The message of the failed search reaches the person as an alert.
  await page.getByRole('alert').getByText('The plugin is gone').waitFor()
})
