import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { CanvasAsset, CanvasWorkspace } from '#shared/canvas/api.ts'
import { sharedInterface } from '../../support/browser.ts'
import { node } from '../../support/canvas/canvas-boards.ts'
import { canvasFolder } from '../../support/canvas/canvas-store.ts'
import { testPicture } from '../../support/media/media-providers.ts'
import { ffmpeg, writeSampleVideo } from '../../support/media/sample-media.ts'
import { openProjectWindow, showPanel } from '../../support/project-window.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'

const app = sharedInterface()

/** A window whose board shows one file. */
async function openBoardOf(path: string, content: Uint8Array, mediaType: 'image' | 'video') {
  const window = await openProjectWindow(app, { files: { [path]: content } })
  const { page, ask, project } = window
  const canvas = `/projects/${project.id}/canvas`
  const { id } = await ask<CanvasAsset>(`${canvas}/assets/media`, { projectId: project.id, path })
  const files = canvasFolder(window.workspacePath)
  await files.writeBoard([node('file', 'asset', { assetId: id, mediaType })])
  await showPanel(page, 'Canvas')
  return { ...window, canvas, files, nodes: page.locator('.react-flow__node') }
}

test('a picture is cropped, split into frames and composed into a GIF', async () => {
  const picture = await testPicture({ width: 400, height: 200 })
  const { page, ask, canvas, files, nodes, workspacePath, errors } = await openBoardOf(
    'sheet.png',
    picture,
    'image',
  )
  const tools = page.getByRole('toolbar', { name: 'Media tools' })
  async function choose(menu: string, item: string) {
    await tools.getByRole('button', { name: menu }).click()
    await tools.getByRole('menuitem', { name: item }).click()
  }
  /** With the key alone, though the button that was pressed is gone. */
  const undoAndRedo = async () => {
    const count = await nodes.count()
    await page.keyboard.press('Control+z')
    await expect.poll(() => nodes.count()).toBeLessThan(count)
    await page.keyboard.press('Control+Shift+z')
    await expect.poll(() => nodes.count()).toBe(count)
  }
  await nodes.locator('img').click()
  const end = async (shown: Locator) => {
    const { y, height } = (await shown.boundingBox())!
    return y + height
  }
  const surfaceEnd = await end(page.locator('.canvas-surface'))
  await page.mouse.wheel(0, 2 * ((await end(nodes)) - surfaceEnd))
  await choose('Edit', 'Crop')
  await expect.poll(() => end(page.getByRole('group', { name: 'Crop' }))).toBeLessThan(surfaceEnd)
  await page.getByRole('combobox', { name: 'Aspect ratio' }).click()
  await page.getByRole('option', { name: '1:1' }).click()
  const part = page.getByRole('application', { name: /^Part to keep/ })
  await part.press('Shift+ArrowLeft')
  await page.getByText('192 × 192').waitFor()
  await part.press('Shift+ArrowRight')
  await page.getByText('200 × 200').waitFor()
  await page.getByRole('button', { name: 'Crop', exact: true }).click()
  await nodes.nth(1).waitFor()
  await undoAndRedo()
  await nodes.nth(1).locator('img').click()

  await choose('Split', '2 × 2')
  await expect.poll(() => page.locator('.react-flow__node.selected').count()).toBe(4)
  await choose('Frames', 'Make a GIF')
  const dialog = page.getByRole('dialog', { name: 'Make a GIF' })
  await dialog.getByRole('button', { name: 'Move later' }).first().click()
  await dialog.getByLabel('Frames per second').fill('5')
  await dialog.getByRole('button', { name: 'Create' }).click()
  await dialog.waitFor({ state: 'detached' })
  await undoAndRedo()

  const { assets } = await ask<CanvasWorkspace>(`${canvas}/workspace`)
  const gif = assets.find(({ contentType }) => contentType === 'image/gif')!
  const { width, height, delay = [] } = await sharp(join(workspacePath, gif.path)).metadata()
  expect([width, height, delay.reduce((sum, time) => sum + time)]).toEqual([100, 100, 800])
  await expect.poll(() => files.read('boards/main.json')).toContain(gif.id)
  expect(errors.filter((error) => !error.includes('Failed to load resource'))).toEqual([])
})

test('a video is trimmed although its file couldn’t be read for the pictures on the track', async () => {
  const video = await readFile(await writeSampleVideo(join(await temporaryFolder(), 'intro.webm')))
  const { page, nodes } = await openBoardOf('intro.webm', video, 'video')
  await nodes.locator('video').waitFor()
  let reads = 0 // the first is the viewer's, the second the track's
  await page.route('**/files/raw*', (route) => (++reads === 2 ? route.abort() : route.fallback()))
  await trimInView(page, nodes)
  await nodes.nth(1).waitFor()
})

test('a video whose sound can’t be converted isn’t saved without it', async () => {
  const folder = await temporaryFolder()
  const silent = await writeSampleVideo(join(folder, 'silent.mp4'))
  const path = join(folder, 'intro.mp4')
  await ffmpeg('-i', silent, '-f', 'lavfi', '-i', 'sine=duration=1', '-c:v', 'copy', '-c:a', 'ac3', path)
  const { page, nodes } = await openBoardOf('intro.mp4', await readFile(path), 'video')
  await trimInView(page, nodes)
  await page.getByText('The video could not be trimmed.').waitFor()
})

async function trimInView(page: Page, nodes: Locator) {
  await nodes.hover()
  await nodes.getByRole('button', { name: 'View' }).click()
  await page.getByRole('slider', { name: 'End' }).press('ArrowLeft')
  await page.getByRole('button', { name: 'Save as new video' }).click()
}
