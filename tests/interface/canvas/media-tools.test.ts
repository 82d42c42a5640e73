import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { CanvasAsset, CanvasWorkspace } from '#shared/canvas/api.ts'
import { sharedInterface } from '../../support/browser.ts'
import { node } from '../../support/canvas/canvas-boards.ts'
import { canvasFolder } from '../../support/canvas/canvas-store.ts'
import { testPicture } from '../../support/media/media-providers.ts'
import { openProjectWindow, showPanel } from '../../support/project-window.ts'

const app = sharedInterface()

test('a picture is cropped, split into frames and composed into a GIF', async () => {
  const { page, ask, project, workspacePath, errors } = await openProjectWindow(app)
  const canvas = `/projects/${project.id}/canvas`
  await writeFile(join(workspacePath, 'sheet.png'), await testPicture({ width: 400, height: 200 }))
  const sheet = await ask<CanvasAsset>(`${canvas}/assets/media`, { projectId: project.id, path: 'sheet.png' })
  const files = canvasFolder(workspacePath)
  await files.writeBoard([node('sheet', 'asset', { assetId: sheet.id, mediaType: 'image' })])
  await showPanel(page, 'Canvas')

  const tools = page.getByRole('toolbar', { name: 'Media tools' })
  const nodes = page.locator('.react-flow__node')
  async function choose(menu: string, item: string) {
    await tools.getByRole('button', { name: menu }).click()
    await tools.getByRole('menuitem', { name: item }).click()
  }
  await nodes.locator('img').click()
  await choose('Edit', 'Crop')
  await page.getByRole('combobox', { name: 'Aspect ratio' }).click()
  await page.getByRole('option', { name: '1:1' }).click()
  await page.getByRole('button', { name: 'Crop', exact: true }).click()
  await nodes.nth(1).waitFor()

  await choose('Split', '2 × 2')
  await expect.poll(() => page.locator('.react-flow__node.selected').count(), { timeout: 15_000 }).toBe(4)
  await choose('Frames', 'Make a GIF')
  const dialog = page.getByRole('dialog', { name: 'Make a GIF' })
  await dialog.getByRole('button', { name: 'Move later' }).first().click()
  await dialog.getByLabel('Frames per second').fill('5')
  await dialog.getByRole('button', { name: 'Create' }).click()
  await dialog.waitFor({ state: 'detached' })

  const { assets } = await ask<CanvasWorkspace>(`${canvas}/workspace`)
  const gif = assets.find(({ contentType }) => contentType === 'image/gif')!
  const { width, height, delay = [] } = await sharp(join(workspacePath, gif.path)).metadata()
  expect([width, height, delay.reduce((sum, time) => sum + time)]).toEqual([100, 100, 800])
  await expect.poll(() => files.read('boards/main.json'), { timeout: 15_000 }).toContain(gif.id)
  expect(errors.filter((error) => !error.includes('Failed to load resource'))).toEqual([])
})
