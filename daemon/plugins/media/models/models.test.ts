/*
 * Drives the model routes of a test plugin over injected HTTP requests, with a temporary data
 * folder for each setup. The tests compare three views of the same state: the route's answer, the
 * providers' listing and the JSON file on disk. They cover turning discovered models on and off,
 * editing 3D models under a revision, upgrading an older file, and leaving an unreadable file
 * alone.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PROVIDER, startMediaPlugin } from '../../../../tests/support/media/media-plugin.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { createHttpServer } from '../../../core/http/http-server.ts'

const image = (id: string, more = {}) => ({ id, resolutions: ['1K'], aspectRatios: ['1:1'], ...more })
const polycount = { min: 100, max: 1000, default: 500 }
const sculptor = { id: 'sculptor', operations: ['text'], polycount, texture: true }
/**
 * Image models can be discovered and 3D models can be edited, so each of the first two tests has
 * its own kind. The IDs "scissors" and "rig" belong to processing and must not be taken by
 * ordinary models.
 */
const MEDIA = {
  image: { discoverModels: true, backgroundRemoval: { id: 'scissors' }, models: [image('a'), image('b')] },
  '3d': {
    editableModels: true,
    models: [sculptor],
    processing: { ...sculptor, id: 'rig', operations: ['remesh'] },
  },
}
/** Lists "a" again, one without sizes, the processing model, and 2,100 new ones. */
const ADAPTER = `{ image: { models() {
  const model = (id) => ({ id, resolutions: ['1K'], aspectRatios: ['1:1'] })
  const further = Array.from({ length: 2100 }, (_, index) => model('m' + index))
  return { models: [model('a'), { id: 'bad' }, model('scissors'), ...further] }
} } }`

/**
 * A string is written as it stands, which allows broken JSON; an object is serialized first. The
 * file is in place before the plugin starts.
 */
async function setUp(file?: object | string) {
  const dataDirectory = await temporaryFolder()
  const path = join(dataDirectory, 'plugin-media-models.json')
  if (file) await writeFile(path, typeof file === 'string' ? file : JSON.stringify(file))
  const plugin = await startMediaPlugin({ media: MEDIA as never, adapter: ADAPTER, dataDirectory })
  const server = createHttpServer()
  plugin.providers.routes(server)
  const call = async (method: 'GET' | 'POST' | 'PUT' | 'DELETE', address: string, payload?: object) => {
    const url = `/plugin-media-providers/${PROVIDER}/models/${address}`
    const response = await server.inject({ method, url, payload })
    return { status: response.statusCode, ...response.json() }
  }
  // Gives a provider's problem text where its model IDs would be, so one expectation can cover
  // either outcome.
  const listed = async () =>
    (await plugin.providers.images.imageProviders('en')).map(
      ({ models, problem }) => problem ?? models.map(({ id }) => id),
    )
  return { ...plugin, call, listed, path }
}

test('the vendor is asked for its models, which the person turns on and off', async () => {
  const { call, listed, state, log, path } = await setUp()
  const { models, skipped, listedAt } = await call('POST', 'image/list')
  // The adapter returns 2,103 entries. The 1,999 rows are "a" and "b" plus 1,997 new models; the
  // 105 skipped are the other 103 new ones, "bad" and "scissors". The repeated "a" is neither
  // doubled nor counted as skipped.
  expect([models.length, skipped, Date.parse(listedAt) > 0]).toEqual([1999, 105, true])
  // Only the malformed entry is logged; the processing model and the surplus are left out without
  // a line.
  expect(log).toEqual([expect.stringContaining('Listed image model bad left out: ')])

  await call('PUT', 'image', { ids: ['m1', 'm2'], shown: true })
  await call('PUT', 'image', { ids: ['m1', 'a'], shown: false })
  expect(await listed()).toEqual([['b', 'm2']])
  expect(await call('PUT', 'image', { ids: ['scissors'], shown: true })).toMatchObject({ status: 409 })
  // Turning off the discovered "m1" takes it out of the added list, while turning off the preset
  // "a" records it as hidden. The added model is stored whole, not just by ID.
  expect(JSON.parse(await readFile(path, 'utf8')).providers[PROVIDER].image).toEqual({
    added: [image('m2')],
    hidden: ['a'],
  })

  // With another plugin digest the earlier listing no longer counts, so "m3" cannot be turned on.
  // "m2" stays because it was saved.
  state.entry = { ...state.entry, digest: 'd2' }
  expect(await call('PUT', 'image', { ids: ['m3'], shown: true })).toEqual({
    status: 409,
    error: "m3 isn't among the models Acme listed. List them again.",
  })
  // Each row is joined into one string, so "afalse" means that "a" is off.
  expect(
    (await call('GET', 'image')).models.map(({ id, shown }: { id: string; shown: boolean }) => id + shown),
  ).toEqual(['afalse', 'btrue', 'm2true'])
  expect(await call('GET', 'sound')).toMatchObject({ status: 400 })
  state.key = undefined
  expect(await call('GET', 'image')).toMatchObject({ status: 404 })
})

test('a 3D model is edited, copied, restored and removed, each from the newest list', async () => {
  const { call, providers } = await setUp()
  // Reads the newest revision before each save, so a 409 from this helper has a cause other than a
  // stale revision. The whole sculptor is sent each time, with the changes laid over it.
  const edit = async (model: object, templateId?: string) => {
    const { revision } = (await call('GET', '3d')).editor
    return call('POST', '3d/definitions', { revision, templateId, model: { ...sculptor, ...model } })
  }
  const remove = async (id: string, reset?: boolean) => {
    const { revision } = (await call('GET', '3d')).editor
    return call('DELETE', `3d/definitions/${id}`, { revision, reset })
  }
  const rows = ({ models }: { models: { id: string; custom: boolean; edited: boolean }[] }) =>
    models.map(({ id, custom, edited }) => [id, custom, edited])

  expect(rows(await edit({ title: 'Carver', polycount: { ...polycount, default: 700 } }))).toEqual([
    ['sculptor', false, true],
  ])
  // The same change of operations is refused on the preset and accepted below on a copy.
  expect(await edit({ operations: ['image'] })).toMatchObject({
    status: 400,
    error: 'Preset capabilities cannot be changed. Add a custom version instead.',
  })
  expect(rows(await edit({ id: 'mine', operations: ['image'] }, 'sculptor'))).toEqual([
    ['sculptor', false, true],
    ['mine', true, true],
  ])
  // The catalog shows the edited default of 700 as the only preset count, and the copy that works
  // from pictures gets a limit of one reference image.
  const [listed] = await providers.models3D.model3DProviders()
  expect([listed!.models, listed!.processing]).toMatchObject([
    [
      { name: 'Carver', polycount: { default: 700, presets: [700] } },
      { id: 'mine', maxReferenceImages: 1 },
    ],
    { id: 'rig', remeshPolycount: { presets: [500] } },
  ])
  // Three refusals: an ID already saved, the ID of the processing model, and an ID with a space.
  expect(await edit({ id: 'mine' }, 'sculptor')).toMatchObject({ status: 409 })
  expect(await edit({ id: 'rig' }, 'sculptor')).toMatchObject({ status: 409 })
  expect(await edit({ id: 'a b' }, 'sculptor')).toMatchObject({ error: 'Enter a model ID without spaces' })

  // This revision is kept from before the reset, which makes it stale for the deletion that
  // follows.
  const { editor } = await call('GET', '3d')
  expect(rows(await remove('sculptor', true))).toEqual([
    ['sculptor', false, false],
    ['mine', true, true],
  ])
  expect(await call('DELETE', '3d/definitions/mine', { revision: editor.revision })).toEqual({
    status: 409,
    error: 'The models changed. Reload them before saving your edit.',
  })
  // The reset left no saved definition for the preset, so there is nothing to remove.
  expect(await remove('sculptor')).toMatchObject({ status: 409 })
  expect(rows(await remove('mine'))).toEqual([['sculptor', false, false]])
})

// Unknown keys sit at three depths: beside the version, beside the image choice and inside it. All
// of them must survive while the version goes from 1 to 2.
test('a file of version 1 is upgraded, and keeps what this version does not know', async () => {
  const choice = { added: [], hidden: ['a'], note: 1 }
  const { listed, path } = await setUp({
    version: 1,
    more: 2,
    providers: { [PROVIDER]: { image: choice, x: 3 } },
  })
  expect(await listed()).toEqual([['b']])
  expect(JSON.parse(await readFile(path, 'utf8'))).toEqual({
    version: 2,
    more: 2,
    providers: { [PROVIDER]: { image: choice, x: 3 } },
  })
})

// The cases are broken JSON, a higher version, an added image model without its sizes, and
// definitions in a file of version 1. The last two sit under another provider, which shows that
// one bad entry holds back the whole file.
test.each([
  '{',
  { version: 3, providers: {} },
  { version: 2, providers: { other: { image: { added: [{ id: 'a' }], hidden: [] } } } },
  { version: 1, providers: { other: { '3d': { added: [], hidden: [], definitions: [] } } } },
])('the file %o is left as it is, and only the plugins wait for it', async (file) => {
  const { call, listed, path } = await setUp(file)
  const before = await readFile(path, 'utf8')
  const message = `${path} isn't a file this version of Brivalto can read.`
  // The same message reaches the listing, the read and the write; the write adds what to do.
  // Comparing the text at the end proves that the refused write changed nothing.
  expect(await listed()).toEqual([message])
  expect(await call('GET', 'image')).toEqual({ status: 409, error: message })
  expect(await call('PUT', 'image', { ids: ['a'], shown: false })).toEqual({
    status: 409,
    error: `${message} Fix or remove the file to change which models are on.`,
  })
  expect(await readFile(path, 'utf8')).toBe(before)
})
