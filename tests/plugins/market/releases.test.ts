/*
 * Follows a market release from its signature through download and digest check to unpacking and
 * installing. The tests with `hosts` publish really signed releases or set an answer for one
 * address, then look at the errors and at what was requested or left on disk. The unpacking test
 * builds its zips in memory and needs no hosts. In all of them a refusal is meant to come early
 * and to leave nothing behind, so the order of the checks matters as much as the messages.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, writeFile } from 'node:fs/promises'
import { join, relative } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { ZipFile } from 'yazl'
import {
  availableUpdates,
  DetachedReleases,
  readCatalog,
} from '../../../daemon/plugins/market/releases/detached-releases.ts'
import {
  downloadRelease,
  unpackRelease,
  verifyReleaseSignature,
} from '../../../daemon/plugins/market/releases/plugin-releases.ts'
import { readMarketKeys } from '../../../daemon/plugins/market/releases/release-keys.ts'
import { temporaryFolder } from '../../support/temporary-folder.ts'
import { fromMarket, marketRuntime } from './market-runtime.ts'
import { endless, type HostAnswer } from './plugin-hosts.ts'

test('the person\'s keys never replace the build\'s, and their "*" leaves out our own publisher', async () => {
  const { hosts, dataDirectory, start, warnings } = await marketRuntime()
  const { release } = await hosts.publish({})
  const keys = await readMarketKeys(dataDirectory)
  // The second argument holds the build's keys. It uses the id of a key that the person's file
  // also has, and the build's entry wins, which limits the key to the publisher "other".
  const narrow = await readMarketKeys(dataDirectory, {
    [release.key]: { publicKey: '', publishers: ['other'] },
  })
  // A changed address still verifies, because the signature doesn't cover `url`. The same release
  // can therefore be fetched from elsewhere.
  verifyReleaseSignature({ ...release, url: 'https://elsewhere.test/' }, keys)
  expect(() => verifyReleaseSignature(release, narrow)).toThrow("doesn't sign for acme")
  expect(() => verifyReleaseSignature({ ...release, id: 'brivalto/kit' }, keys)).toThrow(
    "doesn't sign for brivalto",
  )
  // Every plain object inherits a `constructor`, so a careless lookup would find something under
  // this id. Only a key that was really listed may count.
  expect(() => verifyReleaseSignature({ ...release, key: 'constructor' }, keys)).toThrow(
    "a key this app doesn't know",
  )

  // The file is valid JSON, but 1 is no key. The app starts with no keys from it and warns instead
  // of failing.
  await writeFile(join(dataDirectory, 'plugin-market-keys.json'), '{"a":1}')
  expect([(await start()).keys(), warnings]).toEqual([{}, ["Could not load the plugin market's keys"]])
})

test('a wrong signature is refused before any download, and altered bytes give way to the next address', async () => {
  const { hosts, start } = await marketRuntime()
  const { release } = await hosts.publish({})
  await hosts.publish({ manifest: { version: '2.0.0' } })
  const github = 'https://github.com/acme/kit.zip'
  // The entries come in the order of publishing. The first, 1.0.0, gets a second address on
  // GitHub; the second, 2.0.0, gets the digest of 1.0.0, which its signature doesn't match.
  await hosts.change(({ versions: [good, forged] }) => {
    good!.github = github
    forged!.release!.sha256 = release.sha256
  })
  const { add, installed } = await start()
  await expect(add(fromMarket('2.0.0'))).rejects.toThrow(
    "acme/kit 2.0.0 has an invalid signature, so it can't be added.",
  )
  await expect(add(fromMarket('3.0.0'))).rejects.toThrow(
    "acme/kit 3.0.0 isn't on the plugin market any more.",
  )
  // Neither the forged version nor the one that was never published led to a request for an
  // archive.
  expect(hosts.requests.filter((url) => url.endsWith('.zip'))).toEqual([])

  // The zeros have exactly the right size, so only the digest can tell them from the release. With
  // the market's own address cut off as well, no good copy is left.
  hosts.answers.set(github, Buffer.alloc(release.size))
  hosts.answers.set(release.url, (response) => response.destroy())
  await expect(add(fromMarket())).rejects.toThrow("acme/kit 1.0.0 doesn't match its digest")
  // The market's address serves the real file again, while GitHub still sends zeros. The install
  // succeeds, so one bad source doesn't end the attempt.
  hosts.answers.delete(release.url)
  await add(fromMarket())
  expect(installed()).toEqual(['acme/kit@1.0.0'])
})

test('a failed download says why and leaves no file', async () => {
  const { hosts, root } = await marketRuntime()
  const [url, file] = ['https://github.com/a.zip', join(root, 'a.zip')]
  // The limit is 99 bytes, which `endless` passes with its first chunk. A 403 counts as worth
  // retrying when it carries `retry-after`, while a 404 doesn't.
  const cases: [HostAnswer, object][] = [
    [endless, { message: 'The download is larger than allowed' }],
    [404, { message: 'The download failed (404)', retryable: false }],
    [618, { retryable: true }],
    [(response) => response.writeHead(403, { 'retry-after': '1' }).end(), { retryable: true }],
    [(response) => response.write('slow', () => stop.abort()), { name: 'AbortError' }],
  ]
  // The last case aborts this controller in the middle of a body. It has to stay last, since a
  // signal that is aborted once stays aborted for later downloads.
  const stop = new AbortController()
  const download = (fetch = hosts.request) =>
    downloadRelease(url, file, { maxBytes: 99, fetch, signal: stop.signal })
  // `url` is a read-only getter on `Response`, so an own property is defined over it to look like
  // a redirect that ended on plain HTTP.
  const redirected = Object.defineProperty(new Response('a'), 'url', { value: 'http://plain.test/' })
  await expect(download(async () => redirected)).rejects.toThrow('The download left HTTPS')
  for (const [answer, failure] of cases) {
    hosts.answers.set(url, answer)
    await expect(download()).rejects.toMatchObject(failure)
    expect(existsSync(file)).toBe(false)
  }
})

// The second value is the package's root relative to the folder, or the error. A single top folder
// such as `kit` may be the root, but not with a file beside it, not two levels deep, and not when
// its name starts with a dot.
test.each([
  [['.brivalto-plugin/a', 'b'], ''],
  [['kit/.brivalto-plugin/a'], 'kit'],
  [['.kit/.brivalto-plugin/a'], 'a/b has a manifest folder outside its package: .kit/.brivalto-plugin/a'],
  [['a/b/.brivalto-plugin/a'], 'a/b has a manifest folder outside its package: a/b/.brivalto-plugin/a'],
  [['kit/.brivalto-plugin/a', 'b'], 'a/b has a manifest folder outside its package'],
  [['link'], "a/b 1.0.0's archive is unusable (symbolic-link)"],
  [['bomb'], "a/b 1.0.0's archive is unusable (too-large)"],
])('unpacking %j', async (names, expected) => {
  const zip = new ZipFile()
  // `51 << 20` is 53,477,376 zero bytes, which compress to a small archive, so it is the unpacked
  // size that is refused. Mode `0o120777` marks an entry as a symbolic link, `0o100644` as a
  // regular file.
  for (const name of names)
    zip.addBuffer(Buffer.alloc(name === 'bomb' ? 51 << 20 : 1), name, {
      mode: name === 'link' ? 0o120777 : 0o100644,
    })
  zip.end()
  // Size and digest are taken from the finished archive, so a refusal comes from its contents and
  // not from the integrity check.
  const bytes = await buffer(zip.outputStream)
  const folder = join(await temporaryFolder(), 'package')
  await mkdir(folder)
  const outcome = await unpackRelease(
    {
      id: 'a/b',
      version: '1.0.0',
      size: bytes.length,
      sha256: createHash('sha256').update(bytes).digest('hex'),
    },
    { archive: `${folder}.zip`, folder, download: (file) => writeFile(file, bytes) },
  ).then(
    (root) => relative(folder, root),
    (error: Error) => error.message,
  )
  expect(outcome).toBe(expected)
})

test('a detached release is downloaded once, allowed nothing, and replaces no plugin', async () => {
  const { hosts, services } = await marketRuntime()
  const { release } = await hosts.publish({ manifest: { capabilities: { composer: true } } })
  const { release: newer } = await hosts.publish({ manifest: { version: '2.0.0' } })
  const releases = new DetachedReleases({ services, keys: hosts.keys, fetch: hosts.request })
  // Two installs at the same moment share one download, and the one after them finds the release
  // in place: one request in all.
  const [entry] = await Promise.all([releases.installRelease(release), releases.installRelease(release)])
  await releases.installRelease(release)
  expect([hosts.requests.length, services.grants.missing(entry)]).toEqual([1, ['composer']])

  await expect(releases.installRelease(newer)).rejects.toThrow(
    'acme/kit is already installed. Update it from',
  )
  await expect(releases.installRelease({ ...newer, size: 0 })).rejects.toThrow(
    'The release is invalid: /size ',
  )
  await expect(releases.installRelease({ ...newer, version: '1.2.3.4' })).rejects.toThrow(
    "1.2.3.4 isn't a version",
  )
  // The refused releases left no folder of their own or half-finished package next to the
  // publisher's.
  expect(await readdir(services.packagesDirectory)).toEqual(['acme'])

  // Of the three listed releases, the first is installed already and the last belongs to a plugin
  // that isn't installed, so only 2.0.0 counts as an update.
  const listed = [release, newer, { ...newer, id: 'acme/other', version: '3.0.0' }]
  const catalog = readCatalog({ schema: 1, plugins: [{ id: 'acme/kit', releases: listed }] })
  expect(availableUpdates(catalog, services.index)).toEqual([newer])
})
