import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePlugin } from '../../plugins/plugin-folders.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'
import { goToSettings, openSettings } from './settings-window.ts'

const app = sharedInterface()

const manifest = {
  capabilities: { network: ['models.acme.test'] },
  configuration: { key: { type: 'secret', title: 'Key', description: 'From your Acme account' } },
  contributes: {
    themes: [{ id: 'moss', title: 'Moss', light: { '--color-accent': '#1a5c1a' } }],
    providers: [
      {
        id: 'cloud',
        title: 'Acme Cloud',
        api: 'openai-completions',
        baseUrl: 'https://models.acme.test/v1',
        apiKey: 'key',
        models: [{ id: 'fox-1', title: 'Fox One' }],
      },
    ],
  },
}

test("a plugin's provider takes and loses its key, and its theme replaces the palette", async () => {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), { manifest })
  const service = await startTestService({ environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } })
  await service.ask('/plugin-store/acme/kit/every-project', { on: true }, 'PUT')
  const { page } = await openSettings(app, 'providers', { service })

  await page.getByRole('button', { name: 'Connect Acme Cloud' }).click()
  await page.getByLabel('API key', { exact: true }).fill('made-up-key')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText('Fox One').waitFor()
  expect(await accessibilityProblems(page, 'main')).toEqual([])
  await page.getByRole('button', { name: 'Remove API key' }).click()
  await page.getByRole('group').getByRole('button', { name: 'Remove API key' }).click()
  await page.getByPlaceholder('Paste your Acme Cloud API key').waitFor()
  expect(await page.getByText('Fox One').count()).toBe(0)

  await page.getByRole('button', { name: 'Open plugin' }).click()
  await page.getByRole('tab', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Connect Acme Cloud' }).waitFor()
  await page.getByRole('button', { name: 'Connect Acme Cloud' }).click()
  await page.getByLabel('API key', { exact: true }).fill('another-key')
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Acme Cloud' }).getByText('Fox One').waitFor()

  await goToSettings(page, 'appearance')
  const accent = () =>
    page.evaluate(() => getComputedStyle(document.documentElement).getPropertyValue('--color-accent'))
  await page.getByRole('radio', { name: 'Moss From acme/kit' }).click()
  expect(await accent()).toBe('#1a5c1a')
  await page.getByRole('radio', { name: 'Warm' }).click()
  expect(await accent()).not.toBe('#1a5c1a')
})
