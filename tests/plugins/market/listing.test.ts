/*
 * Checks what the plugin market lists, which releases it hands out, which image paths it accepts
 * and how its settings are saved. The market tests run against scripted hosts: a test changes or
 * publishes an index, moves a hand-driven clock until the market is due to ask again, and compares
 * the result. The settings tests work on a temporary folder alone, and read the file back to see
 * what was really stored.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { MarketSettingsInput } from '#shared/plugins/market/api.ts'
import type { IndexedVersion } from '../../../daemon/plugins/market/listing/market-index.ts'
import { indexImage } from '../../../daemon/plugins/market/listing/market-source.ts'
import { PluginMarketSettingsStore } from '../../../daemon/plugins/market/listing/plugin-market-settings.ts'
import { PluginMarket } from '../../../daemon/plugins/market/listing/plugin-market.ts'
import { blockVersion } from '../../../scripts/plugin-market.ts'
import { solidImage } from '../../support/media/sample-media.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { marketRuntime } from './market-runtime.ts'
import { endless, INDEX_URL, type HostAnswer } from './plugin-hosts.ts'

const MORE_URL = 'https://market.test/more/index.json'
const MINUTE = 60_000

/**
 * The market reads the clock object at each call, so a test lets time pass by adding to clock.now.
 * Options come last and can replace the defaults, such as the time zone.
 */
async function openMarket(options: { extra?: string[]; timeZone?: string } = {}) {
  const { hosts, root } = await marketRuntime()
  const clock = { now: Date.parse('2026-06-01') }
  const needs = { directory: root, keys: () => hosts.keys, fetch: hosts.request, now: () => clock.now }
  return { hosts, clock, market: new PluginMarket({ url: INDEX_URL, timeZone: 'UTC', ...needs, ...options }) }
}

/** Unsigned, which only matters to a release lookup. */
function entry(id: string, version: string, plugin: object = {}, fields: object = {}): IndexedVersion {
  // The id and version stand both here and in the row around it, so the two agree unless a test
  // overrides them.
  const release = {
    id,
    version,
    url: 'https://a.test',
    size: 9,
    sha256: '0'.repeat(64),
    key: 'k',
    signature: 's',
  }
  // The plugin argument can replace any of these fields. An api of "^9.0.0" is how the tests mark
  // a version that needs a newer app.
  const summary = { id, displayName: {}, description: {}, grants: [], adds: {}, ...plugin }
  return { repository: id, tag: 'v', commit: 'a'.repeat(40), version, release, plugin: summary, ...fields }
}

// Rows differ in one trait each where possible, so a wrong result points to the rule that broke.
// The beta of a/star loses to 1.2.0, and the rejected 1.4.0 shows up under "blocked" instead of
// among the plugins.
test('lists the version that runs here, in the recommended order, with the main index first', async () => {
  const { hosts, market } = await openMarket({ extra: [MORE_URL, 'ftp://other.test/'] })
  const texts = { displayName: { en: 'Star', 'zh-CN': '星' }, keywords: [{ en: 'a' }, { en: 'a' }, {}] }
  await hosts.change((index) => {
    // Being featured puts a/later first, although its one version doesn't run here and is listed
    // with the app version it needs.
    index.featured = ['a/later']
    // The 99 stars of a/both don't lift its two plugins above a/star with 50, so stars alone don't
    // set the order.
    index.repositories = {
      'a/star': { stars: 50, avatar: 'https://avatars.githubusercontent.com/u/7?v=4', createdAt: '2020' },
      'a/both': { stars: 99, avatar: 'https://other.test/u/8' },
    }
    index.versions = [
      entry('a/one', '1.0.0', {}, { repository: 'a/both' }),
      entry('a/two', '1.0.0', {}, { repository: 'a/both', publishedAt: '2019-02-01' }),
      entry('a/two', '2.0.0', { api: '^9.0.0' }, { repository: 'a/both', publishedAt: '2019-01-01' }),
      entry('a/star', '1.3.0-beta.1'),
      entry('a/star', '1.2.0', { ...texts, categories: ['design', 'new'], icon: '../x.png' }),
      entry('a/star', '1.4.0', {}, { rejected: ['large', 'blocked: steals'] }),
      entry('a/later', '1.0.0', { api: '^9.0.0' }),
      entry('a/short', '1.0.0', {}, { commit: 'abcdef0' }),
      entry('personal/kit', '1.0.0'),
      entry('brivalto/kit', '1.0.0'),
    ]
  })
  const own = entry('brivalto/more', '1.0.0', {}, { repository: 'Kestrune/more' })
  // The second index offers a higher a/star, 9.0.0, which must not displace the 1.2.0 of the main
  // index. Its b/kit is unknown to the main index and does get listed.
  await hosts.change(
    ({ versions }) => versions.push(entry('a/star', '9.0.0'), entry('b/kit', '1.0.0'), own),
    'more',
  )

  const { plugins, ...rest } = JSON.parse(JSON.stringify(await market.listing('zh-CN')))
  expect(rest).toEqual({
    status: 'ready',
    blocked: [{ repository: 'a/star', id: 'a/star', version: '1.4.0', reason: 'steals' }],
    sources: [INDEX_URL, MORE_URL].map((url) => ({ url, status: 'ready' })),
  })
  // Matching an array also checks its length and order. This proves that the row with the short
  // commit and the "personal" and "brivalto" ids are absent.
  expect(plugins).toMatchObject([
    { id: 'a/later', featured: true, version: '1.0.0', needsApp: '1.0.0' },
    { id: 'a/star' },
    { id: 'a/two', version: '1.0.0', needsApp: '2.0.0', createdAt: '2019-01-01' },
    { id: 'a/one' },
    { id: 'b/kit', source: MORE_URL, sourceVerified: false },
  ])
  // Compared in full, to show what is dropped: the unknown category "new", the repeated and the
  // empty keyword, and the icon whose path leaves the index's folder.
  expect(plugins[1]).toEqual({
    id: 'a/star',
    version: '1.2.0',
    displayName: '星',
    description: '',
    asks: [],
    adds: {},
    categories: ['design'],
    keywords: ['a'],
    avatar: '7',
    createdAt: '2020',
    size: 9,
    repository: 'https://github.com/a/star',
    sourceVerified: true,
    stars: 50,
    featured: false,
  })
  expect(await market.release('brivalto/more', '1.0.0')).toBeUndefined()

  // The picture is requested by its number at a fixed size, not at the address from the index. A
  // redirect must fail rather than be followed.
  const picture = 'https://avatars.githubusercontent.com/u/7?s=96'
  hosts.answers.set(picture, (response) => response.writeHead(302, { location: INDEX_URL }).end())
  await expect(market.avatar('7')).rejects.toThrow('fetch failed')
  hosts.answers.set(picture, await solidImage(8, 8).png().toBuffer())
  // Number 8 occurs in the index too, but on another host, so there is no avatar for it.
  expect([(await market.avatar('7'))?.mediaType, await market.avatar('8')]).toEqual(['image/png', undefined])
})

test('serves the last index through every bad answer, and asks again only when that is due', async () => {
  const { hosts, market, clock } = await openMarket()
  const shown = async () => {
    const { status, plugins } = await market.listing()
    return [status, plugins.length]
  }
  // The elements are awaited in order, so the count is read after both listings. One request for
  // two listings means that a failure is remembered for a while.
  expect([await shown(), await shown(), hosts.requests.length]).toEqual([
    ['unavailable', 0],
    ['unavailable', 0],
    1,
  ])
  await hosts.change(({ versions }) => versions.push(entry('a/one', '1.0.0')))
  // Two minutes are enough for the market to ask again after a failure.
  clock.now += 2 * MINUTE
  expect(await shown()).toEqual(['ready', 1])

  // A well-formed but empty index waits at this address. If the market accepted it, the plugin
  // count would drop from 1 to 0.
  const lie = `index.${'0'.repeat(64)}.json`
  hosts.answers.set(new URL(lie, INDEX_URL).href, {
    schemaVersion: 2,
    versions: [],
    repositories: {},
    featured: [],
  })
  clock.now += 30 * MINUTE
  // In turn a server error, a body that never ends, broken JSON, a path out of the index's folder,
  // and a file that isn't what its name claims. After each one the last index must still be shown,
  // marked as stale.
  for (const answer of [
    500,
    endless,
    Buffer.from('{'),
    { latest: `../${lie}` },
    { latest: lie },
  ] as HostAnswer[]) {
    hosts.answers.set(INDEX_URL, answer)
    await market.catchUp()
    expect(await shown()).toEqual(['stale', 1])
  }
  hosts.answers.clear()
  // Empties the log in place, so that the requests counted below are those of the recovery alone.
  hosts.requests.length = 0
  // Two overlapping calls share one request. The answer points to the index already held, so the
  // file behind it isn't fetched a second time.
  await Promise.all([market.catchUp(), market.catchUp()])
  expect([await shown(), hosts.requests]).toEqual([['ready', 1], [INDEX_URL]])
})

test('the first index that knows a version decides, but any objection stops an unasked install', async () => {
  const { hosts, market, clock } = await openMarket({ extra: [MORE_URL] })
  const release = (name: string) => market.release(`acme/${name}`, '1.0.0')
  for (const name of ['a', 'b', 'c'])
    await hosts.publish({ manifest: { id: `acme/${name}` } }, { market: 'more' })
  await blockVersion(hosts.out('more'), 'acme/b@1.0.0', 'rude')
  // The main index has nothing published yet and can't be read, so a release that just the second
  // index knows is held back.
  expect(await release('c')).toBeUndefined()

  for (const name of ['a', 'b']) await hosts.publish({ manifest: { id: `acme/${name}` } })
  await blockVersion(hosts.out('main'), 'acme/a@1.0.0', 'steals')
  // Gets past the wait after the failed read, so the main index is asked again.
  clock.now += 2 * MINUTE
  await expect(release('a')).rejects.toThrow('acme/a 1.0.0 was blocked: steals')
  // The main index lists b without objection, which outweighs the block in the second one. It
  // doesn't know c, so the second index decides there.
  expect([await release('b'), await release('c')]).toMatchObject([
    { urls: { length: 1 } },
    { urls: { length: 1 } },
  ])
  // The stricter lookup refuses b because of the second index's block, though the plain lookup
  // above allowed it.
  await expect(market.vouchedRelease('acme/b', '1.0.0')).rejects.toThrow(
    "acme/b 1.0.0 can't be added: blocked, rude",
  )
  // Nobody objects to c, but the main index doesn't list it, so there is nothing to install
  // unasked.
  expect(await market.vouchedRelease('acme/c', '1.0.0')).toBeUndefined()
})

test('orders the download addresses by the setting and the language', async () => {
  const { hosts, market } = await openMarket()
  const mirror = (await hosts.publish({})).release.url
  const github = 'https://github.com/acme/kit.zip'
  await hosts.change(({ versions }) => (versions[0]!.github = github))
  const urls = async (locale?: string) => (await market.release('acme/kit', '1.0.0', locale))?.urls
  expect([await urls(), await urls('zh-CN')]).toEqual([
    [github, mirror],
    [mirror, github],
  ])
  // The proxy's address is put in front of the whole GitHub address, and the mirror is no longer
  // offered.
  market.setDownload({ download: 'proxy', proxy: 'https://proxy.test/' })
  expect(await urls()).toEqual([`https://proxy.test/${github}`])
})

// The title shows the case's number instead of the path, which is 501 characters long in the last
// case.
test.each(['../x.png', '/x.png', 'a//b.png', 'a/./b.png', 'a:b.png', 'a?b', 'a/..', 'a'.repeat(501)])(
  'an index names no image at path %#',
  (file) => expect(indexImage(INDEX_URL, file)).toBeUndefined(),
)

const INPUT: MarketSettingsInput = { index: '', extra: [], download: 'auto', proxy: '' }

// An object is what the file must hold besides its version, a string is the error. The first index
// equals the default apart from case and spaces, so it isn't stored, nor is a proxy that isn't in
// use. Blank, repeated and main addresses vanish from the extra ones.
test.each<[Partial<MarketSettingsInput>, object | string]>([
  [{ index: ' HTTPS://Market.test/main/index.json ', proxy: 'draft' }, { extra: [] }],
  [
    { index: 'http://localhost:1', extra: [' ', MORE_URL, MORE_URL, 'http://localhost:1/'] },
    { index: 'http://localhost:1/', extra: [MORE_URL] },
  ],
  [
    { download: 'proxy', proxy: 'https://p.test/a' },
    { extra: [], download: 'proxy', proxy: 'https://p.test/a/' },
  ],
  [{ index: 'http://a.test/' }, "http://a.test/ isn't an HTTPS address of an index.json"],
  [{ extra: [1, 2, 3, 4, 5, 6].map((n) => `https://${n}.test`) }, 'At most 5 more indexes can be added'],
  [{ download: 'proxy' }, "Enter the proxy's address to download through it"],
  [
    { download: 'proxy', proxy: 'https://p.test/?a' },
    "https://p.test/?a isn't an HTTPS address without a sign-in or query",
  ],
])('saving the settings %j', async (input, expected) => {
  const folder = await temporaryFolder()
  // The error handler is the second argument of the same then, so it catches a refused save but
  // not a failure to read the file afterwards.
  const stored = await new PluginMarketSettingsStore(folder, INDEX_URL).set({ ...INPUT, ...input }).then(
    async () => JSON.parse(await readFile(join(folder, 'plugin-market-sources.json'), 'utf8')),
    (error: Error) => error.message,
  )
  expect(stored).toEqual(typeof expected === 'string' ? expected : { version: 1, ...expected })
})

test('overlapping saves end as the last one, and a file of another version is never replaced', async () => {
  const folder = await temporaryFolder()
  const [store, next, damaged] = [1, 2, 3].map(() => new PluginMarketSettingsStore(folder))
  // Nine saves start without waiting for each other, for n from 0 to 8, so number 8 must win.
  await Promise.all(
    Array.from({ length: 9 }, (_, n) => store!.set({ ...INPUT, index: `https://${n}.test/` })),
  )
  // A second store reads the folder afresh, which proves that the file and not just the first
  // store's memory holds the last save.
  await next!.load()
  expect([store!.settings.index, next!.settings.index]).toEqual(['https://8.test/', 'https://8.test/'])

  await writeFile(join(folder, 'plugin-market-sources.json'), '{"version":2,"extra":[]}')
  await expect(damaged!.load()).rejects.toThrow("isn't a market settings file this version can read")
  // After the failed load a save must refuse as well, or it would overwrite settings that another
  // version wrote.
  await expect(damaged!.set(INPUT)).rejects.toThrow("can't be read, so it isn't replaced")
})
