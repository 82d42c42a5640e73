import { cp, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PLUGIN_MANIFEST_PATH } from '#shared/plugins/plugin-package.ts'
import { sharedInterface } from '../support/browser.ts'
import { openProjectWindow } from '../support/project-window.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { EXAMPLE_PLUGIN, pluginManifest } from './plugin-folders.ts'

const app = sharedInterface()

test('the Plugins sheet turns a plugin on, and allows the copy that a folder from elsewhere carries', async () => {
  const bundled = await temporaryFolder()
  await cp(EXAMPLE_PLUGIN, join(bundled, 'example'), { recursive: true })
  const copy = JSON.stringify(pluginManifest({ capabilities: { composer: true } }))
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
  await page.getByText('Hi there').waitFor()

  await page.locator('.project-name').click()
  await page.getByRole('menuitem', { name: 'Plugins' }).click()
  await page.getByRole('switch', { name: /Level/ }).click()
  await page.getByRole('switch', { name: /Level/, checked: true }).waitFor()
  const allow = page.getByRole('button', { name: /^Allow/ })
  await allow.click()
  await allow.waitFor({ state: 'detached' })

  const file = JSON.parse(await readFile(join(workspacePath, 'brivalto.json'), 'utf8'))
  expect(file.plugins).toEqual({ 'example/level-kit': true })
})
