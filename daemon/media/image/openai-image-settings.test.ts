import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { KeyProtection } from '../../core/settings/key-protection.ts'
import { OpenAIImageSettingsStore } from './openai-image-settings.ts'

const model = { id: 'painter', name: ' ', template: 'gpt-image-2', enabled: true }
const separate = { mode: 'separate', baseUrl: 'https://relay.test/v1/', models: [model] }

/** A store on a file that an older version wrote, or on these changes of it. */
async function setUp(changes: object = {}) {
  const folder = await temporaryFolder()
  const path = join(folder, 'openai-images.json')
  await writeFile(path, JSON.stringify({ version: 1, ...separate, apiKey: 'plain-key', ...changes }))
  const store = new OpenAIImageSettingsStore(folder, new KeyProtection(folder))
  await store.load()
  return { store, saved: async () => JSON.parse(await readFile(path, 'utf8')) as unknown }
}

test('a plain key is protected at the next write, and stays only as long as its address', async () => {
  const { store, saved } = await setUp()
  await store.update({ ...separate, mode: 'connection', outputFormat: 'webp' })
  expect(await saved()).toEqual({
    version: 1,
    mode: 'connection',
    baseUrl: 'https://relay.test/v1',
    apiKey: expect.stringMatching(/^protected:/),
    models: [{ ...model, name: 'painter' }],
  })
  await store.update(separate)
  expect(await store.source()).toEqual({ baseUrl: 'https://relay.test/v1', apiKey: 'plain-key' })

  await store.update({ ...separate, mode: 'disabled', baseUrl: 'https://other.test' })
  expect(store.get().configured).toBe(false)
})

test("a key that can't be opened counts as missing and can be entered anew", async () => {
  const { store } = await setUp({ apiKey: 'protected:v1:store:AAAA' })
  await expect(store.source()).rejects.toThrow('Enter an image API key for this Base URL')
  expect(store.get().configured).toBe(false)
  await store.update({ ...separate, apiKey: 'new-key' })
  expect(store.get().configured).toBe(true)
})

test('settings that were cleared can be put back', async () => {
  const { store, saved } = await setUp()
  const restore = await store.clear()
  expect([store.get().mode, store.models()]).toEqual(['connection', undefined])
  await restore()
  expect(await saved()).toMatchObject({ mode: 'separate' })
})

test.each<[object, string]>([
  [{ mode: 'other' }, 'Choose an image connection'],
  [{ mode: 'disabled', baseUrl: undefined }, 'Base URL is required'],
  [{ baseUrl: 'https://other.test' }, 'Enter an image API key for this Base URL'],
  [{ apiKey: 'two words' }, 'Invalid image API key'],
  [{ models: Array.from({ length: 2001 }) }, 'Provide up to 2,000 image models'],
  [{ models: [{ ...model, id: 'two words' }] }, 'Enter a valid image model ID'],
  [{ models: [{ ...model, template: 'other' }] }, 'Choose an image model template and enable state'],
  [{ models: [model, model] }, 'Image model IDs must be unique'],
  [{ outputFormat: 'png' }, 'Choose an image format'],
])('an update is refused (%#)', async (changes, message) => {
  const { store, saved } = await setUp()
  const before = await saved()
  await expect(store.update({ ...separate, ...changes })).rejects.toThrow(message)
  expect(await saved()).toEqual(before)
})
