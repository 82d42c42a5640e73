import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { openCanvasWindow } from '../../support/canvas-window.ts'
import { node, nodeRef } from '../../support/canvas/canvas-boards.ts'
import { startMediaProviders } from '../../support/media/media-providers.ts'

const app = sharedInterface()
const at = (x: number) => ({ position: { x, y: 0 } })

test('with the switch on, edits go as operations, undo outlives the agent’s, and a node steps through its versions', async () => {
  const providers = await startMediaProviders()
  const { page, errors, project, model, surface, nodeOf, savedNodes } = await openCanvasWindow(app, {
    nodes: [node('words', 'text', { text: 'A fox' }, at(0)), node('hero', 'image', {}, at(460))],
    prepare: async (service) => {
      const { id: provider } = await service.ask<{ id: string }>(
        '/settings/models/providers/custom',
        providers.customProvider,
      )
      await service.ask('/image-models/default', { provider, id: 'openai-images' }, 'PUT')
    },
  })
  const loadedScripts = () => page.evaluate<string>('performance.getEntries().map(({ name }) => name).join()')
  expect(await loadedScripts()).not.toContain('op-board')
  await page.addInitScript(`operationBoardProjects = ['${project.id}']`)
  await page.reload()
  const writes: string[] = []
  page.on('request', (request) => {
    if (request.method() !== 'GET' && /\/boards\/main(\/ops)?$/.test(request.url()))
      writes.push(request.method())
  })
  const [words, hero] = [nodeOf('words'), nodeOf('hero')]
  const savedData = async (index: number) => (await savedNodes())[index]!.data

  await words.locator('.canvas-node-label').click()
  expect(await loadedScripts()).toContain('op-board')
  await words.getByRole('textbox').first().press('Control+End')
  await page.keyboard.type(' jumps')
  await expect.poll(() => savedData(0)).toMatchObject({ text: 'A fox jumps' })

  model.reply(
    { calls: [{ name: 'canvas_edit', args: { edits: [{ op: 'update', id: 'hero', title: 'Hero' }] } }] },
    { calls: [{ name: 'generate_image', args: { prompt: 'A red fox', nodeId: 'hero' } }] },
    { text: 'Drawn.' },
  )
  await page.getByRole('textbox', { name: 'Prompt', exact: true }).fill('Draw the hero')
  await page.keyboard.press('Enter')
  await page.locator('.turn').getByText('Drawn.').waitFor()
  const agentMark = hero.locator('.canvas-node-agent')
  await agentMark.waitFor()
  const { assetId: agentsPicture } = (await savedData(1)) as { assetId: string }

  await page.locator('.canvas-surface').press('Control+z')
  await expect
    .poll(savedNodes)
    .toMatchObject([{ data: { text: 'A fox' } }, { title: 'Hero', data: { assetId: agentsPicture } }])

  await words
    .getByRole('button', { name: 'Use this node to create' })
    .dragTo(hero.getByRole('button', { name: 'Add context' }))
  await surface.locator('[data-id="reads:hero:words"]').waitFor({ state: 'attached' })
  await hero.getByText('Hero', { exact: true }).click()
  const shown = Promise.withResolvers<void>() // the person goes back before the new picture is there
  await page.route('**/files/raw?*', (route) => shown.promise.then(() => route.fallback()))
  await hero.getByRole('textbox', { name: 'Image prompt' }).press('Enter')
  await hero.getByText('2/2').waitFor()
  expect(await savedData(1)).toMatchObject({ promptSource: nodeRef('words') })
  expect(await agentMark.count()).toBe(0)

  await hero.getByRole('button', { name: 'Previous version' }).click()
  await agentMark.waitFor()
  shown.resolve()
  await hero.getByRole('img', { name: 'Generated image' }).waitFor()
  await expect.poll(() => savedData(1)).toMatchObject({ assetId: agentsPicture })
  expect(await accessibilityProblems(page, '.react-flow__nodes')).toEqual([])
  expect(new Set(writes)).toEqual(new Set(['POST']))
  expect(errors.filter((error) => !error.includes('404'))).toEqual([]) // a new project has no cover
})
