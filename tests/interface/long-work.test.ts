import { expect, test } from 'vitest'
import { sharedInterface } from '../support/browser.ts'
import { openProjectWindow } from '../support/project-window.ts'

const app = sharedInterface()

test('long work says that it runs, and how it ended, after its page is left', async () => {
  const { page, project } = await openProjectWindow(app)
  const toasts = page.locator('.ui-toasts')
  const held = async (address: string) => {
    const { promise, resolve } = Promise.withResolvers<void>()
    await page.route(address, async (route) => {
      await promise
      await route.fallback()
    })
    return resolve
  }
  const finishImport = await held('**/projects/import*')
  const finishCopy = await held('**/duplicate')
  await page.goto(new URL('#/projects', page.url()).href)
  await page
    .getByLabel('Import a ZIP file…')
    .setInputFiles({ name: 'Broken.zip', mimeType: 'application/zip', buffer: Buffer.from('no archive') })
  await page
    .getByRole('button', { name: `Actions for ${project.name}` })
    .first()
    .click()
  await page.getByRole('menuitem', { name: 'Duplicate' }).click()
  await toasts.getByText('Importing “Broken.zip”…').waitFor()
  await toasts.getByText(`Duplicating “${project.name}”…`).waitFor()

  await page.getByRole('button', { name: 'Home' }).first().click()
  await page.getByRole('heading', { name: 'Projects' }).waitFor({ state: 'detached' })
  finishImport()
  await toasts.getByText('The file is not a valid ZIP archive.').waitFor()
  finishCopy()
  await toasts.getByText(`Duplicated “${project.name}”`).waitFor()
  expect(await toasts.getByText('…').count()).toBe(0)
})

test('an undo that fails says so in another conversation, too', async () => {
  const steps = [{ calls: [{ name: 'write', args: { path: 'a.js', content: '1' } }] }, { text: 'Done.' }]
  const { page, prompt } = await openProjectWindow(app, { steps })
  await prompt.fill('Go on')
  await prompt.press('Enter')
  const { promise, resolve } = Promise.withResolvers<void>()
  await page.route('**/undo', async (route) => {
    await promise
    await route.fulfill({ status: 500, json: { error: 'No space left' } })
  })
  const undo = page.getByRole('button', { name: 'Undo', exact: true })
  await undo.click()
  await page.getByRole('button', { name: 'New conversation' }).first().click()
  await undo.waitFor({ state: 'detached' })
  resolve()
  await page.locator('.ui-toasts').getByText('No space left').waitFor()
})
