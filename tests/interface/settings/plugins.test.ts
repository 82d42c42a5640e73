/*
 * Connects model providers that come from plugins, using the same settings pages as for built-in
 * ones. The first test writes a small plugin to a folder, turns it on, and follows its provider's
 * key and its theme through the interface. The second runs a plugin against a local vendor and
 * carries its media models from loading to a generated picture, then through editing, restoring,
 * adding and deleting. Interface steps are checked against the service's catalogues where the page
 * alone would not prove that something was saved.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { writePlugin } from '../../plugins/plugin-folders.ts'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { startMediaAgent } from '../../support/media/media-agent.ts'
import { startStudioService, startStudioVendor, STUDIO_KEY } from '../../support/media/studio-vendor.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'
import { listedPlugin } from '../plugins/sample-listing.ts'
import { goToSettings, openSettings } from './settings-window.ts'

const app = sharedInterface()

/**
 * The provider's apiKey is the name of the secret under configuration, not a key itself. That is
 * why the provider page can ask for it as an API key.
 */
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

test("a plugin's provider is offered, takes and loses its key, and its theme replaces the palette", async () => {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), { manifest })
  const service = await startTestService({ environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } })
  // The plugin is turned on before the window opens, so its provider and theme are there from the
  // first load.
  await service.ask('/plugin-store/acme/kit/every-project', { on: true }, 'PUT')
  const { page } = await openSettings(app, 'general', { service })
  const painter = listedPlugin('acme/painter', { adds: { providers: 1 }, providerKinds: ['image'] })
  const listing = { status: 'ready', plugins: [painter], blocked: [] }
  // The market's answer is replaced before the image providers are opened, since that page is
  // where a plugin that is not installed gets offered.
  await page.route('**/plugin-market?*', (route) => route.fulfill({ json: listing }))
  await goToSettings(page, 'providers?kind=image')
  await page.getByRole('button', { name: 'Connect acme/painter' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Get' }).waitFor()

  await goToSettings(page, 'providers')
  await page.getByRole('button', { name: 'Connect Acme Cloud' }).click()
  await page.getByLabel('API key', { exact: true }).fill('made-up-key')
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText('Fox One').waitFor()
  expect(await accessibilityProblems(page, 'main')).toEqual([])
  await page.getByRole('button', { name: 'Remove API key' }).click()
  // The first click only asks; the button that confirms has the same name and is found inside the
  // group that appears.
  await page.getByRole('group').getByRole('button', { name: 'Remove API key' }).click()
  await page.getByPlaceholder('Paste your Acme Cloud API key').waitFor()
  // The models leave the page together with the key.
  expect(await page.getByText('Fox One').count()).toBe(0)

  await page.getByRole('button', { name: 'Open plugin' }).click()
  await page.getByRole('tab', { name: 'Settings' }).click()
  await page.getByRole('button', { name: 'Connect Acme Cloud' }).waitFor()
  // The same provider is now connected from the plugin's own page, where the form is a dialog and
  // Enter sends it.
  await page.getByRole('button', { name: 'Connect Acme Cloud' }).click()
  await page.getByLabel('API key', { exact: true }).fill('another-key')
  await page.keyboard.press('Enter')
  await page.getByRole('dialog', { name: 'Acme Cloud' }).getByText('Fox One').waitFor()

  await goToSettings(page, 'appearance')
  // Reads the computed value, so it tells which palette won, not merely which one is selected.
  const accent = () =>
    page.evaluate(() => getComputedStyle(document.documentElement).getPropertyValue('--color-accent'))
  await page.getByRole('radio', { name: 'Moss From acme/kit' }).click()
  expect(await accent()).toBe('#1a5c1a')
  await page.getByRole('radio', { name: 'Warm' }).click()
  // Picking a built-in palette has to remove the colour that the plugin's theme had set.
  expect(await accent()).not.toBe('#1a5c1a')
})

test("a plugin's media models are listed, turned on, used, edited and restored", async () => {
  await using studio = await startStudioVendor()
  const service = await startStudioService(studio)
  const { page, errors } = await openSettings(app, 'providers', { service })
  // Exact names matter here: "Add" would otherwise also match "Add model", and "Delete" would
  // match "Delete sculptor-2".
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const model = (name: string) => page.getByRole('checkbox', { name: `Enable ${name}` })
  const imageModels = async () => (await service.call('GET /image-models/catalog')).models.map(({ id }) => id)

  await button('Connect Studio').click()
  await page.getByLabel('API key', { exact: true }).fill(STUDIO_KEY)
  await button('Save').click()
  await page.getByText('42 credits').waitFor()
  await button('Load models').click()
  await page.getByText('1 model was left out because the plugin described it incompletely.').waitFor()
  await model('Sketcher').click()
  await model('Flipbook').click()
  // Flipbook was clicked as well but is no image model, so it must not show up here, while painter
  // is listed without a click. The poll allows for the time that saving takes.
  await expect.poll(imageModels).toEqual(['painter', 'sketcher'])
  const agent = await startMediaAgent(service)
  const imageModel = { provider: 'plugin.example.studio.main', id: 'sketcher' }
  // Equal bytes show that the newly enabled model was really used and that the vendor's picture
  // arrived unchanged.
  const asset = await agent.saved(await agent.call('generate_image', { prompt: 'A fox', imageModel }))
  expect(asset.bytes).toEqual(studio.files.picture)

  await button('Edit Sculptor').press('Enter') // by key, so that its place has the focus afterwards
  await page.getByLabel('Default face count').fill('700000')
  await button('Save').last().click()
  // The refused number keeps the form open, with the field both focused and invalid. Filling it
  // through this locator proves that before 7000 replaces 700000.
  await page.getByLabel('Default face count').and(page.locator(':focus:invalid')).fill('7000')
  await page.getByLabel('Display name').fill('Carver')
  expect(await accessibilityProblems(page, 'main')).toEqual([])
  await button('Save').last().click()
  // The button is looked up under its new name, since the rename has changed its label. Focus has
  // to return to it all the same, or someone using the keyboard would lose their place.
  await expect
    .poll(() => button('Edit Carver').evaluate((each) => each === document.activeElement))
    .toBe(true)
  expect((await service.call('GET /model3d-models/catalog')).models[0]).toMatchObject({
    name: 'Carver',
    polycount: { default: 7000 },
  })
  await button('Edit Carver').click()
  await button('Restore official settings').click()
  await button('Edit Sculptor').waitFor()

  await button('Add model').click()
  await page.getByLabel('Model ID').fill('sculptor-2')
  const capabilities = page.locator('summary', { hasText: '3D capabilities' })
  const maximum = page.getByLabel('Maximum face count')
  await capabilities.click()
  await maximum.fill('')
  // Folds the section again, so that the emptied field is out of sight when Add is pressed.
  await capabilities.click()
  await button('Add').click()
  await maximum.and(page.locator(':focus')).fill('200000') // refused, it unfolds and has the focus
  await button('Add').click()
  await button('Delete sculptor-2').click()
  await button('Delete').click()
  await expect.poll(() => button('Delete sculptor-2').count()).toBe(0)
  expect(errors).toEqual([])
})
