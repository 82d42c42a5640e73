/*
 * Drives the canvas window in a browser against a test service, with one bundled plugin that
 * brings a node type and three commands. The test turns the plugin on over HTTP while the board is
 * open, then works through the add menu, the new node and the node menu as a person would. Results
 * come back as text on the page, and the last check reads the saved board. The steps build on each
 * other: the node made near the start is run, refused by a command, and finally kept after the
 * plugin is off.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePlugin, type TestPlugin } from '../../plugins/plugin-folders.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { openCanvasWindow } from '../../support/canvas-window.ts'
import { node } from '../../support/canvas/canvas-boards.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'

const app = sharedInterface()

/**
 * The plugin covers both kinds of run: a prompt that is put into the chat field, and native code
 * that gets the node's inputs and parameters. The `check` command throws for a node that isn't of
 * type `text`, so a single command can show success and failure.
 */
const PLUGIN: TestPlugin = {
  manifest: {
    contributes: {
      canvasNodes: [
        {
          id: 'echo',
          title: 'Echo',
          inputs: [{ id: 'words', title: 'Words', accepts: 'text' }],
          params: { times: { type: 'number', title: 'Times', default: 1 } },
          output: 'text',
          run: { native: 'echo' },
        },
      ],
      commands: [
        {
          id: 'fill',
          title: 'Fill the board',
          run: { prompt: 'Add five heroes.', insert: true },
          slots: [{ slot: 'canvas.add' }],
        },
        {
          id: 'games',
          title: 'Only in games',
          run: { prompt: 'Play.' },
          slots: [{ slot: 'canvas.add', when: "project.type == 'web-game'" }],
        },
        {
          id: 'check',
          title: 'Check node',
          run: { native: 'check', input: './input.json', changesFiles: false },
          slots: [{ slot: 'canvas.node' }],
        },
      ],
    },
  },
  files: { 'input.json': { type: 'object' } },
  native: `export function activate(context) {
    context.registerCommand('echo', ({ inputs, params }) => ({ text: inputs.words[0].text.repeat(params.times) }))
    context.registerCommand('check', ({ boardId, nodeType }) => {
      if (nodeType !== 'text') throw new Error('No text on ' + boardId)
    })
  }`,
}

test('a plugin that is turned on brings its node and commands to the open board, and its node outlasts it', async () => {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), PLUGIN)
  // The board starts with two nodes, so the node that the test adds is the third one and is found
  // at index 2 in the saved list.
  const { page, service, project, nodeOf, savedNodes } = await openCanvasWindow(app, {
    nodes: [
      node('words', 'text', { text: 'Fox' }),
      node('far', 'audio', {}, { position: { x: 1200, y: 0 } }),
    ],
    service: await startTestService({ environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } }),
  })
  const turn = (on: boolean) =>
    service.call('PUT /projects/:projectId/plugins/:publisher/:name', {
      params: { projectId: project.id, publisher: 'acme', name: 'kit' },
      body: { on },
    })
  const choose = (name: string) => page.getByRole('menuitem', { name }).click()
  // A press 8 pixels in from the node's corner lands on its edge area and not on the fields or
  // buttons further inside.
  const header = { position: { x: 8, y: 8 } }

  await turn(true)
  await page.getByRole('button', { name: 'Add node' }).click()
  await page.getByRole('menuitem', { name: 'Fill the board' }).waitFor()
  // The wait above proves that the menu has the plugin's entries, so a count of 0 here means that
  // the `when` condition kept this one out, not that the menu was still empty.
  expect(await page.getByRole('menuitem', { name: 'Only in games' }).count()).toBe(0)
  await choose('Echo')
  const echo = page.locator('.react-flow__node-plugin')
  // `words` has no source yet, and the native code reads `inputs.words[0]`, so the node can't run
  // before the reference is picked.
  expect(await echo.getByRole('button', { name: 'Run', exact: true }).isDisabled()).toBe(true)
  await echo.getByRole('button', { name: 'Pick from canvas' }).click()
  await page.getByRole('group', { name: 'Select reference: Fox' }).press('Enter')
  await page.keyboard.press('Escape')
  await echo.getByLabel('Times').fill('2')
  await echo.getByRole('button', { name: 'Run', exact: true }).click()
  // The text "Fox" repeated 2 times gives "FoxFox", which shows that both the linked input and the
  // changed parameter reached the native code.
  await echo.getByText('FoxFox').waitFor()
  expect(await accessibilityProblems(page, '.react-flow__node-plugin')).toEqual([])

  await page.getByRole('button', { name: 'Add node' }).click()
  await choose('Fill the board')
  await page.getByRole('textbox', { name: 'Prompt', exact: true }).getByText('Add five heroes.').waitFor()
  await nodeOf('words').click({ ...header, button: 'right' })
  await choose('Check node')
  await page.getByText('Check node: done').waitFor()
  // The echo node has a plugin type, so `check` throws, and its message carries the board's id,
  // "main".
  await echo.click({ ...header, button: 'right' })
  await choose('Check node')
  await page.getByText('No text on main').waitFor()
  await page.getByRole('button', { name: 'View log' }).click()
  await page.getByRole('dialog', { name: 'Log of acme/kit' }).waitFor()
  await page.keyboard.press('Escape')

  await turn(false)
  await expect.poll(() => echo.getByRole('button', { name: /^Remove|^Disconnect/ }).isDisabled()).toBe(true)
  // Turning the plugin off must leave the parameter and the last result on the board.
  expect((await savedNodes())[2]).toMatchObject({ data: { params: { times: 2 }, text: 'FoxFox' } })
})
