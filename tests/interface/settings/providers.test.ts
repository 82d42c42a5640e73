/*
 * Connects, edits, uses and removes model providers through the settings pages, with local servers
 * in place of the real vendors. Small helpers find controls by their exact names, and the tests
 * combine them with direct calls to the service to see what was saved or to play a second window.
 * The tests cover custom providers, competing changes, vendors with media models, the address and
 * sign-in, and the ways in from elsewhere in the app. Several end in a real turn or a generated
 * asset, so a connection is proven by use and not just by what the page says.
 */
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { accessibilityProblems, sharedInterface } from '../../support/browser.ts'
import { openCanvasWindow } from '../../support/canvas-window.ts'
import { node } from '../../support/canvas/canvas-boards.ts'
import { startMediaAgent } from '../../support/media/media-agent.ts'
import { MEDIA_KEY, startMediaProviders } from '../../support/media/media-providers.ts'
import { startVendorServer, VENDOR_KEY } from '../../support/media/vendor-server/index.ts'
import { openProjectWindow } from '../../support/project-window.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { startTestService } from '../../support/test-service.ts'
import { choose, goToSettings, openSettings } from './settings-window.ts'

const app = sharedInterface()
/**
 * An unusual text, so that searching pages, requests and files for it gives no chance matches.
 */
const KEY = 'custom-secret-4711'

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })
const checkbox = (page: Page, name: string) => page.getByRole('checkbox', { name, exact: true })
/**
 * A label can also name something other than a field, such as a button or a region, so the match
 * is narrowed to inputs.
 */
const fill = (page: Page, label: string, text: string) =>
  page.getByLabel(label, { exact: true }).and(page.locator('input')).fill(text)
const shows = (page: Page, text: string) => page.getByText(text, { exact: true }).waitFor()

/** The box is drawn over its input, so the label takes the click. */
async function tick(page: Page, name: string) {
  const box = checkbox(page, name)
  // Flips the box instead of setting it, so the caller has to know its state: the first tick on an
  // enabled model turns it off.
  const before = await box.isChecked()
  await box.and(page.locator(':not([aria-disabled])')).locator('..').click()
  // Waits for the opposite state on a box that is enabled again, so the next step does not run
  // into a change still being saved. Being attached is enough, since the input itself lies under
  // the drawn box.
  await page
    .getByRole('checkbox', { name, exact: true, checked: !before, disabled: false })
    .waitFor({ state: 'attached' })
}

async function openProvider(page: Page, name: string) {
  // Searching first brings the row into a short list, and the heading confirms that the provider's
  // page has replaced it.
  await page.getByRole('searchbox', { name: 'Search providers' }).fill(name)
  await page.locator('.provider-row').getByText(name, { exact: true }).first().click()
  await page.getByRole('heading', { level: 1, name }).waitFor()
}

async function expectAccessible(page: Page) {
  expect(await accessibilityProblems(page, 'main, [role=dialog]')).toEqual([])
}

async function filesWith(folder: string, text: string) {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  const paths = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  // Latin-1 turns each byte into one character, so binary files can be searched as well without
  // decoding errors. A file that cannot be read counts as empty. Texts keep the order of the
  // paths, which lets the filter pair them by index.
  const texts = await Promise.all(paths.map((path) => readFile(path, 'latin1').catch(() => '')))
  return paths.filter((_path, at) => texts[at]!.includes(text))
}

test('a custom provider is connected, its models reach another window and a turn, and its key goes with it', async () => {
  const { page: chat, prompt, model, service } = await openProjectWindow(app)
  // Both pages share one browser context and one service, so the chat has to learn of the new
  // models without being reloaded.
  const page = await chat.context().newPage()
  await page.goto(new URL('#/settings/providers', chat.url()).href)
  // The list of models is refused, which leads to entering them by hand. The route applies to the
  // settings page alone.
  await page.route('**/providers/discover', (route) =>
    route.fulfill({ status: 502, json: { error: 'No list.' } }),
  )
  await button(page, 'Custom').click()
  await fill(page, 'Display name', 'Mine')
  await fill(page, 'Base URL', model.baseUrl)
  await fill(page, 'API key', KEY)
  await button(page, 'Connect').click()
  await expectAccessible(page)
  await button(page, 'Enter models yourself').click()
  // Enter with nothing entered must be refused, or the provider would be saved without a model.
  await page.keyboard.press('Enter')
  await page.getByRole('alert').getByText('Choose at least one model').waitFor()
  // A second click on Back must do no harm. The fields are not filled again before Connect, so
  // they have to keep their contents.
  await button(page, 'Back').dblclick()
  await button(page, 'Connect').click()
  await button(page, 'Enter models yourself').click()
  for (const id of ['frog', 'toad']) {
    await fill(page, 'Model ID', id)
    await page.keyboard.press('Enter')
  }
  // A double click must not create two providers. If it did, the switch "Enable Mine" would later
  // match twice, which Playwright treats as an error.
  await button(page, 'Add 2 models').dblclick()
  await page.getByRole('heading', { level: 1, name: 'Mine' }).waitFor()
  // A model that was just added is on, so this turns toad off.
  await tick(page, 'Enable toad')

  await chat.locator('.model-selector').first().click()
  // Both names contain an "o", so toad is absent from the result because it is off and not because
  // of the search.
  await chat.getByPlaceholder('Search models').fill('o')
  await chat.getByText('frog', { exact: true }).waitFor()
  await expect.poll(() => chat.getByText('toad', { exact: true }).count()).toBe(0)
  await chat.getByText('frog', { exact: true }).click()
  await chat.keyboard.press('Escape')
  model.reply({ text: 'Ribbit.' })
  await prompt.fill('Hello')
  await prompt.press('Enter')
  await chat.locator('.turn').getByText('Ribbit.').waitFor()
  // Requests without tools are passed over, since a turn may be accompanied by smaller ones. The
  // last request with tools is the one that carried the chosen model.
  expect(model.requests.findLast(({ body }) => body.tools?.length)!.body.model).toBe('frog')
  expect((await page.content()) + (await page.evaluate(() => JSON.stringify(localStorage)))).not.toContain(
    KEY,
  )

  await button(page, 'Back to Providers').click()
  await page.getByRole('switch', { name: 'Enable Mine' }).click()
  await page.getByRole('switch', { name: 'Enable Mine', checked: false, disabled: false }).waitFor()
  await page.getByText('Mine', { exact: true }).click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await button(page, 'Delete provider').click()
  await page.getByRole('switch', { name: 'Enable Mine' }).waitFor({ state: 'detached' })
  // Deleting the provider must leave its key in no readable file below the data directory,
  // whatever the file's format.
  expect(await filesWith(service.dataDirectory, KEY)).toEqual([])
})

test('each change to a custom provider keeps what another window saved meanwhile', async () => {
  // The two media servers keep separate logs of requests, which later shows which address was
  // asked.
  const [service, before, after] = await Promise.all([
    startTestService(),
    startMediaProviders(),
    startMediaProviders(),
  ])
  // Markup and 88 letters without a space, so the name must be shown as text and the page must
  // cope with its length.
  const name = `<b>${'long'.repeat(22)}</b>`
  const { id } = await service.ask<{ id: string }>('/settings/models/providers/custom', {
    ...before.customProvider,
    name,
  })
  const params = { providerId: id }
  const read = () => service.call('GET /settings/models/providers/:providerId/custom', { params })
  // Plays the other window. The settings are written as a whole, so they are read first and just
  // the given fields replaced; the id belongs to the address and is taken out of the body.
  const elsewhere = async (fields: object) => {
    const { id: _, ...settings } = await read()
    await service.call('PUT /settings/models/providers/:providerId/custom', {
      params,
      body: { ...settings, ...fields },
    })
  }
  const { page } = await openSettings(app, 'providers', { service, viewport: { width: 800, height: 1500 } })
  await openProvider(page, name)
  await checkbox(page, 'Enable openai-images').waitFor({ state: 'attached' })

  // The open page still shows the first server's address. Refreshing has to use the address and
  // key saved here, so the new key must not turn up in the first server's log.
  await elsewhere({ baseUrl: after.baseUrl, apiKey: KEY, hiddenModelIds: ['openrouter-videos'] })
  await button(page, 'Refresh models').click()
  await shows(page, 'Found 3 new models.')
  expect(JSON.stringify(before.requests)).not.toContain(KEY)
  await elsewhere({ name: 'Renamed' })
  // Turning off one model adds it to the hidden ones. The list must still hold the id hidden from
  // the other window, and the new name must survive too.
  await tick(page, 'Enable openai-images')
  expect(await read()).toMatchObject({
    name: 'Renamed',
    baseUrl: after.baseUrl,
    hiddenModelIds: expect.arrayContaining(['openai-images', 'openrouter-videos']),
  })

  await button(page, 'Edit API').click()
  await choose(page, 'Default language protocol', 'OpenAI Responses')
  // The form is already open when the address changes back. Saving it must send the changed
  // protocol without overwriting that address with the one the form was opened with.
  await elsewhere({ baseUrl: before.baseUrl, apiKey: MEDIA_KEY })
  await button(page, 'Save changes').click()
  await choose(page, 'Responses transport', 'HTTP / SSE')
  expect(await read()).toMatchObject({ api: 'openai-responses', baseUrl: before.baseUrl })

  await button(page, 'Add model').click()
  await fill(page, 'Model ID', 'all-round')
  await page.keyboard.press('Enter')
  await button(page, 'Edit model all-round').click()
  for (const use of ['Image', 'Video', '3D']) await tick(page, use)
  await page.getByText('Image settings').click()
  const references = page.getByLabel('Max reference images').first()
  await references.fill('')
  await page.getByText('Image settings').click()
  await button(page, 'Save').click()
  await references.and(page.locator(':focus')).fill('4') // refused, it unfolds and has the focus
  await page.getByText('Video settings').click()
  // The comma at the end is refused and the text stays as typed, so it can be corrected in place.
  // Without it, "6, 8" is saved as the numbers 6 and 8.
  await fill(page, 'Durations in seconds', '6, 8,')
  await button(page, 'Save').click()
  await page.getByRole('alert').waitFor()
  expect(await page.getByLabel('Durations in seconds').inputValue()).toBe('6, 8,')
  await fill(page, 'Durations in seconds', '6, 8')
  await expectAccessible(page)
  for (const fold of ['Video settings', '3D capabilities', 'Language settings'])
    await page.getByText(fold).click()
  await choose(page, 'Topology', 'Smart topology')
  // This box starts ticked, so the click turns textures off, and the saved defaults have both
  // texture and pbr as false.
  await tick(page, 'Supports textures')
  await tick(page, 'Thinking')
  await page.getByText('Reasoning settings').click()
  await choose(page, 'Reasoning levels', 'Custom')
  await tick(page, 'Max')
  await expectAccessible(page)
  await button(page, 'Save').click()
  await page.getByRole('region', { name: 'API balance' }).waitFor()
  // The poly count's upper limit of 15,000 was not typed anywhere in this test; it comes with the
  // settings chosen above. Max is saved as "max", while xhigh, which was not touched, is null.
  expect((await read()).models[0]).toMatchObject({
    thinkingLevelMap: { off: 'none', xhigh: null, max: 'max' },
    usages: {
      video: { durations: [6, 8] },
      '3d': { polycount: { max: 15_000 }, supportsPbr: false, defaults: { texture: false, pbr: false } },
    },
  })

  await button(page, 'Edit model all-round').click()
  await fill(page, 'Model display name', 'Unsaved')
  // With the service gone the save must fail, and the form has to stay open with the unsaved name
  // in it.
  await service.stop()
  await button(page, 'Save').click()
  await page.getByRole('alert').first().waitFor()
  expect(await page.getByLabel('Model display name').inputValue()).toBe('Unsaved')
})

test(
  'a vendor’s key and OpenAI’s image connection each end in a generated asset',
  { timeout: 120_000 },
  async () => {
    await using vendors = await startVendorServer()
    const relay = await startMediaProviders()
    const service = await startTestService(await vendors.serviceOptions(await temporaryFolder()))
    const { page } = await openSettings(app, 'providers', {
      service,
      viewport: { width: 1100, height: 1200 },
    })
    await shows(page, 'Connect a provider to start')
    await expectAccessible(page)
    for (const name of ['Volcengine Ark', 'Doubao Speech', 'Meshy']) {
      await openProvider(page, name)
      // The spaces around the key are deliberate, since pasted keys often bring some along.
      await fill(page, 'API key', ` ${VENDOR_KEY} `)
      await button(page, 'Save').click()
      // The search box belongs to the list of providers, so seeing it means that the key was
      // accepted and the page has gone back.
      await page.getByRole('searchbox').waitFor()
    }

    await openProvider(page, 'Doubao Speech')
    await button(page, /^Default voice/).click()
    await page.getByText('Custom Speaker ID…').click()
    // The text itself contains a space, which an ID may not have, so the field becomes invalid.
    await fill(page, 'Speaker ID', 'no spaces')
    expect(await page.locator('input:invalid').count()).toBe(1)
    await fill(page, 'Speaker ID', 'my-voice')
    await page.keyboard.press('Enter')
    // Each preview costs money, so a double click may lead to one paid request and no more.
    await button(page, 'Generate preview').first().dblclick()
    await page.locator('audio').waitFor()
    expect(vendors.paid()).toHaveLength(1)
    expect(await service.call('GET /settings/models/providers/volcengine-tts')).toMatchObject({
      defaultVoiceId: 'my-voice',
    })
    await expectAccessible(page)
    await page.getByRole('switch').click()
    // Switching the provider off must also disable its previews. Waiting for the second disabled
    // button shows that it is not just the first.
    await page.getByRole('button', { name: 'Generate preview', disabled: true }).nth(1).waitFor()
    await button(page, 'Back to Providers').click()

    await openProvider(page, 'Meshy')
    await page.getByText(/\d credits/).waitFor()
    await button(page, 'Edit models').click()
    await button(page, 'Add model').click()
    await fill(page, 'Model ID', 'meshy-9')
    await expectAccessible(page)
    await button(page, 'Add').click()
    await button(page, 'Delete meshy-9').click()
    await button(page, 'Delete').click()
    // Renames an official model and then restores it, which must bring the old name back.
    await button(page, 'Edit Meshy 6').click()
    await fill(page, 'Display name', 'Six')
    await page.keyboard.press('Enter')
    await button(page, 'Edit Six').click()
    await button(page, 'Restore official settings').click()
    await button(page, 'Edit Meshy 6').waitFor()
    await button(page, 'Hide all').click()
    // The total does not include the model that was added and deleted above.
    await shows(page, '0 shown / 7 total')
    await button(page, 'Delete provider').click()
    await expectAccessible(page)
    // The dialog's button has the same name as the one that opened it, and comes last on the page.
    await button(page, 'Delete provider').last().click()

    await openProvider(page, 'OpenAI')
    // Images get a key and an address of their own here, before any general OpenAI key has been
    // entered further down.
    await button(page, 'Connect image models').click()
    await fill(page, 'Image API key', MEDIA_KEY)
    await fill(page, 'Image Base URL', relay.baseUrl)
    await button(page, 'Fetch models').click()
    // Takes whichever model the server lists first, so the test does not depend on its name.
    await tick(page, 'Enable ' + (await page.locator('.model-list-text strong').first().textContent()))
    await expectAccessible(page)
    await button(page, 'Save').click()
    await shows(page, 'Image connection saved.')

    const agent = await startMediaAgent(service)
    const { models } = await service.call('GET /image-models/catalog', { query: {} })
    // Pairs each provider with the server that must have answered. The saved asset has to equal
    // that server's image, so a request sent to the wrong one would be noticed.
    for (const [provider, { results }] of [
      ['volcengine-ark', vendors],
      ['openai', relay],
    ] as const) {
      const imageModel = { provider, id: models.find((model) => model.provider === provider)!.id }
      const asset = await agent.saved(await agent.call('generate_image', { prompt: 'A fox', imageModel }))
      expect(asset.bytes).toEqual(results.image)
    }

    // With the image connection in use, the provider's general key and address are now set
    // separately, and each is confirmed by its own message.
    await button(page, /^OpenAI API key/).click()
    await fill(page, 'Enter OpenAI API key', 'sk-made-up')
    await button(page, 'Continue').click()
    await shows(page, 'API key updated.')
    await button(page, 'Edit Base URL').click()
    await fill(page, 'Base URL', relay.baseUrl)
    await button(page, 'Save').click()
    await shows(page, 'Base URL saved.')
    await button(page, 'Add model').click()
    await fill(page, 'Model ID', 'zz-mine')
    await button(page, 'Advanced').first().click()
    await expectAccessible(page)
    await button(page, 'Add').click()
    // The form goes away once the model is accepted, so the search below does not start too early.
    await page.getByRole('form', { name: 'Add model' }).waitFor({ state: 'detached' })
    await page.getByRole('searchbox', { name: 'Search models' }).fill('zz-')
    await tick(page, 'Enable zz-mine')
    await page.getByRole('searchbox', { name: 'Search models' }).clear()
    await expectAccessible(page)
  },
)

test('the address picks the filter, a local server starts from its preset, and a sign-in fails or is cancelled', async () => {
  const service = await startTestService()
  const { page, errors } = await openSettings(app, 'providers?kind=video', { service })
  // Waits for a selected tab, which makes each call an assertion about the filter.
  const selected = (name: string) => page.getByRole('tab', { name, selected: true }).waitFor()
  await selected('Video')
  await page.getByRole('tab', { name: '3D' }).click()
  await button(page, 'Connect Hyper3D').click()
  await page.getByText('API key required').first().waitFor()
  expect(await button(page, 'Sign in').count()).toBe(0) // this build has no accounts
  await button(page, 'Back to Providers').click()
  // The filter was changed by a click, not by the address, and must still be in place after a
  // visit to a provider.
  await selected('3D')
  await goToSettings(page, 'providers?kind=language')
  await selected('Language')

  await button(page, 'Connect Ollama').click()
  expect(await page.getByRole('dialog', { name: 'Connect Ollama' }).getByLabel('Base URL').inputValue()).toBe(
    'http://localhost:11434/v1',
  )
  await page.keyboard.press('Escape')

  const keys = join(service.dataDirectory, 'agent/auth.json')
  // Text that is not JSON makes the stored keys unreadable. Once the file is removed, trying again
  // must work without a restart of the service.
  await writeFile(keys, 'damaged')
  await button(page, 'Connect DeepSeek').click()
  await page.getByText('Keys and sign-ins cannot be read.').waitFor()
  await rm(keys)
  await button(page, 'Try again').click()
  await page.getByLabel('Enter DeepSeek API key').waitFor()
  // Leaving the page during an unfinished sign-in has to cancel it with a DELETE request. The wait
  // is set up first, because the click may send that request at once.
  const cancelled = page.waitForResponse(
    (response) => response.request().method() === 'DELETE' && response.url().includes('/model-auth/'),
  )
  await button(page, 'General').click()
  expect((await cancelled).ok()).toBe(true)
  expect(errors).toEqual([])
})

test('a canvas node, the model picker and an error card lead to the providers', async () => {
  const { page, model } = await openCanvasWindow(app, { nodes: [node('clip', 'video')] })
  // Checks the selected filter and that providers are listed, then goes back to the canvas, where
  // the next way in starts.
  const arriveAndLeave = async (filter: string) => {
    await page.getByRole('tab', { name: filter, selected: true }).waitFor()
    await page.locator('.provider-row').first().waitFor()
    await button(page, 'Back to app').click()
  }
  await page.locator('.react-flow__node').click()
  await page.locator('.canvas-flow').getByRole('button', { name: /model/i }).first().click()
  await page.getByRole('button', { name: 'Manage models' }).click()
  // The request came from a video node, so the list opens filtered to video. The general model
  // picker below carries no such hint and opens on All.
  await arriveAndLeave('Video')

  await page.locator('.model-selector').first().click()
  await button(page, 'Manage models').click()
  await arriveAndLeave('All')

  const prompt = page.getByRole('textbox', { name: 'Prompt', exact: true })
  // A 401 answer produces the error card, whose Settings button is the third way in.
  model.reply({ status: 401, error: 'Incorrect API key provided' })
  await prompt.fill('Hello')
  await prompt.press('Enter')
  await page.locator('.agent-error').getByRole('button', { name: 'Settings', exact: true }).click()
  await arriveAndLeave('All')
})
