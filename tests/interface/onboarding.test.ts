import { expect, onTestFinished, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../support/browser.ts'
import { startScriptedModelServer } from '../support/scripted-model-server.ts'
import { startTestService } from '../support/test-service.ts'

const app = sharedInterface()

test('a first start leads to a look, a language and a connected model', async () => {
  const model = await startScriptedModelServer({ models: ['small', 'large', 'text-embedding-1'] })
  onTestFinished(() => model.close())
  const service = await startTestService()
  const onboarding = async () => (await service.request('/settings/onboarding')).json()
  const { page } = await app.openPage('', { service })
  const heading = page.getByRole('heading', { level: 1 })
  await heading.filter({ hasText: 'Welcome to Brivalto' }).waitFor()
  expect(await accessibilityProblems(page)).toEqual([])

  await page.getByRole('radio', { name: 'Dark' }).check()
  await page.locator('html[data-appearance=dark]').waitFor()
  await page.getByRole('radio', { name: '简体中文' }).click()
  await heading.filter({ hasText: '欢迎使用' }).waitFor()
  await page.getByRole('radio', { name: 'English' }).click()
  await page.getByRole('button', { name: 'Continue' }).click()
  await heading.filter({ hasText: 'Which AI should build your games?' }).waitFor()
  await page.getByRole('button', { name: 'Skip for now' }).waitFor() // nothing could answer yet
  expect(await accessibilityProblems(page)).toEqual([])
  await page.reload() // the step is kept
  await heading.filter({ hasText: 'Which AI should build your games?' }).waitFor()

  await page.getByRole('button', { name: 'Add a custom provider' }).click()
  expect(await accessibilityProblems(page)).toEqual([])
  await page.keyboard.type('My models') // the first field has the focus
  await page.getByRole('textbox', { name: 'Base URL' }).fill(model.baseUrl)
  await page.getByRole('combobox', { name: 'Authentication' }).click()
  await page.getByRole('option', { name: 'No API key' }).click()
  await page.getByRole('button', { name: 'Connect', exact: true }).click()
  await page.getByRole('region').getByText('The service lists 3 models.').waitFor()
  expect(await page.getByRole('checkbox', { name: 'text-embedding-1' }).isDisabled()).toBe(true)
  await page.getByRole('checkbox', { name: 'large' }).check()
  await page.getByRole('textbox', { name: 'Model ID' }).fill('unlisted')
  await page.getByRole('button', { name: 'Add 2 models' }).click()
  await page.getByRole('button', { name: 'Edit · My models' }).click() // a key may turn out to be wrong later
  await heading.filter({ hasText: 'Edit provider' }).waitFor()
  await page.getByRole('button', { name: 'Cancel' }).click()

  await page.getByRole('button', { name: /^Default model/ }).click()
  await page.getByRole('option', { name: 'large' }).click()
  await page.getByRole('button', { name: 'Start making' }).click()
  await heading.filter({ hasText: 'What will you make?' }).waitFor()
  expect(await onboarding()).toEqual({ version: 1, status: 'completed', step: 'connect' })
  const { models, defaultModel } = await (await service.request('/models')).json()
  expect(models.map(({ id }: { id: string }) => id).toSorted()).toEqual(['large', 'unlisted'])
  expect(defaultModel.id).toBe('large')
})
