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
