/*
 * Runs the key stores against real files in temporary folders and checks both what the stores
 * answer and what is left on disk. A test usually writes its files through `setUp`, starts the
 * stores, changes keys and then reads the JSON or starts again. A second start builds new stores
 * on the same folder, so its answers come from the files and not from memory.
 */
import { readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { KeyProtection } from '../../../core/settings/key-protection.ts'
import { createVendorKeyStores, readVendorKeys, type VendorKeyStores } from './index.ts'

const TTS = 'volcengine-tts'
const SEED = 'volcengine-seed-audio'

/** `files` are named without ".json". */
async function setUp(files: Record<string, unknown> = {}) {
  const dataDirectory = await temporaryFolder()
  const path = (name: string) => join(dataDirectory, `${name}.json`)
  // A text is written as it stands, so a test can supply broken JSON or compare the file character
  // by character; other values become JSON.
  for (const [name, content] of Object.entries(files))
    await writeFile(path(name), typeof content === 'string' ? content : JSON.stringify(content))
  // Gives a new KeyProtection at each call, so a later start has to open the stored keys anew.
  const needs = () => ({ dataDirectory, keyProtection: new KeyProtection(dataDirectory) })
  const start = async () => {
    const stores = createVendorKeyStores(needs())
    await Promise.all(Object.values(stores).map((store) => store.load()))
    return stores
  }
  // Other files, such as the "key-protection.key" that a test below removes, don't count.
  const names = async () => (await readdir(dataDirectory)).filter((name) => name.endsWith('.json'))
  return { dataDirectory, path, needs, start, names, text: (name: string) => readFile(path(name), 'utf8') }
}

test('without key files the start asks no credential store and writes nothing', async () => {
  const dataDirectory = await temporaryFolder()
  const credentials = { read: vi.fn(), write: vi.fn() }
  const stores = createVendorKeyStores({
    dataDirectory,
    keyProtection: new KeyProtection(dataDirectory, credentials),
  })
  await Promise.all(Object.values(stores).map((store) => store.load()))
  // An empty folder also shows that no protection key was made before there was something to
  // protect.
  expect([credentials.read.mock.calls, await readdir(dataDirectory)]).toEqual([[], []])
})

test('keys saved at once are all kept, trimmed and protected, and the last one takes its file along', async () => {
  const { start, text, path, names } = await setUp()
  const { seedance, meshy } = await start()
  // Both Seedance saves go to one file. Each has to start from the result of the one before, or
  // the second would drop the first key. The last Meshy key only looks like a stored form; it has
  // to be protected like others and come back unchanged.
  await Promise.all([
    seedance.update('volcengine-ark', ' secret-a '),
    seedance.update('byteplus-modelark', 'secret-b'),
    meshy.update('secret-c'),
    meshy.update('protected:v1:file:secret-d'),
  ])
  expect(await text('meshy')).toMatch(/^\{"version":1,"apiKey":"protected:[^"]+"\}\n$/)
  expect((await text('seedance')) + (await text('meshy'))).not.toContain('secret-')
  // Windows doesn't keep these permission bits.
  if (process.platform !== 'win32') expect((await stat(path('seedance'))).mode & 0o777).toBe(0o600)

  const later = await start()
  const keys = [
    later.seedance.key('volcengine-ark'),
    later.seedance.key('byteplus-modelark'),
    later.meshy.key(),
  ]
  expect(keys).toEqual(['secret-a', 'secret-b', 'protected:v1:file:secret-d'])
  await Promise.all([later.meshy.clear(), later.seedance.clear('volcengine-ark')])
  // Meshy lost its only key and its file with it, while Seedance still holds the second region's
  // key.
  expect(await names()).toEqual(['seedance.json'])
  await later.seedance.clear('byteplus-modelark')
  expect(await names()).toEqual([])
})

test('a plain key is read, and protected with the next write; unknown fields stay', async () => {
  const plain = '{"version":1,"cnApiKey":"secret-cn","note":7}'
  const { start, text } = await setUp({ minimax: plain })
  const { minimax } = await start()
  expect([minimax.key('minimax-video-cn'), await text('minimax')]).toEqual(['secret-cn', plain])
  // This region has no key to clear, but the write it causes protects the plain key of the other
  // region.
  await minimax.clear('minimax-video-global')
  expect([minimax.key('minimax-video-cn'), await text('minimax')]).toEqual([
    'secret-cn',
    expect.stringContaining('protected:'),
  ])
  // With the key gone, `version` and `note` are left. The unknown field keeps the file from being
  // removed.
  await minimax.clear('minimax-video-cn')
  expect(await text('minimax')).toBe('{"version":1,"note":7}\n')
})

test("a key that can't be opened is not connected, and outlives a save of the other region", async () => {
  const { start, text, dataDirectory } = await setUp()
  await (await start()).seedance.update('volcengine-ark', 'secret-a')
  const { volcengineApiKey } = JSON.parse(await text('seedance'))
  // Without this file the key stored above can no longer be opened, though its text is still in
  // the JSON.
  await rm(join(dataDirectory, 'key-protection.key'))
  const { seedance } = await start()
  await seedance.update('byteplus-modelark', 'secret-b')
  expect(seedance.get('volcengine-ark')).toEqual({ configured: false })
  // The stored text is the same as before, so it was carried over and not protected a second time.
  expect(JSON.parse(await text('seedance'))).toMatchObject({ volcengineApiKey })
  expect(await seedance.update('volcengine-ark', 'secret-a')).toEqual({ configured: true })
})

// Each row names the store, its file without ".json", the content and the expected refusal.
// Patterns that end in "$" also show that the message doesn't go on to quote the file. JSON `null`
// is refused even by a 3D store, which would replace an object of another version.
test.each<[keyof VendorKeyStores, string, string, RegExp]>([
  ['seedance', 'seedance', '{"volcengineApiKey":secret}', /^Invalid Seedance settings: .*seedance.json$/],
  ['minimax', 'minimax', '{"version":1,"cnApiKey":7}', /^Invalid MiniMax settings: /],
  ['elevenlabs', 'elevenlabs', '{"version":2,"apiKey":"secret"}', /^Invalid ElevenLabs settings$/],
  ['tripo', 'tripo', 'null', /^Invalid Tripo settings$/],
  [
    'doubao',
    'doubao-voice',
    '{"version":1,"apiKey":"secret","services":{"other":null}}',
    /^Invalid Doubao Voice settings$/,
  ],
  [
    'doubao',
    SEED,
    '{"version":1,"apiKey":"secret","defaultVoiceId":"v"}',
    /^Unsupported legacy Doubao Voice settings$/,
  ],
])('%s: a damaged %s.json is left alone', async (vendor, name, content, failure) => {
  const { needs, text, names } = await setUp({ [name]: content })
  const store = createVendorKeyStores(needs())[vendor]
  await expect(store.load()).rejects.toThrow(failure)
  // Only the region stores use the argument; the cast lets one call fit the different signatures.
  // The refusal comes from the failed load before it.
  await expect(store.clear('volcengine-ark' as never)).rejects.toThrow('unreadable')
  expect([await names(), await text(name)]).toEqual([[`${name}.json`], content])
})

test('a 3D file of another version holds no key and is replaced', async () => {
  const { meshy } = await (await setUp({ meshy: { version: 2, apiKey: 'secret' } })).start()
  expect(meshy.get()).toEqual({ configured: false })
  // A space inside the key survives the trimming and fails the check for printable characters.
  await expect(meshy.update('a b')).rejects.toThrow('Meshy API key is invalid')
  expect(await meshy.update('new')).toEqual({ configured: true })
})

const speech = { version: 1, apiKey: 'secret-a', defaultVoiceId: 'old' }

// `keys` lists the speech key, then the seed audio key. `entries` names the services that have an
// entry of their own in the written file: none when one shared key is enough.
test.each([
  {
    what: 'equal keys',
    files: { [TTS]: speech, [SEED]: { version: 1, apiKey: 'secret-a' } },
    keys: ['secret-a', 'secret-a'],
    entries: [],
  },
  {
    what: 'different keys',
    files: { [TTS]: speech, [SEED]: { version: 1, apiKey: 'secret-b' } },
    keys: ['secret-a', 'secret-b'],
    entries: [TTS, SEED],
  },
  {
    what: 'the new file is there already, as after a kill',
    files: { [TTS]: speech, 'doubao-voice': { version: 1, apiKey: 'secret-c', services: { [SEED]: null } } },
    keys: ['secret-c', undefined],
    entries: [SEED],
  },
])("Doubao's older files are merged: $what", async ({ files, keys, entries }) => {
  const { needs, start, names, text } = await setUp(files)
  // Has to come before the first start, which removes the older files. The two names counted next
  // show that this read left them.
  const readOnly = await readVendorKeys(needs(), 'doubao')
  expect(await names()).toHaveLength(2)
  // The three rounds are the read without changes, the start that merges, and a start that finds
  // only the merged file.
  for (const doubao of [readOnly, (await start()).doubao, (await start()).doubao])
    expect([doubao.key(TTS), doubao.key(SEED), doubao.defaultVoiceId()]).toEqual([...keys, 'old'])
  expect(await names()).toEqual(['doubao-voice.json'])
  expect(await text('doubao-voice')).not.toContain('secret-')
  expect(Object.keys(JSON.parse(await text('doubao-voice')).services)).toEqual(entries)
})

test("Doubao's voice needs the speech key, and outlives it", async () => {
  // Only the other service has a key here, so the voice is refused at first.
  const { start, text } = await setUp({ 'doubao-voice': { version: 1, services: { [SEED]: 'secret' } } })
  const { doubao } = await start()
  await expect(doubao.setDefaultVoice('v')).rejects.toThrow(
    'Connect Doubao speech synthesis before choosing a voice',
  )
  // The voice is queued behind the key and is accepted because its check runs after that save. The
  // save also drops the entry of the other service, which then uses the shared key.
  await Promise.all([doubao.update('shared'), doubao.setDefaultVoice(' v ')])
  await expect(doubao.setDefaultVoice('a'.repeat(257))).rejects.toThrow('Doubao Speaker ID is invalid')
  expect([doubao.key(SEED), doubao.get()]).toEqual([
    'shared',
    { configured: true, distinctKeys: false, defaultVoiceId: 'v' },
  ])
  await doubao.clear()
  expect(await text('doubao-voice')).toBe('{"version":1,"services":{},"defaultVoiceId":"v"}\n')
})
