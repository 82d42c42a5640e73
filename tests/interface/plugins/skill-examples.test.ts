import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { skillExamples } from '../../plugins/skill-examples.ts'
import { sharedInterface } from '../../support/browser.ts'
import { showPanel } from '../../support/project-window.ts'
import { openPluginWindow } from './plugin-window.ts'

const app = sharedInterface()

/** The page of the panel that is in front. */
function panelPage(page: Page, title: string) {
  return page.frameLocator(`.plugin-frame[title="${title}"]`).frameLocator('iframe')
}

test('the panels that the Skill for making plugins shows work in a project', async () => {
  const { panel, palette, assistant } = await skillExamples()
  const titled = (example: typeof panel, title: string) => ({
    ...example!,
    files: { ...example!.files, 'locales/en.json': JSON.stringify({ ...texts, 'panel.title': title }) },
  })
  const texts = JSON.parse(panel!.files['locales/en.json']!)
  const { page, errors, model, say, workspacePath } = await openPluginWindow(
    app,
    {
      'personal/example': panel!,
      'personal/palette': titled(palette, 'Palette'),
      'personal/assistant': assistant!,
    },
    { files: { 'index.html': '<h1>Leap</h1>' } },
  )
  await page.locator('.plugin-frame[title="Example"]').waitFor({ state: 'attached' })
  await showPanel(page, 'Example')
  await panelPage(page, 'Example').getByText('(web-game)').waitFor()

  await showPanel(page, 'Palette')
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
  await page.getByText('Added a dark blue.').waitFor()
  expect(JSON.parse(await readFile(join(workspacePath, 'palette.json'), 'utf8'))).toEqual([
    '#ff8800',
    '#112233',
  ])

  await showPanel(page, 'Assistant')
  const chat = panelPage(page, 'Assistant')
  await chat.getByRole('textbox', { name: 'Message' }).fill('Hello')
  await chat.getByRole('button', { name: 'Send' }).click()
  await chat.getByText('Leap').waitFor() // what the scripted model says when it has no tools
  await chat.getByRole('button', { name: 'New chat' }).click()
  await chat.getByText('Leap').waitFor({ state: 'detached' })
  expect(errors.filter((error) => !error.startsWith('Failed to load resource'))).toEqual([])
})
