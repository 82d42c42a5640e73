import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { PLUGIN_MANIFEST_PATH } from '#shared/plugins/plugin-package.ts'
import { pluginPackageFiles } from '#shared/plugins/template/index.ts'
import { PLUGIN_TEMPLATE_PARTS } from '#shared/plugins/template/parts.ts'
import { skillExamples } from '../../plugins/skill-examples.ts'
import { sharedInterface } from '../../support/browser.ts'
import { showPanel } from '../../support/project-window.ts'
import { openPluginWindow } from './plugin-window.ts'

const app = sharedInterface()

/** The page of the panel that is in front. */
function panelPage(page: Page, title: string) {
  return page.frameLocator(`.plugin-frame[aria-label="${title}"]`).frameLocator('iframe')
}

test('the panels of the template and of the Skill for making plugins work in a project', async () => {
  const { panel, palette, assistant } = await skillExamples()
  const titled = (example: typeof panel, title: string) => ({
    ...example!,
    files: { ...example!.files, 'locales/en.json': JSON.stringify({ ...texts, 'panel.title': title }) },
  })
  const texts = JSON.parse(panel!.files['locales/en.json']!)
  const wholeTemplate = pluginPackageFiles({
    publisher: 'personal',
    name: 'whole',
    displayName: 'Whole',
    description: 'Every part.',
    parts: PLUGIN_TEMPLATE_PARTS,
  })
  const whole = { manifest: JSON.parse(wholeTemplate[PLUGIN_MANIFEST_PATH]!), files: { ...wholeTemplate } }
  delete whole.files[PLUGIN_MANIFEST_PATH] // the window's own helper writes it
  const { page, errors, prompt, model, say, workspacePath } = await openPluginWindow(
    app,
    {
      'personal/example': panel!,
      'personal/palette': titled(palette, 'Palette'),
      'personal/assistant': assistant!,
      'personal/whole': whole,
    },
    { files: { 'index.html': '<h1>Leap</h1>' } },
  )
  await page.locator('.plugin-frame[aria-label="Example"]').waitFor({ state: 'attached' })
  const show = async (panel: string) => {
    await prompt.focus() // the window doesn't hear the keys that are pressed in a panel
    await showPanel(page, panel)
  }
  await show('Example')
  await panelPage(page, 'Example').getByText('(web-game)').waitFor()

  await show('Whole')
  const answered = page.waitForResponse(
    (response) => response.url().endsWith('/plugin-commands') && response.request().method() === 'POST',
  )
  await panelPage(page, 'Whole').getByRole('button', { name: 'Say hello' }).click()
  expect(await (await answered).json()).toEqual({ result: `Hello from ${workspacePath}` })

  await show('Palette')
  const colours = panelPage(page, 'Palette')
  await colours.getByRole('textbox', { name: 'New colour' }).fill('red')
  await colours.getByRole('textbox', { name: 'New colour' }).press('Enter')
  await colours.getByText('Write it like #5b6cff.').waitFor()
  await colours.getByRole('textbox', { name: 'New colour' }).fill('#FF8800')
  await colours.getByRole('textbox', { name: 'New colour' }).press('Enter')
  await colours.getByText('#ff8800').waitFor()
  model.reply(
    { calls: [{ name: 'personal__palette__add_color', args: { color: '#112233' } }] },
    { text: 'Added a dark blue.' },
  )
  await say('Add a dark blue')
  await colours.getByText('#112233').waitFor()
  await page.locator('.turn').getByText('Added a dark blue.').waitFor()
  expect(JSON.parse(await readFile(join(workspacePath, 'palette.json'), 'utf8'))).toEqual([
    '#ff8800',
    '#112233',
  ])

  await show('Assistant')
  const chat = panelPage(page, 'Assistant')
  await chat.getByRole('textbox', { name: 'Message' }).fill('Hello')
  await chat.getByRole('button', { name: 'Send' }).click()
  await chat.getByText('Leap').waitFor() // what the scripted model says when it has no tools
  await chat.getByRole('button', { name: 'New chat' }).click()
  await chat.getByText('Leap').waitFor({ state: 'detached' })
  expect(errors.filter((error) => !error.startsWith('Failed to load resource'))).toEqual([])
})
