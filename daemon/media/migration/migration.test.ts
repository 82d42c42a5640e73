/*
 * Runs the startup migration against real files in temporary data folders and checks both the
 * status it reports and what is left on disk. The plugin packages are made once for all tests,
 * while `setUp` gives each test its own data folder with plugins and settings in it. A test then
 * damages or changes something, calls `start` as the service would, and compares the files with an
 * earlier listing. The cases run from a complete move, through settings and plugins that make a
 * vendor wait, to damaged records and a plugin that changes midway.
 */
import { appendFile, link, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { MODEL_3D_PRESETS } from '#shared/media/model3d/model3d-presets.ts'
import {
  installVendorPlugins,
  makeVendorPlugins,
  type VendorPluginFolder,
} from '../../../tests/support/media/vendor-plugins.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { KeyProtection } from '../../core/settings/key-protection.ts'
import { vendorPluginStores } from '../../plugins/vendors/stores.ts'
import type { PluginStores } from './settings-plan.ts'
import { migrateMediaSettingsAtStartup } from './startup.ts'

/**
 * What each vendor's key file holds before the move. MiniMax has no global key and Seedance has
 * two keys, so both a missing and a second key get exercised; `fox` is a setting that isn't a key
 * and must move too.
 */
const KEY_FILES = {
  'minimax.json': { version: 1, cnApiKey: 'key-cn' },
  'seedance.json': { version: 1, volcengineApiKey: 'key-ark', byteplusApiKey: 'key-plus' },
  'elevenlabs.json': { version: 1, apiKey: 'key-eleven' },
  'doubao-voice.json': { version: 1, apiKey: 'key-doubao', services: {}, defaultVoiceId: 'fox' },
  'meshy.json': { version: 1, apiKey: 'key-meshy' },
  'tripo.json': { version: 1, apiKey: 'key-tripo' },
  'hyper3d.json': { version: 1, apiKey: 'key-hyper' },
}
type Check = PluginStores['check']

const ADAPTER = 'packages/brivalto/minimax/1.0.0/adapter.js'
const VENDORS = ['minimax', 'seedance', 'elevenlabs', 'doubao', 'meshy', 'tripo', 'hyper3d']

let folder: string
let plugins: VendorPluginFolder[]
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'brivalto-vendor-plugins-'))
  plugins = await makeVendorPlugins(folder)
})
afterAll(() => rm(folder, { recursive: true }))

/** Only the plugins that `vendor` begins the names of are installed. */
async function setUp(files: Record<string, unknown> = KEY_FILES, vendor = '') {
  const dataDirectory = await temporaryFolder()
  // A prefix, since `doubao` has to find `brivalto/doubao-voice`.
  const installed = plugins.filter(({ id }) => id.startsWith(`brivalto/${vendor}`))
  await installVendorPlugins(dataDirectory, installed)
  const write = (name: string, content: unknown) =>
    writeFile(join(dataDirectory, name), typeof content === 'string' ? content : JSON.stringify(content))
  // Comes after the installation because a case may write `plugin-store/configuration.json`, and
  // `writeFile` doesn't create the folder.
  for (const [name, content] of Object.entries(files)) await write(name, content)

  const warn = vi.fn()
  // Each call builds its own key protection and stores, so a second call behaves like a restart
  // that knows just what is on disk. `check` wraps the real plugin check and by default hands it
  // back unchanged.
  const start = async ({
    safeMode = false,
    reviewedReleases = plugins,
    check = (own: Check): Check => own,
  } = {}) => {
    const keyProtection = new KeyProtection(dataDirectory)
    const stores = vendorPluginStores({ dataDirectory, keyProtection, reviewedReleases })
    const needs = {
      dataDirectory,
      keyProtection,
      plugins: { ...stores, check: check(stores.check) },
      safeMode,
      warn,
    }
    const results = await migrateMediaSettingsAtStartup(needs)
    // Reasons are joined by commas, as in `deferred: a,b`, so a comparison with one reason also
    // proves that there was no second one.
    return Object.fromEntries(
      results.map(({ id, status, reasons }) => [id, reasons ? `${status}: ${reasons.join()}` : status]),
    )
  }
  /** Fresh, as another start of the service has them. */
  const stores = () => {
    const { values, modelChoices } = vendorPluginStores({
      dataDirectory,
      keyProtection: new KeyProtection(dataDirectory),
      reviewedReleases: [],
    })
    return { values: () => values(dataDirectory), modelChoices: () => modelChoices(dataDirectory) }
  }
  const read = (name: string) => readFile(join(dataDirectory, name), 'utf8')
  const contents = async () => {
    // Lists every file below the folder by its full path, so an added, removed or altered file
    // shows up as a difference.
    const names = await readdir(dataDirectory, { recursive: true, withFileTypes: true })
    const files = names.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name))
    return Object.fromEntries(
      await Promise.all(files.map(async (file) => [file, await readFile(file, 'utf8')])),
    )
  }
  return { dataDirectory, write, read, contents, stores, start, warn }
}

const all = (status: string) => Object.fromEntries(VENDORS.map((id) => [id, status]))
const target = (name: string) => `plugin.brivalto.${name}`

/** A person's model that the vendor doesn't list itself. */
function ownModel(fields: object = {}) {
  // Borrowing the first preset's settings gives a complete model; `fields` can then add a member
  // such as `later: 1` that the migration doesn't know.
  const { settings } = MODEL_3D_PRESETS.tripo[0]!
  return { id: 'my-model', name: 'Mine', settings: { ...settings, ...fields } }
}

test('every vendor moves whole, once and for good, and no receipt keeps a key', async () => {
  // `later`, `note` and the `openai` entry are there to show that fields and providers outside the
  // move survive the rewriting.
  const { start, read, stores, warn } = await setUp({
    ...KEY_FILES,
    'model-visibility.json': {
      version: 1,
      later: { kept: true },
      hidden: {
        'minimax-video-cn': ['MiniMax-H3'],
        'volcengine-tts': [],
        tripo: ['P1-20260311'],
        openai: ['a'],
      },
      disabled: ['elevenlabs', 'hyper3d'],
      nativeModels3D: { tripo: [ownModel()] },
      defaultVideoModel: { provider: 'minimax-video-global', id: 'MiniMax-H3', note: 1 },
      defaultImageModel: { provider: 'volcengine-ark', id: 'doubao-seedream-5-0-260128' },
      defaultMusicModel: { provider: 'volcengine-seed-audio', id: 'seed-audio-1.0' },
      defaultModel3D: { provider: 'tripo', id: 'my-model' },
    },
  })
  // The vendors share the configuration and preferences files, so each move has to build on the
  // result of the ones before it.
  expect(await start()).toEqual(all('migrated'))

  const values = await stores().values()
  const keys = {
    minimax: 'cnApiKey',
    seedance: 'byteplusApiKey',
    'doubao-voice': 'apiKey',
    hyper3d: 'apiKey',
  }
  // Read back through fresh stores, so the plain key proves that the stored form can be opened
  // again.
  const stored = Object.entries(keys).map(([id, field]) => values.storedSecret(`brivalto/${id}`, field).value)
  expect(stored).toEqual(['key-cn', 'key-plus', 'key-doubao', 'key-hyper'])
  expect(JSON.parse(await read('plugin-store/configuration.json')).plugins).toMatchObject({
    'brivalto/doubao-voice': { defaultVoiceId: { type: 'text', value: 'fox' } },
  })
  // Extra object members pass, but arrays must match in length and order. The disabled list
  // therefore pins the order of the moves: ElevenLabs adds its target first, then Hyper3D adds
  // `cloud-hyper3d` before its own target.
  expect(JSON.parse(await read('model-visibility.json'))).toMatchObject({
    later: { kept: true },
    hidden: { openai: ['a'], [target('minimax.cn')]: ['MiniMax-H3'] },
    disabled: [
      'elevenlabs',
      'hyper3d',
      target('elevenlabs.elevenlabs'),
      'cloud-hyper3d',
      target('hyper3d.hyper3d'),
    ],
    defaultVideoModel: { provider: target('minimax.global'), id: 'MiniMax-H3', note: 1 },
    defaultImageModel: { provider: target('seedance.ark'), id: 'doubao-seedream-5-0-260128' },
    defaultMusicModel: { provider: target('doubao-voice.doubao-voice'), id: 'seed-audio-1.0' },
    defaultModel3D: { provider: target('tripo.tripo'), id: 'my-model' },
  })
  expect(await stores().modelChoices().get(target('tripo.tripo'), '3d')).toMatchObject({
    hidden: ['P1-20260311'],
    definitions: [{ custom: true, model: { id: 'my-model', title: 'Mine', optionProfile: 'tripo' } }],
  })
  for (const [name, content] of Object.entries(KEY_FILES))
    expect(JSON.parse(await read(name))).toEqual(content)
  for (const id of VENDORS) {
    const { files } = JSON.parse(await read(`.${id}-settings-committed-v1.json`))
    // A receipt names the files it covers, but those that can hold a key get `null` on both sides
    // instead of their contents.
    const empty = { before: null, after: null }
    expect(files).toMatchObject({ 'plugin-store/configuration.json': empty })
    for (const name of Object.keys(KEY_FILES)) if (files[name]) expect(files[name]).toEqual(empty)
  }

  // With the receipts in place, neither safe mode nor an empty list of reviewed releases changes
  // the outcome.
  expect(await start({ safeMode: true, reviewedReleases: [] })).toEqual(all('committed'))
  expect(warn.mock.calls).toEqual([])
})

// Each row replaces or adds some files of one vendor and names the single reason expected;
// `unchanged` is the one case without a reason.
test.each<[why: string, vendor: string, expected: string, files: Record<string, unknown>]>([
  ['no key anywhere', 'minimax', 'unchanged', { 'minimax.json': { version: 1 } }],
  [
    'a damaged key file',
    'seedance',
    'legacy-settings-unreadable',
    { 'seedance.json': '{"volcengineApiKey":7}' },
  ],
  [
    'a 3D key file of another version',
    'meshy',
    'legacy-settings-unreadable',
    { 'meshy.json': { version: 2 } },
  ],
  [
    'a key that the plugin could not hold',
    'elevenlabs',
    'elevenlabs:key-invalid',
    { 'elevenlabs.json': { version: 1, apiKey: 'a'.repeat(4097) } },
  ],
  [
    'another key in the plugin',
    'tripo',
    'key-conflict',
    {
      'plugin-store/configuration.json': {
        version: 1,
        plugins: { 'brivalto/tripo': { apiKey: { type: 'secret', value: 'other' } } },
      },
    },
  ],
  [
    'a key that is locked away',
    'tripo',
    'legacy-settings-unreadable',
    { 'tripo.json': { version: 1, apiKey: 'protected:v1:store:abc' } },
  ],
  [
    'two keys for one connection',
    'doubao',
    'distinct-service-keys',
    { 'doubao-voice.json': { version: 1, apiKey: 'a', services: { 'volcengine-tts': 'b' } } },
  ],
  [
    'a field of a newer version',
    'doubao',
    'legacy-settings-unknown-fields',
    { 'doubao-voice.json': { version: 1, services: {}, later: 1 } },
  ],
  [
    'a hidden model that the plugin lacks',
    'minimax',
    'minimax-video-cn:visibility-unsupported-models',
    { 'model-visibility.json': { version: 1, hidden: { 'minimax-video-cn': ['new'] } } },
  ],
  [
    'a default that the plugin lacks',
    'elevenlabs',
    'default-speech-model-unsupported',
    {
      'model-visibility.json': {
        version: 1,
        hidden: {},
        defaultSpeechModel: { provider: 'elevenlabs', id: 'scribe_v2' },
      },
    },
  ],
  [
    'a model setting of a newer version',
    'tripo',
    'unsupported-model-definition',
    {
      'model-visibility.json': {
        version: 1,
        hidden: {},
        nativeModels3D: { tripo: [ownModel({ later: 1 })] },
      },
    },
  ],
  ['unreadable preferences', 'hyper3d', 'model-preferences-unreadable', { 'model-visibility.json': '{' }],
  ['unreadable model choices', 'hyper3d', 'plugin-models-unreadable', { 'plugin-media-models.json': '{' }],
])('%s: %s is left as it is, with %s', async (_why, vendor, expected, files) => {
  const keyFile = Object.entries(KEY_FILES).filter(([name]) => name.startsWith(vendor))
  // The row's files come last so that they replace the vendor's usual key file. The other vendors
  // have neither a plugin nor a key here and report `unchanged`.
  const { start, contents } = await setUp({ ...Object.fromEntries(keyFile), ...files }, vendor)
  const before = await contents()
  const status = expected === 'unchanged' ? expected : `deferred: ${expected}`
  expect(await start()).toEqual({ ...all('unchanged'), [vendor]: status })
  // No receipt or journal may appear either, as that would be a new file.
  expect(await contents()).toEqual(before)
})

// Each `change` spoils the installed plugin in one way after the setup. `link` makes a hard link,
// so the index keeps its content and merely gains a second name.
test.each<[why: string, expected: string, change: (store: string) => Promise<unknown>]>([
  ['not installed', 'plugin-not-installed', (store) => rm(join(store, 'index.json'))],
  ['altered by one byte', 'plugin-package-mismatch', (store) => appendFile(join(store, ADAPTER), ' ')],
  [
    'described differently',
    'plugin-index-mismatch',
    (store) => edit(join(store, 'index.json'), 'MiniMax-H3-Max', 'MiniMax-H3-Mix'),
  ],
  [
    'from another place',
    'plugin-source-not-reviewed',
    (store) => edit(join(store, 'origins.json'), 'npmjs', 'https://npm.test'),
  ],
  [
    'off',
    'plugin-not-enabled',
    (store) => edit(join(store, 'grants.json'), '"everyProject":true', '"everyProject":false'),
  ],
  [
    'not allowed its hosts',
    'plugin-permissions-missing',
    (store) => edit(join(store, 'grants.json'), 'network:', 'other:'),
  ],
  [
    'behind a link',
    'plugin-files-unreadable',
    (store) => link(join(store, 'index.json'), join(store, 'another.json')),
  ],
])('a plugin that is %s gets no key: %s', async (_why, expected, change) => {
  const { dataDirectory, start, contents } = await setUp(
    { 'minimax.json': KEY_FILES['minimax.json'] },
    'minimax',
  )
  await change(join(dataDirectory, 'plugin-store'))
  const before = await contents()
  expect(await start()).toMatchObject({ minimax: `deferred: ${expected}` })
  expect(await contents()).toEqual(before)
})

test('a damaged journal or receipt is left as it is, and the service starts', async () => {
  const { start, write, read, warn } = await setUp()
  const receipt = '.minimax-settings-committed-v1.json'
  // The receipt belongs to MiniMax alone, so the other six vendors still move.
  await write(receipt, '{}')
  expect(await start()).toEqual({ ...all('migrated'), minimax: 'failed' })
  expect(await read(receipt)).toBe('{}')

  // What it covers can't be undone now, so the files that the vendors share must not change.
  const other = await setUp()
  // An unfinished journal of one vendor holds up all seven, in contrast to the damaged receipt
  // above.
  await other.write('.tripo-settings-transaction.json', '{"version":1}')
  expect(await other.start()).toEqual(all('deferred: interrupted-move'))
  expect(await other.read('.tripo-settings-transaction.json')).toBe('{"version":1}')
  expect([warn, other.warn].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
})

test.each(['minimax', 'tripo'])('%s: a plugin that changes during the move gets nothing', async (vendor) => {
  const { dataDirectory, start, contents, warn } = await setUp(KEY_FILES, vendor)
  // Otherwise that file would first appear during the failed move and make the two listings
  // differ.
  await new KeyProtection(dataDirectory).protect('') // makes the key file
  // The first check of this vendor goes to the real one (1 > 1 is false) and the second reports an
  // issue (2 > 1). Ids of other plugins fail `endsWith` first and aren't counted.
  let checks = 0
  const check =
    (own: Check): Check =>
    async (id) =>
      id.endsWith(vendor) && ++checks > 1 ? { issue: 'gone' } : own(id)
  const before = await contents()
  expect(await start({ check })).toMatchObject({ [vendor]: 'failed' })
  expect(await contents()).toEqual(before)
  expect(String(warn.mock.lastCall![1])).toMatch('settings migration failed; original settings restored')
  // With the real check back, the same folder migrates, so the failure left nothing that stands in
  // the way.
  expect(await start()).toMatchObject({ [vendor]: 'migrated' })
})

/**
 * Text that isn't found leaves the file unchanged without an error; the plugin then stays valid
 * and the expected deferral is what fails.
 */
async function edit(path: string, from: string, to: string) {
  await writeFile(path, (await readFile(path, 'utf8')).replaceAll(from, to))
}
