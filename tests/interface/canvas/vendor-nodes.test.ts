import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { expect, onTestFinished, test } from 'vitest'
import type { CanvasAsset } from '#shared/canvas/api.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { openCanvasWindow } from '../../support/canvas-window.ts'
import { node, nodeRef } from '../../support/canvas/canvas-boards.ts'
import { canvasFolder } from '../../support/canvas/canvas-store.ts'
import { largeGlb, texturedGlb } from '../../support/media/glb.ts'
import { startVendorServer, VENDOR_KEY } from '../../support/media/vendor-server/index.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'

const app = sharedInterface()
const HEADER = { position: { x: 8, y: 8 } }
const at = (x: number) => ({ position: { x, y: 0 } })

/** A board whose service has keys of these vendors. `model` becomes the asset node "file". */
async function openWithVendors(ids: string[], nodes: AssetCanvasNode[], model?: Buffer) {
  const vendors = await startVendorServer()
  onTestFinished(() => vendors[Symbol.asyncDispose]())
  const window = await openCanvasWindow(app, {
    nodes,
    service: await startTestService(await vendors.serviceOptions(await temporaryFolder())),
    prepare: async ({ ask }, { id: projectId, workspacePath }) => {
      for (const id of ids) await ask(`/settings/models/providers/${id}`, { apiKey: VENDOR_KEY }, 'PUT')
      if (!model) return
      await writeFile(join(workspacePath, 'file.glb'), model)
      const asset = await ask<CanvasAsset>(`/projects/${projectId}/canvas/assets/media`, {
        projectId,
        path: 'file.glb',
      })
      const file = node('file', 'asset', { assetId: asset.id, mediaType: 'model' }, at(-520))
      await canvasFolder(workspacePath).writeBoard([file, ...nodes])
    },
  })
  const choose = async (on: Locator, chip: string, option: string | RegExp) => {
    await on.getByRole('button', { name: `${chip}:` }).click()
    await window.page.getByRole('option', { name: option }).first().click()
  }
  return { ...window, vendors, choose }
}

test('speech needs a voice, is sent with its settings, plays and is transcribed', async () => {
  const { page, nodeOf, vendors, choose } = await openWithVendors(
    ['elevenlabs', 'volcengine-tts'],
    [node('line', 'audio')],
  )
  const line = nodeOf('line')
  await line.click(HEADER)
  await choose(line, 'Purpose', /Speech/)
  await choose(line, 'Audio model', 'Eleven Flash')
  await line.getByRole('textbox', { name: 'Script' }).fill('Hello there.')
  await line.getByText('Choose a voice or configure a default voice').waitFor()
  expect(await line.getByRole('button', { name: 'Generate audio' }).isDisabled()).toBe(true)
  await choose(line, 'Voice', 'Narrator')
  await line.getByRole('button', { name: 'Audio settings' }).click()
  const bottomOfSettings = () =>
    line
      .getByRole('group', { name: 'Audio settings' })
      .evaluate((settings) => settings.getBoundingClientRect().bottom)
  const toolbar = (await page.getByRole('button', { name: 'Add node' }).boundingBox())!
  await expect.poll(bottomOfSettings).toBeLessThan(toolbar.y)
  await line.getByRole('button', { name: 'Speed 1.0×' }).click()
  await page.getByRole('slider', { name: 'Speed' }).press('End')
  await page.keyboard.press('Escape')
  expect(await accessibilityProblems(page, '.react-flow__nodes')).toEqual([])

  await line.getByRole('button', { name: 'Generate audio' }).click()
  await line.getByRole('button', { name: /^Play/ }).click()
  expect(vendors.paid()).toMatchObject([
    {
      line: 'POST /v1/text-to-speech/narrator',
      body: { text: 'Hello there.', voice_settings: { speed: 1.2 } },
    },
  ])
  await page.getByRole('button', { name: 'Transcribe' }).click()
  await page.locator('.react-flow__node-text').getByText('Hello there.').waitFor()
})

test("a cloned voice of the person's account is entered by its id", async () => {
  const { page, nodeOf, vendors, choose } = await openWithVendors(
    ['volcengine-tts'],
    [node('line', 'audio', { prompt: 'Hello there.' })],
  )
  const line = nodeOf('line')
  await line.click(HEADER)
  await choose(line, 'Audio model', 'Doubao Speech Synthesis')
  await choose(line, 'Voice', 'Vivi')
  await line.getByRole('button', { name: 'Voice: Vivi' }).click()
  await page.getByRole('button', { name: 'Custom Speaker ID…' }).click()
  await line.getByRole('combobox', { name: 'Cloned voice' }).click()
  await page.getByRole('option', { name: 'Yes, expressive' }).click()
  await line.getByText('Choose a voice or configure a default voice').waitFor() // a preset can't be a clone
  await line.getByRole('textbox', { name: 'Speaker ID' }).fill(' S_mine-1 ')
  await line.getByRole('button', { name: 'Generate audio' }).click()
  await line.getByRole('button', { name: /^Play/ }).waitFor()
  expect(vendors.paid()).toMatchObject([
    { body: { req_params: { speaker: 'S_mine-1', model: 'seed-tts-2.0-expressive' } } },
  ])
})

test('a video added to a picture starts with a shape that its model gives frames', async () => {
  const { page, nodeOf, choose } = await openWithVendors(
    ['minimax-video-cn/minimax-key'],
    [node('clip', 'video'), node('picture', 'image', {}, at(-520))],
  )
  await nodeOf('clip').click(HEADER)
  await choose(nodeOf('clip'), 'Video model', /H3/)
  await choose(nodeOf('clip'), 'Aspect ratio', '16:9')
  await nodeOf('picture').click(HEADER)
  await nodeOf('picture').getByRole('button', { name: 'Use this node to create' }).click()
  await page.getByRole('menuitem', { name: 'Video' }).click()
  const added = page.locator('.react-flow__node-video.selected')
  await added.getByRole('button', { name: 'Aspect ratio: Adaptive' }).waitFor()
})

test('a model is made from a text and given moves', { timeout: 180_000 }, async () => {
  const { page, nodeOf, vendors, choose } = await openWithVendors(
    ['meshy', 'tripo'],
    [node('fox', 'model-3d'), node('moves', 'animate-3d', { source: nodeRef('fox') }, at(520))],
  )
  vendors.results.model = await texturedGlb()
  const [fox, moves] = [nodeOf('fox'), nodeOf('moves')]
  await fox.click(HEADER)
  await choose(fox, 'Operation', /text/i)
  await choose(fox, 'Pose', 'A-pose')
  await fox.getByRole('textbox', { name: '3D model prompt' }).fill('A fox')
  await page.keyboard.press('Enter')
  await fox.locator('model-viewer').waitFor({ timeout: 90_000 })
  expect(vendors.paid()[0]).toMatchObject({ body: { prompt: 'A fox', pose_mode: 'a-pose' } })

  await moves.click(HEADER)
  await moves.getByRole('button', { name: '0 moves' }).click()
  const picker = page.getByRole('dialog', { name: 'Choose moves' })
  for (const name of ['Action 7', 'Action 0']) await picker.getByRole('button', { name, exact: true }).click()
  await page.keyboard.press('Backspace')
  await picker.getByRole('button', { name: 'Done' }).click()
  await moves.getByRole('button', { name: 'Animate', exact: true }).click()
  await moves.locator('model-viewer').waitFor({ timeout: 90_000 })
  expect(vendors.paid().at(-1)).toMatchObject({ body: { action_ids: [7, 0] } })

  await choose(moves, 'Animation provider', /Tripo/)
  await choose(moves, 'Rig version', 'Creature rig')
  await choose(moves, 'Body type', 'Four legs')
  await moves.getByRole('button', { name: '0 moves' }).click()
  await picker.getByRole('button', { name: /walk/i }).click()
  await picker.getByRole('button', { name: 'Done' }).click()
  await moves.getByRole('button', { name: 'Animate again' }).click()
  await moves.getByText('Tripo rig check requires biped').waitFor() // what the server takes every model for
})

test(
  'a large model is retextured without being loaded, until the person asks for it',
  { timeout: 180_000 },
  async () => {
    const { page, nodeOf, vendors, choose } = await openWithVendors(
      ['tripo'],
      [node('skin', 'model-3d', { operation: 'retexture', source: nodeRef('file') })],
      await largeGlb(33 * 1024 ** 2),
    )
    const [file, skin] = [nodeOf('file'), nodeOf('skin')]
    await file.getByText('Large model · 33').waitFor()
    await skin.click(HEADER)
    await choose(skin, 'Texture quality', 'Detailed')
    await skin.getByRole('textbox', { name: '3D model prompt' }).fill('Rusty')
    await page.keyboard.press('Enter')
    await skin.locator('model-viewer').waitFor({ timeout: 90_000 })
    expect(vendors.paid()).toMatchObject([{ body: { texture_quality: 'detailed' } }])
    const fetched = await page.evaluate(() =>
      performance.getEntriesByType('resource').map(({ name }) => name),
    )
    expect(fetched.filter((address) => address.includes('file.glb'))).toEqual([])

    await file.getByRole('button', { name: 'Load preview' }).click()
    await file.locator('model-viewer').waitFor()
  },
)
