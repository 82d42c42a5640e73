import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePlugin, type TestPlugin } from '../../plugins/plugin-folders.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { connectModel } from '../../support/connected-model.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'

const app = sharedInterface()

const starter = (id: string, when: string) => ({
  id,
  title: `Start a ${id}`,
  run: { prompt: `Draw a ${id}` },
  slots: [{ slot: 'home.starters', when }],
})
const NOVEL = { id: 'novel', title: 'Visual novel', template: './template', preview: 'web' }
const PLUGIN: TestPlugin = {
  manifest: {
    contributes: {
      commands: [starter('map', "project.plugin('acme/kit')"), starter('cave', "platform == 'win32'")],
      projectTypes: [NOVEL],
    },
  },
  files: { 'template/index.html': '<h1>Chapter one</h1>' },
}

test("a plugin's starter fills the prompt, and a project of its type outlasts it", async () => {
  const service = await startTestService()
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  const source = { type: 'directory', path: await writePlugin(await temporaryFolder(), PLUGIN) } as const
  const { digest } = await service.ask<{ digest: string }>('/plugin-sources/inspect', { source })
  await service.ask('/plugin-sources/install', { source, digest })
  const { page } = await app.openPage('', { service })
  const button = (name: string) => page.getByRole('button', { name })

  await button('Start a map').waitFor()
  expect(await button('Start a cave').count()).toBe(0)
  expect(await accessibilityProblems(page, 'main')).toEqual([])
  await button('Start a map').click()
  await expect.poll(() => page.getByRole('textbox', { name: 'Prompt' }).textContent()).toBe('Draw a map')
  await page.keyboard.press('Escape')

  await button('Visual novel').click()
  await button('Start blank').click()
  await page.waitForURL(/#\/projects\/./)
  const [project] = await service.call('GET /projects')
  expect(project!.pluginType?.id).toBe('acme/kit:novel')
  expect(await readFile(join(project!.workspacePath, 'index.html'), 'utf8')).toBe('<h1>Chapter one</h1>')

  await service.ask('/plugin-store/acme/kit/1.0.0', undefined, 'DELETE')
  await page.evaluate(() => location.assign('#/projects'))
  await page.reload()
  await page.locator('main').getByText(project!.name).click()
  await page.getByRole('textbox').first().waitFor()
})

test('plugins that were never allowed say what they ask for before a project uses them', async () => {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), { manifest: { capabilities: { composer: true } } })
  const contributes = { projectTypes: [NOVEL] }
  await writePlugin(join(bundled, 'novels'), {
    ...PLUGIN,
    manifest: { id: 'acme/novels', capabilities: { 'project.files': 'read' }, contributes },
  })
  const service = await startTestService({ environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } })
  await service.ask('/settings/onboarding', { status: 'skipped', step: 'welcome' }, 'PUT')
  await connectModel(service, { steps: [{ text: 'Hi there' }], aside: 'Leap' })
  const { page } = await app.openPage('', { service })
  await page.getByRole('button', { name: 'Visual novel' }).click()
  await page.getByText('Read the project’s files').waitFor()
  await page.getByRole('radio', { name: 'Web game' }).click()
  await page.getByRole('textbox', { name: 'Prompt' }).click()
  await page.keyboard.type('Hello @Kit')
  await page.getByRole('option', { name: 'Kit' }).waitFor()
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')

  const dialog = page.getByRole('dialog', { name: 'New project' })
  await dialog.getByText('Fill in the chat box').waitFor()
  expect(await accessibilityProblems(page, '.ui-dialog')).toEqual([])
  expect(await service.call('GET /projects')).toEqual([])
  await dialog.getByRole('button', { name: 'Create and start' }).click()
  await page.locator('.turn').getByText('Hi there').waitFor()
})
