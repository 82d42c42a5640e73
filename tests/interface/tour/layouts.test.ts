/*
 * Looks for controls that something else covers, in one project window with panels on the left and
 * in the middle. The chat is taken through four states, and in each the four middle panels are
 * brought up in turn with a fresh toast, which makes sixteen looks. What they find is gathered
 * with the panel and the chat's state, and compared only at the end, so one failure lists all of
 * it.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { sharedInterface } from '../../support/browser.ts'
import { openProjectWindow } from '../../support/project-window.ts'
import { playOneTurn } from './press-every-control.ts'
import { coveredControls } from './tour.ts'

const app = sharedInterface()

/** The panels that stand in the middle, each with an element that it has once it is drawn. */
const PANELS = {
  Game: '.preview-diagnostic',
  Canvas: '.canvas-toolbar',
  Code: '.code-text',
  Assets: '.assets-pane',
}

test('nothing covers a control, wherever the chat and the panels stand', { timeout: 120_000 }, async () => {
  // The page throws on purpose: the Game panel counts as drawn once `.preview-diagnostic` is
  // there. The second scripted answer is for the message sent between the looks.
  const window = await openProjectWindow(app, {
    files: { 'index.html': '<script>setTimeout(() => { throw new Error("Broken") })</script>' },
    steps: [{ text: 'It jumps.' }, { text: 'It jumps higher.' }],
  })
  const { page, prompt } = window
  await playOneTurn(window)
  await addPanel(page, 'Left', 'Design')
  await addPanel(page, 'Center', 'Code')
  await addPanel(page, 'Center', 'Assets')

  const covered: string[] = []
  const look = async (chat: string) => {
    for (const [panel, content] of Object.entries(PANELS)) {
      const area = page.getByRole('region', { name: 'Center' })
      await area.getByRole('tab', { name: panel }).click()
      await area.locator(content).waitFor()
      await bringUpToast(page)
      for (const problem of await coveredControls(page))
        covered.push(`${problem} (${panel} panel, chat ${chat})`)
    }
  }
  await look('open')
  await prompt.fill('Higher')
  await prompt.press('Enter')
  await page.locator('.floating-chat .turn').getByText('It jumps higher.').waitFor()
  await look('with an answer')
  await page.getByRole('button', { name: 'Fold' }).click()
  await look('folded')
  await page.getByRole('tab', { name: 'Chat' }).click()
  await look('in its panel')
  expect(covered).toEqual([])
})

async function bringUpToast(page: Page) {
  const toasts = page.locator('.ui-toast:not(.is-old)')
  // Marks the toasts that are still there, so that the wait below can only be met by the new one.
  // Without it, a toast left from the panel before would do.
  await toasts.evaluateAll((earlier) => earlier.forEach((toast) => toast.classList.add('is-old')))
  await page.locator('.project-name').click()
  await page.getByRole('menuitem', { name: 'Export' }).click()
  await toasts.waitFor()
}

async function addPanel(page: Page, area: string, panel: string) {
  await page.getByRole('region', { name: area }).getByRole('button', { name: 'Add a panel' }).click()
  await page.getByRole('menuitem', { name: panel }).click()
}
