import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { openCanvasWindow } from '../../support/canvas-window.ts'
import { node, nodeRef } from '../../support/canvas/canvas-boards.ts'
import { filledTable } from '../../support/canvas/canvas-files.ts'
import { canvasFolder } from '../../support/canvas/canvas-store.ts'
import { startMediaProviders, testPicture } from '../../support/media/media-providers.ts'

const app = sharedInterface()
const at = (x: number, y = 0) => ({ position: { x, y } })
const HEADER = { position: { x: 8, y: 14 } }

test('a node is connected, renamed and set up through its own controls, whose keys never reach the board', async () => {
  const providers = await startMediaProviders()
  const { page, nodeOf, savedNodes, service, project } = await openCanvasWindow(app, {
    nodes: [
      node('words', 'text', { text: 'A fox' }, at(0)),
      node('picture', 'image', {}, at(460)),
      node('shape', 'model-3d', {}, at(0, 400)),
    ],
    prepare: (service) => service.ask('/settings/models/providers/custom', providers.customProvider),
  })
  const picture = nodeOf('picture')
  const saved = async () => (await savedNodes())[1]
  await nodeOf('words')
    .getByRole('button', { name: 'Use this node to create' })
    .dragTo(picture.getByRole('button', { name: 'Add context' }))

  await nodeOf('words').press('Alt+Shift+ArrowRight')
  await expect
    .poll(async () => (await savedNodes())[0])
    .toMatchObject({ ...at(0), width: expect.any(Number) })

  await picture.click(HEADER)
  await picture.getByRole('button', { name: 'Rename Image' }).click()
  await picture.getByRole('textbox', { name: 'Rename Image' }).fill('Hero')
  await page.keyboard.press('Enter')
  await picture.getByRole('button', { name: /^Aspect ratio/ }).click()
  for (const key of ['ArrowDown', 'ArrowRight', 'Delete', 'Backspace', 'Enter'])
    await page.keyboard.press(key)
  await expect.poll(saved).toMatchObject({
    title: 'Hero',
    ...at(460),
    data: { promptSource: nodeRef('words'), params: { aspectRatio: expect.not.stringMatching(/^1:1$/) } },
  })
  expect(await accessibilityProblems(page, '.react-flow__nodes')).toEqual([])

  // Enter that chooses a candidate of an input method must not start a paid generation.
  const prompt = picture.getByRole('textbox', { name: 'Image prompt' })
  const devtools = await page.context().newCDPSession(page)
  await prompt.click()
  await devtools.send('Input.imeSetComposition', { text: 'hu', selectionStart: 2, selectionEnd: 2 })
  await prompt.dispatchEvent('keydown', { key: 'Enter', isComposing: true })
  await devtools.send('Input.insertText', { text: '狐' })
  await expect.poll(saved).toMatchObject({ data: { prompt: '狐' } })
  expect(providers.paid()).toEqual([])

  // What the agent writes meanwhile stays beside a composed word.
  await devtools.send('Input.imeSetComposition', { text: 'tiao', selectionStart: 4, selectionEnd: 4 })
  const ops = [{ op: 'update-node', id: 'picture', patch: { title: 'Fox', data: { prompt: '小狐' } } }]
  await service.ask(`/projects/${project.id}/canvas/boards/main/ops`, { ops })
  await picture.getByRole('button', { name: 'Rename Fox' }).waitFor()
  await devtools.send('Input.insertText', { text: '跳' })
  await expect.poll(saved).toMatchObject({ data: { prompt: '小狐跳' } })

  await prompt.click({ modifiers: ['Shift'] }) // selects text, and leaves the node selected
  await page.keyboard.press('Enter')
  await picture.getByRole('img', { name: 'Generated image' }).waitFor()
  expect(providers.paid()).toHaveLength(1)

  await nodeOf('shape').click(HEADER)
  await nodeOf('shape')
    .getByRole('button', { name: /No 3D model/ })
    .press('Enter') // a click could be lost while the board brings the panel into view
  await page.getByRole('button', { name: 'Manage models' }).waitFor()
  expect(await page.getByText(/Sign in/).count()).toBe(0) // this build has no account service
})

test('a picture is fetched when it comes into sight, and a damaged one says so', async () => {
  const picture = await testPicture()
  const files = { near: picture, far: picture, damaged: picture.subarray(0, 40) }
  const { page, nodeOf, surface } = await openCanvasWindow(app, {
    prepare: async ({ url, token }, { id, workspacePath }) => {
      const nodes = []
      for (const [name, bytes] of Object.entries(files)) {
        const answer = await fetch(
          `${url}/projects/${id}/canvas/assets?name=${name}.png&mediaType=image/png`,
          {
            method: 'POST',
            headers: { authorization: `Bearer ${token}`, 'content-type': 'application/octet-stream' },
            body: new Uint8Array(bytes),
          },
        )
        const { id: assetId } = (await answer.json()) as { id: string }
        nodes.push(node(name, 'asset', { assetId }, name === 'far' ? at(0, 30_000) : at(nodes.length * 200)))
      }
      await canvasFolder(workspacePath).writeBoard(nodes)
    },
  })
  const fetched = new Set<string>() // the page before the reload may still be fetching
  page.on('request', (request) => {
    const [picture] = /(?:near|far)\.png/.exec(request.url()) ?? []
    if (picture) fetched.add(picture)
  })
  await page.reload()
  // A turn of the wheel moves the board by only a part of its distance.
  const panTo = async (id: string) => {
    await surface.hover()
    const turnWheel = async () => {
      const distance = (await nodeOf(id).boundingBox())!.y - 300
      await page.mouse.wheel(0, distance)
      return Math.abs(distance)
    }
    await expect.poll(turnWheel).toBeLessThan(100)
  }
  await panTo('near')
  await nodeOf('near').getByRole('img', { name: 'near.png' }).waitFor()
  await nodeOf('damaged').getByText('The file is damaged').waitFor()
  expect([...fetched]).toEqual(['near.png'])

  await panTo('far')
  await nodeOf('far').getByRole('img', { name: 'far.png' }).waitFor()
})

test('three texts that models write at once leave the window free, and each can be stopped', async () => {
  const { page, nodeOf, savedNodes, read, model } = await openCanvasWindow(app, {
    prepare: async (_service, { workspacePath }) => {
      const files = canvasFolder(workspacePath)
      await files.write('documents/plan.md', 'My plan.')
      await files.write('tables/items.json', filledTable(2, 2))
      await files.writeBoard(
        [
          node('poem', 'text', { text: 'My words.' }),
          node('plan', 'document', { documentId: 'plan' }, at(500)),
          node('stats', 'table', { tableId: 'items' }, at(1000)),
        ],
        { documents: [{ id: 'plan', title: 'Plan' }], tables: [{ id: 'items', title: 'Items' }] },
      )
    },
    aside: () => ({ text: 'The words of a model.', until: new Promise(() => {}) }),
  })
  const panel = (id: string) => nodeOf(id).locator('.canvas-composer')
  for (const [index, id] of ['poem', 'plan', 'stats'].entries()) {
    await nodeOf(id).locator('.canvas-node-label').click()
    await panel(id).getByRole('textbox').fill('Write')
    await panel(id).locator('.canvas-run-button').click()
    await model.request(index)
  }
  for (const [index, id] of ['poem', 'plan', 'stats'].entries()) {
    await nodeOf(id).locator('.canvas-node-label').click()
    const stop = panel(id).getByRole('button', { name: 'Stop generating' })
    await stop.click()
    expect(await model.requests[index]!.ended).toBe('aborted')
    await stop.waitFor({ state: 'detached' })
    expect(await page.getByRole('alert').count()).toBe(0)
  }
  expect((await savedNodes())[0]!.data).toMatchObject({ text: 'My words.' })
  expect(await read('documents/plan.md')).toBe('My plan.')
})

test('a click that comes too late to stop a text orders no other one', async () => {
  const written = Promise.withResolvers<void>()
  const { page, nodeOf, savedNodes, model } = await openCanvasWindow(app, {
    nodes: [node('poem', 'text', { instruction: 'Write of the fox' })],
    aside: () => ({ text: 'The fox leaps.', until: written.promise }),
  })
  await nodeOf('poem').click()
  const button = page.locator('.canvas-run-button')
  await button.click()
  await model.request(0)
  await button.evaluate((element: HTMLButtonElement) => {
    new MutationObserver(() => element.click()).observe(element, { attributeFilter: ['aria-label'] })
  })
  written.resolve()
  await page.getByRole('button', { name: 'Write text', disabled: false }).waitFor()
  expect((await savedNodes())[0]!.data).toMatchObject({ text: 'The fox leaps.' })
  expect(model.requests).toHaveLength(1)
})

test('the failure of a text that one has begun shows clear of the toolbar', async () => {
  const { page, nodeOf } = await openCanvasWindow(app, {
    nodes: [node('poem', 'text', { instruction: 'Write of the fox' })],
    aside: () => ({ status: 401 }),
    page: { viewport: { width: 1440, height: 600 } },
  })
  await nodeOf('poem').click()
  const panel = nodeOf('poem').locator('.canvas-composer')
  const toolbar = (await page.locator('.canvas-toolbar').boundingBox())!
  const room = () => panel.evaluate((element, top) => top - element.getBoundingClientRect().bottom, toolbar.y)
  await expect.poll(room).toBe(16)
  await nodeOf('poem').getByRole('textbox', { name: 'Text', exact: true }).fill('A fox')
  await panel.locator('.canvas-run-button').click()
  await panel.getByRole('alert').waitFor()
  await expect.poll(room).toBe(16)
})
