/*
 * Runs the settings store against real files in a temporary folder and checks both what it answers
 * and what is on disk. The first group covers the preferences file: defaults, damaged files, data
 * from newer versions and 3D models. The second covers custom providers, whose data is split
 * between the two files, including rollback and the move of older image models. Every test gets a
 * fresh folder and store.
 */
import { mkdtemp, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { model3DPreset } from '#shared/media/model3d/model3d-presets.ts'
import { defaultImageSettings } from '#shared/models/custom-models/index.ts'
import {
  normalizeCustomProvider,
  normalizeCustomProviderModel,
} from '../custom-providers/custom-provider-validation.ts'
import { ProviderModelSettingsStore } from './index.ts'

let folder: string
let store: ProviderModelSettingsStore
/**
 * The caller's step for tests in which it has nothing to do and succeeds.
 */
const done = async () => {}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'provider-settings-'))
  // One folder serves as both data and agent directory; the two file names differ, so they don't
  // collide.
  store = new ProviderModelSettingsStore(folder, folder)
})
afterEach(() => rm(folder, { recursive: true }))

const read = (name: string) => readFile(join(folder, name), 'utf8')
const preferences = async () => JSON.parse(await read('model-visibility.json')) as Record<string, unknown>
const write = (value: unknown) => writeFile(join(folder, 'model-visibility.json'), JSON.stringify(value))
/**
 * Replaces the file behind the store's back and reads it in, as after a start with existing
 * settings.
 */
async function load(value: unknown) {
  await write(value)
  await store.load()
}

describe('preferences', () => {
  test('everything is on and visible until the person says otherwise', async () => {
    await store.load()
    expect(store.providerVisibility('openai')).toEqual({
      configured: false,
      enabled: true,
      hiddenModelIds: [],
    })
    // Plain objects inherit a "constructor" property, so a lookup that isn't limited to own keys
    // would find a function here.
    expect(store.isVisible({ provider: 'constructor', id: 'a' })).toBe(true)
    expect(store.responsesTransport('openai')).toBe('auto')

    await store.setVisibility('openai', ['a', 'b'], false)
    // Showing a again must leave b hidden.
    await store.setVisibility('openai', ['a'], true)
    await store.setEnabled(['openai', 'azure'], false)
    await store.setResponsesTransport('openai', 'sse')
    expect(await preferences()).toEqual({
      version: 1,
      hidden: { openai: ['b'] },
      disabled: ['openai', 'azure'],
      responsesTransports: { openai: 'sse' },
    })
    // Reading and writing for the owner, nothing for group and others.
    expect((await stat(join(folder, 'model-visibility.json'))).mode & 0o777).toBe(0o600)

    // A second store proves that the state comes from the file and not from memory.
    const reopened = new ProviderModelSettingsStore(folder, folder)
    await reopened.load()
    expect(reopened.providerVisibility('openai')).toEqual({
      configured: true,
      enabled: false,
      hiddenModelIds: ['b'],
    })
  })

  // The last case passes the schema and fails in the check of reasoning levels that follows it.
  test.each([
    [{ version: 2, hidden: {} }, 'Invalid model visibility settings'],
    [{ version: 1, hidden: { a: [1] } }, 'Invalid model visibility settings'],
    [{ version: 1, hidden: {}, disabled: 'a' }, 'Invalid disabled providers'],
    [{ version: 1, hidden: {}, customProviders: { a: {} } }, 'Invalid custom providers'],
    [{ version: 1, hidden: {}, nativeModels3D: { other: [] } }, 'Invalid native 3D models'],
    [{ version: 1, hidden: {}, defaultMusicModel: { provider: '', id: 'a' } }, 'Invalid default media model'],
    [
      {
        version: 1,
        hidden: {},
        customProviders: { a: { authentication: 'none', reasoningCapabilities: { m: { turbo: 'x' } } } },
      },
      'Invalid reasoning levels',
    ],
  ])('%j is refused, left as it is, and stops every change: %s', async (value, message) => {
    await write(value)
    await expect(store.load()).rejects.toThrow(message)
    const refused = 'Model preferences are unreadable; fix or update the file before changing settings'
    await expect(store.setEnabled('openai', false)).rejects.toThrow(refused)
    // Takes the path that writes both files, where a rollback could also overwrite the damaged
    // file.
    await expect(store.removeProviderSettings('openai', done)).rejects.toThrow(refused)
    expect(await preferences()).toEqual(value)
    // A successful load lifts the refusal without a new store.
    await load({ version: 1, hidden: {} })
    await store.setEnabled('openai', false)
    expect(store.isEnabled('openai')).toBe(false)
  })

  test('what a newer version wrote stays', async () => {
    // The note is a field that the schema doesn't name; it must survive changes to other settings.
    const image = { provider: 'a', id: 'b', note: 'newer' }
    await load({
      version: 1,
      hidden: {},
      responsesTransports: { openai: 'carrier-pigeon' },
      mediaGenerationOff: ['image', 'smell'],
      defaultImageModel: image,
      other: true,
    })
    expect(store.mediaGenerationOff()).toEqual(['image'])
    // The unknown mode already reads as "auto", so this must not touch the file.
    await store.setResponsesTransport('openai', 'auto')
    await store.setMediaGenerationOff('video')
    // Known usages come first in their own order, and the unknown "smell" follows.
    expect(await preferences()).toMatchObject({
      responsesTransports: { openai: 'carrier-pigeon' },
      mediaGenerationOff: ['image', 'video', 'smell'],
      defaultImageModel: image,
      other: true,
    })
    // A different model replaces the whole object, so the note goes. Choosing a model also turns
    // image generation back on.
    await store.setDefaultMediaModel('image', { provider: 'a', id: 'c' })
    expect(await preferences()).toMatchObject({ mediaGenerationOff: ['video', 'smell'] })
    expect((await preferences()).defaultImageModel).toEqual({ provider: 'a', id: 'c' })
  })

  test('official 3D versions are changed and put back, own ones added and deleted', async () => {
    const t2 = model3DPreset('meshy', 'meshy-t2')!
    const own = { ...t2, id: 'mine' }
    // No create flag: the official id exists already, so this stores a changed copy.
    await store.saveModel3D('meshy', { ...t2, name: 'Fast' })
    await store.saveModel3D('meshy', own, true)
    expect(store.models3D('meshy').map(({ name }) => name)[0]).toBe('Fast')
    // Own versions come after the official ones.
    expect(store.models3D('meshy').at(-1)?.id).toBe('mine')
    // An official id counts as taken even though the person never added it.
    await expect(store.saveModel3D('meshy', t2, true)).rejects.toThrow('A model with this ID already exists')
    await expect(store.removeModel3D('meshy', 'meshy-t2')).rejects.toThrow(
      'Only custom versions can be deleted',
    )
    // A reset needs an official version to go back to, and "mine" has none.
    await expect(store.removeModel3D('meshy', 'mine', true)).rejects.toThrow('Official model not found')
    await store.removeModel3D('meshy', 'meshy-t2', true)
    await store.removeModel3D('meshy', 'mine')
    // The empty lists remain. The hidden key comes from adding and deleting "mine", which both
    // clear its id from that list.
    expect(await preferences()).toEqual({ version: 1, hidden: { meshy: [] }, nativeModels3D: { meshy: [] } })
  })
})

describe('custom providers', () => {
  const model = (id: string, more: object = {}) => ({
    id,
    name: id,
    contextWindow: 1000,
    maxTokens: 100,
    reasoning: true,
    supportsImages: false,
    ...more,
  })
  // Goes through the real normalizer, so the tests save what it returns and not the raw input.
  const relay = (more: object = {}) =>
    normalizeCustomProvider({
      name: 'Relay',
      api: 'anthropic-messages',
      baseUrl: 'http://localhost:1/v1',
      authentication: 'api_key',
      ...more,
    })

  test('language models go to the model file, the rest to the preferences', async () => {
    // Makes "pic" an image model without language use, so it must be absent from the model file
    // below.
    const usages = { image: defaultImageSettings() }
    const settings = relay({
      models: [model('chat', { thinkingMode: 'adaptive' }), model('pic', { usages })],
      hiddenModelIds: ['chat'],
    })
    await store.saveCustomProvider('custom-1', settings, done)
    // Adaptive thinking turns into a compat flag, the missing prices become zeros, and the base
    // URL has lost its version suffix.
    expect(JSON.parse(await read('models.json'))).toEqual({
      providers: {
        'custom-1': {
          name: 'Relay',
          api: 'anthropic-messages',
          baseUrl: 'http://localhost:1',
          models: [
            {
              id: 'chat',
              name: 'chat',
              contextWindow: 1000,
              maxTokens: 100,
              reasoning: true,
              input: ['text'],
              compat: { forceAdaptiveThinking: true },
              cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
            },
          ],
        },
      },
    })
    // The view is put together from both files and must give back exactly what was saved, with the
    // id added.
    const view = { id: 'custom-1', ...settings }
    expect(await store.customProvider('custom-1')).toEqual(view)
    expect(await store.customProviderCatalog()).toEqual([view])
    expect(store.isCustom('custom-1')).toBe(true)
    expect(store.isVisible({ provider: 'custom-1', id: 'chat' })).toBe(false)
  })

  test("an edit keeps the person's comments, prices and untouched models", async () => {
    await store.saveCustomProvider(
      'custom-1',
      relay({ models: [model('a', { thinkingMode: 'budget' }), model('b')] }),
      done,
    )
    const text = await read('models.json')
    // Plays the person's edit by hand: a comment above the id of a, and a price on the first
    // model.
    await writeFile(
      join(folder, 'models.json'),
      text.replace('"id": "a"', '// dear\n          "id": "a"').replace('"input": 0', '"input": 3'),
    )
    // Renames a, drops b and adds c, so one edit covers a changed, a removed and a new model.
    const changed = relay({ models: [model('a', { name: 'A', thinkingMode: 'automatic' }), model('c')] })
    await store.saveCustomProvider('custom-1', changed, done)
    const edited = await read('models.json')
    // The comment is still in its place while the name right below the id has changed.
    expect(edited).toContain('// dear\n          "id": "a",\n          "name": "A"')
    expect(edited).toContain('"input": 3')
    expect(edited).not.toContain('forceAdaptiveThinking')

    // Saved without models, so a and c stay and follow the provider's new API.
    await store.saveCustomProvider('custom-1', relay({ api: 'openai-completions' }), done)
    const view = await store.customProvider('custom-1')
    expect(view?.models.map(({ id, api }) => [id, api])).toEqual([
      ['a', 'openai-completions'],
      ['c', 'openai-completions'],
    ])
  })

  test('names are told apart without case', async () => {
    await store.saveCustomProvider('custom-1', relay(), done)
    // Differs from the first name in case and a trailing space, neither of which makes it a new
    // name.
    await expect(store.saveCustomProvider('custom-2', relay({ name: 'RELAY ' }), done)).rejects.toThrow(
      'A custom provider with this name already exists. Choose a different display name.',
    )
    // A provider doesn't conflict with itself, so its own name may change case.
    await store.saveCustomProvider('custom-1', relay({ name: 'RELAY' }), done)
  })

  test('a step that fails puts both files back', async () => {
    // Fails after both files have been written, which is the latest point at which a rollback is
    // due.
    const fail = () => Promise.reject(new Error('runtime'))
    await expect(store.saveCustomProvider('custom-1', relay(), fail)).rejects.toThrow('runtime')
    // There was no model file before. The rollback writes the text that stands for a missing one.
    expect(await read('models.json')).toBe('{}\n')
    expect(await preferences()).toEqual({ version: 1, hidden: {} })
    expect(store.isCustom('custom-1')).toBe(false)

    await store.saveCustomProvider('custom-1', relay({ models: [model('a')] }), done)
    // Gives the removal a default model to clear, and the rollback one to bring back.
    await store.setDefaultImageModel({ provider: 'custom-1', id: 'a' })
    const before = [await read('models.json'), await preferences()]
    await expect(store.removeProviderSettings('custom-1', fail)).rejects.toThrow('runtime')
    expect([await read('models.json'), await preferences()]).toEqual(before)

    await store.removeProviderSettings('custom-1', done)
    // The default model and the hidden key are gone with the provider; an empty customProviders
    // record stays.
    expect(await preferences()).toEqual({ version: 1, hidden: {}, customProviders: {} })
    expect(JSON.parse(await read('models.json'))).toEqual({ providers: {} })
  })

  test('single models are added and removed, also to a built-in provider', async () => {
    const added = normalizeCustomProviderModel(model('new'), 'openai-responses', 'http://localhost')
    await store.saveCustomProvider('custom-1', relay({ models: [model('a')] }), done)
    // The two take different paths: openai is changed in the model file alone, custom-1 is saved
    // as a whole provider in both files.
    for (const provider of ['openai', 'custom-1']) {
      await store.addCustomModel(provider, added)
      await expect(store.addCustomModel(provider, added)).rejects.toThrow(
        'A model with this ID already exists',
      )
      expect((await store.customModels(provider)).at(-1)).toMatchObject({
        id: 'new',
        api: 'openai-responses',
      })
      await store.removeCustomModel(provider, 'new')
      await expect(store.removeCustomModel(provider, 'new')).rejects.toThrow('Custom model not found')
    }
    // The entry made for openai stays in the file with an empty list.
    expect(await store.customModels('openai')).toEqual([])
  })

  test("an older provider's image models move once", async () => {
    // Without a modelConfigurationVersion the provider counts as an older one.
    await load({ version: 1, hidden: {}, customProviders: { 'custom-1': { authentication: 'none' } } })
    const entry = {
      name: 'Old',
      api: 'openai-completions',
      baseUrl: 'http://localhost:1',
      models: [{ ...model('a'), input: ['text'] }],
    }
    await writeFile(join(folder, 'models.json'), JSON.stringify({ providers: { 'custom-1': entry } }))
    // Both options share a resolution, and 20 reference images exceed the limit, so the result
    // shows duplicates removed and the number capped.
    const image = {
      id: 'a',
      name: 'a',
      protocol: 'openai-images' as const,
      generationOptions: [
        { resolution: '1K', aspectRatio: '1:1' },
        { resolution: '1K', aspectRatio: '3:2' },
      ],
      supportsReferenceImage: true,
      maxReferenceImages: 20,
      maxOutputs: 1,
    }
    // The provider lists a already, which gains an image usage; "pic" is new to it.
    await store.migrateLegacyImageModels('custom-1', [image, { ...image, id: 'pic' }], done)
    // The first call stored version 2, so "late" must not appear.
    await store.migrateLegacyImageModels('custom-1', [{ ...image, id: 'late' }], done)
    const settings = {
      protocol: 'openai-images',
      resolutions: ['1K'],
      aspectRatios: ['1:1', '3:2'],
      maxReferenceImages: 16,
      maxOutputs: 1,
    }
    expect(await store.customProvider('custom-1')).toMatchObject({
      modelConfigurationVersion: 2,
      models: [
        { id: 'a', usages: { language: true, image: settings } },
        { id: 'pic', usages: { image: settings } },
      ],
    })
    // "pic" has no language usage, so it is kept in the preferences and not in the model file.
    expect((await store.customModels('custom-1')).map(({ id }) => id)).toEqual(['a'])
  })
})
