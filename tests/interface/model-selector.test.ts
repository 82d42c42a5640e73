import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../support/browser.ts'

const app = sharedInterface()

test('the keyboard alone finds a model, and what was used before is at hand', async () => {
  const { page, errors } = await app.openPage('kit.html')
  const trigger = page.locator('.model-selector').first()
  const panel = page.getByRole('dialog', { name: 'Model' })
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await trigger.focus()
  await press('Enter')
  await panel.waitFor()
  expect(await accessibilityProblems(page, '[role=dialog]')).toEqual([])
  const everyModel = await panel.getByRole('option').allTextContents()
  expect(everyModel).toContain('GPT-6.1 Sol')

  await page.keyboard.type('sol codex')
  await press('Escape')
  expect(await panel.getByRole('option').allTextContents()).toEqual(everyModel) // nothing else was used yet
  await page.keyboard.type('sol codex')
  await press('Enter')
  await panel.waitFor({ state: 'detached' })
  expect(await trigger.textContent()).toBe('GPT-6.1 SolLow')
  expect(await trigger.evaluate((button) => button === document.activeElement)).toBe(true)

  await press('Enter')
  await panel.getByRole('radio', { name: 'ultra' }).click()
  await trigger.click()
  await panel.getByRole('button', { name: /^Fast mode/ }).click()
  await trigger.click()
  await press('ArrowDown', 'Enter') // the model from before
  expect(await trigger.textContent()).toBe('Claude Opus 4.8High')
  await trigger.click()
  expect(await panel.getByRole('option').allTextContents()).toEqual([
    'GPT-6.1 SolFast modeultra',
    'All models',
  ])
  expect(errors).toEqual([])
})
