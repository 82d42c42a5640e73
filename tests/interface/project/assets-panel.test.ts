import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { makeGlb } from '../../support/media/glb.ts'
import { probeVideo, sampleSound, solidImage, writeSampleVideo } from '../../support/media/sample-media.ts'
import { openProjectWindow, showPanel } from '../../support/project-window.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'

const app = sharedInterface()

const tile = (page: Page, name: string) => page.locator('.assets-grid .ui-media', { hasText: name })
const showsTiles = (page: Page, names: string[]) =>
  expect.poll(() => page.locator('.assets-grid .ui-media-name').allInnerTexts()).toEqual(names)

async function pick(page: Page, select: string, option: string) {
  await page.getByRole('combobox', { name: select }).click()
  await page.getByRole('option', { name: option }).click()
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
        'jump.wav': await sampleSound(await temporaryFolder()),
        'ship.glb': await makeGlb(),
        'intro.webm': await readFile(video),
      },
    })
    await showPanel(page, 'Assets')
    await pick(page, 'Sort', 'Name')
    await showsTiles(page, ['broken.png', 'hero.png', 'intro.webm', 'jump.wav', 'logo.svg', 'ship.glb'])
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
      await tile(page, 'intro.webm').waitFor({ state: 'detached' })
      await tile(page, name).click()
      await dialog.locator(viewer).waitFor()
      await page.keyboard.press('Escape')
    }
    await page.getByRole('tab', { name: 'All' }).click()
    await tile(page, 'broken.png').click()
    await dialog.getByText('The file is damaged').waitFor()
    await page.keyboard.press('Escape')
    await page.getByRole('searchbox', { name: 'Search assets' }).fill('INTRO')
    await showsTiles(page, ['intro.webm'])

    await tile(page, 'intro.webm').click()
    await dialog.getByRole('slider', { name: 'Start' }).press('ArrowRight')
    const address = await dialog.locator('video').getAttribute('src')
    // A turn ends under the open dialog, and the listing after it fails.
    await page.route('**/files', (route) => route.fulfill({ status: 503, json: { error: 'No listing' } }))
    model.reply({ text: 'Done.' })
    const conversationId = /conversations\/([^/]+)/.exec(page.url())![1]!
    await service.ask(`/projects/${project.id}/conversations/${conversationId}/turns`, { prompt: 'Go on' })
    await page.getByText('No listing').waitFor()
    await page.unroute('**/files')
    expect(await dialog.locator('video').getAttribute('src')).toBe(address)

    await dialog.getByRole('button', { name: 'Save as new video' }).click()
    await dialog.getByRole('heading', { name: /trimmed/ }).waitFor()
    const trimmed = await dialog.locator('dd').last().innerText()
    const [{ frames }, whole] = await Promise.all([
      probeVideo(join(workspacePath, trimmed)),
      probeVideo(video),
    ])
    expect(frames / whole.frames).toBeCloseTo(2 / 3, 1)
    await dialog.getByRole('button', { name: 'Show in Code' }).click()
    // What plays there goes on when the person comes back from another program.
    const playing = page.locator('.code-media video')
    const playedFrom = await playing.getAttribute('src')
    await writeFile(join(workspacePath, 'notes.txt'), 'Longer')
    await page.evaluate(`dispatchEvent(new Event('focus'))`)
    await page.getByRole('treeitem', { name: 'notes.txt' }).waitFor()
    expect(await playing.getAttribute('src')).toBe(playedFrom)

    await showPanel(page, 'Assets')
    await pick(page, 'Source', 'Project files')
    await pick(page, 'Modified', 'Past week') // “Today” may have ended
    await showsTiles(page, ['intro.webm'])
    await page.getByRole('button', { name: 'Reset filters' }).click()
    await page.locator('.assets-pane').evaluate((pane) => (pane.style.width = '400px'))
    expect(await accessibilityProblems(page, '.assets-pane')).toEqual([])
  },
)
