import { expect, test } from 'vitest'
import { sharedInterface } from '../../support/browser.ts'
import { openCanvasWindow } from '../../support/canvas-window.ts'
import { node } from '../../support/canvas/canvas-boards.ts'

const app = sharedInterface()

test('a text that a model is writing outlives a reload', async () => {
  const [asked, written] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const { page, nodeOf, savedNodes } = await openCanvasWindow(app, {
    nodes: [node('poem', 'text', { instruction: 'Write of the fox' })],
    aside: () => {
      asked.resolve()
      return { text: 'The fox leaps.', until: written.promise }
    },
  })
  await nodeOf('poem').click()
  await page.locator('.canvas-run-button').click()
  await asked.promise
  await page.reload()
  await nodeOf('poem').waitFor()
  written.resolve()
  await expect.poll(async () => (await savedNodes())[0]!.data).toMatchObject({ text: 'The fox leaps.' })
})
