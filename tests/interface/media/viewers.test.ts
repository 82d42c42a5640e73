import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'

const app = sharedInterface()

test('a drawing opens over the page, is copied as PNG, and any click closes it', async () => {
  const { page } = await app.openPage('kit.html', { permissions: ['clipboard-read', 'clipboard-write'] })
  await page.getByRole('button', { name: 'Open image 3' }).click()
  const picture = page.getByRole('dialog', { name: 'image 3' })
  expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
  await picture.getByRole('button').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy image' }).click()
  await page.getByText('Image copied').waitFor()
  expect(
    await page.evaluate(async () => (await navigator.clipboard.read()).flatMap(({ types }) => types)),
  ).toEqual(['image/png'])
  await picture.getByRole('button').click()
  await picture.waitFor({ state: 'detached' })
})

// Drawn without a graphics card, which takes its time.
test('a 3D model becomes a still picture, and plays in its details', async () => {
  const { page, errors } = await app.openPage('kit.html')
  await page.getByRole('button', { name: '3D models' }).click()
  // While its picture is made, the viewer in the tile is a button of that name as well.
  const tile = page.getByRole('button', { name: 'pyramid.glb' }).and(page.locator('.ui-media'))
  await tile.scrollIntoViewIfNeeded()
  await tile.locator('.model-thumbnail > img').waitFor()
  expect(await tile.locator('model-viewer').count()).toBe(0)

  await tile.click()
  const dialog = page.getByRole('dialog', { name: 'pyramid.glb' })
  await dialog.getByRole('button', { name: 'Pause' }).click()
  await dialog.getByRole('combobox', { name: 'Animation' }).click()
  expect(await page.getByRole('option').allTextContents()).toEqual(['turn around', 'hop'])
  expect(errors).toEqual([])
})

test('a part of a video is chosen with the keyboard and saved as a new one', async () => {
  const { page, errors } = await app.openPage('kit.html')
  await page.getByRole('button', { name: 'intro.webm' }).click()
  const dialog = page.getByRole('dialog', { name: 'intro.webm' })
  const save = dialog.getByRole('button', { name: 'Save as new video' })
  const end = dialog.getByRole('slider', { name: 'End' })
  await end.waitFor()
  expect(await save.isDisabled()).toBe(true)
  expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])

  await end.focus()
  for (const key of ['ArrowLeft', 'ArrowLeft', 'Shift+ArrowRight']) await page.keyboard.press(key)
  await dialog.getByText('0:00.0 to 0:02.0 · 2.0 s').waitFor()
  await save.click()
  await page.getByText(/^video\/webm, \d{4,} bytes$/).waitFor()
  expect(await save.isDisabled()).toBe(true) // the whole video is kept again
  expect(errors).toEqual([])
})
