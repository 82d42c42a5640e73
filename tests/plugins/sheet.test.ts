/*
 * Follows plugin permissions through the interface in a browser. The first test goes from a chat
 * turn to the Plugins sheet, where it turns on a bundled plugin, allows one that lies among the
 * project's files, and makes and deletes a project copy. The second opens a folder whose contents
 * call for a bundled plugin and allows that plugin from the Game panel. Both point the service at
 * a temporary folder of bundled plugins and open their pages through the one shared `app`.
 */
import { cp, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PLUGIN_MANIFEST_PATH } from '#shared/plugins/plugin-package.ts'
import { accessibilityProblems, sharedInterface } from '../support/browser.ts'
import { openProjectWindow, showPanel } from '../support/project-window.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService } from '../support/test-service.ts'
import { EXAMPLE_PLUGIN, pluginManifest, writePlugin } from './plugin-folders.ts'

const app = sharedInterface()

test('the Plugins sheet turns a plugin on, allows the copy that a folder from elsewhere carries, and makes and deletes one', async () => {
  const bundled = await temporaryFolder()
  await cp(EXAMPLE_PLUGIN, join(bundled, 'example'), { recursive: true })
  const copy = JSON.stringify(pluginManifest({ capabilities: { composer: true } }))
  // Kit lies inside the workspace rather than among the bundled plugins, so it has to be allowed
  // before use. The `bad` folder beside it has no manifest, and the sheet must still list the
  // others.
  const { page, prompt, workspacePath } = await openProjectWindow(app, {
    environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled },
    steps: [{ text: 'Hi there' }],
    files: {
      [`.brivalto/plugins/acme/kit/${PLUGIN_MANIFEST_PATH}`]: copy,
      '.brivalto/plugins/acme/bad/notes': '',
    },
  })
  await prompt.fill('Hello')
  await page.keyboard.press('Enter')
  await page.locator('.turn').getByText('Hi there').waitFor()

  await page.locator('.project-name').click()
  await page.getByRole('menuitem', { name: 'Plugins' }).click()
  await page.getByRole('group', { name: /Level/ }).getByText('This plugin can do all that you can').waitFor()
  await page.getByRole('switch', { name: /Level/ }).click()
  await page.getByRole('switch', { name: /Level/, checked: true }).waitFor()
  // A locator is looked up afresh at each use. Waiting for it to be detached therefore means that
  // no button whose name begins with "Allow" is left.
  const allow = page.getByRole('button', { name: /^Allow/ })
  await page.getByRole('group', { name: 'Kit' }).getByText('Fill in the chat box').waitFor()
  expect(await accessibilityProblems(page, '.ui-sheet')).toEqual([])
  await allow.click()
  await allow.waitFor({ state: 'detached' })

  // The comparison is exact: turning on the bundled plugin is written to the project's file, while
  // allowing Kit leaves no entry there.
  const file = JSON.parse(await readFile(join(workspacePath, 'brivalto.json'), 'utf8'))
  expect(file.plugins).toEqual({ 'example/level-kit': true })

  const row = page.locator('.project-plugin', { hasText: 'Level' })
  // Without `exact`, the text search ignores case and accepts parts of longer texts, so other
  // wording with "copy" in it could match.
  const copyBadge = row.getByText('Copy', { exact: true })
  await row.getByRole('button').click()
  await page.getByRole('menuitem', { name: 'Copy into the project' }).click()
  await copyBadge.waitFor()
  await row.getByRole('button').click()
  await page.getByRole('menuitem', { name: 'Delete the copy' }).click()
  await copyBadge.waitFor({ state: 'detached' })
  // Each changed the workspace's version, which the window must have followed.
  await row.getByRole('switch').click()
  await row.getByRole('switch', { checked: false }).waitFor()
})

test('a plugin that a folder’s files call for says what it asks for before it may start the game', async () => {
  const bundled = await temporaryFolder()
  // The test never turns this plugin on. The `cave.json` in the opened folder matches its
  // `activation` files, and that alone makes the Game panel offer it.
  await writePlugin(join(bundled, 'engine'), {
    manifest: {
      id: 'acme/engine',
      displayName: 'Engine',
      activation: { files: ['cave.json'] },
      contributes: {
        commands: [
          { id: 'play', title: 'Play', run: { prompt: 'Play it.' }, slots: [{ slot: 'game.start' }] },
        ],
      },
    },
    native: 'export function activate() {}',
  })
  const service = await startTestService({ environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } })
  const workspacePath = await temporaryFolder()
  await writeFile(join(workspacePath, 'cave.json'), '{}')
  const project = await service.call('POST /projects', { body: { workspacePath, type: 'general' } })
  const { page } = await app.openPage(`#/projects/${project.id}`, { service })
  await page.getByRole('textbox', { name: 'Prompt' }).waitFor()
  await showPanel(page, 'Game')
  const allow = page.getByRole('button', { name: 'Allow Engine' })
  await page.getByText('can do all that you can on this computer').waitFor()
  expect(await accessibilityProblems(page, '.ui-empty')).toEqual([])
  await allow.click()
  // This button comes from the command in the plugin's `game.start` slot, so its appearance shows
  // that allowing the plugin took effect.
  await page.getByRole('button', { name: 'Play', exact: true }).waitFor()
})
