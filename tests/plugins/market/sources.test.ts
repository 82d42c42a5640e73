/*
 * Checks where plugins come from and what that means later: which contents may be installed, which
 * updates are offered and what becomes of kept data. The tests with a runtime install through
 * `add`, or inspect and install separately where something has to change in between, and then look
 * at the grants, the stored origin and the state files. Addresses, the comparison of origins and
 * the lookups on GitHub are tested on their own. Several tests start again or damage a file
 * between steps, so the order of their steps is part of what they check.
 */
import { existsSync } from 'node:fs'
import { cp, mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { PluginOrigin } from '#shared/plugins/market/sources.ts'
import { GitHubLookups, parseGitHubUrl } from '../../../daemon/plugins/market/sources/github.ts'
import { isSameSource } from '../../../daemon/plugins/market/sources/origins.ts'
import { writePlugin } from '../plugin-folders.ts'
import { fromFolder, fromMarket, inDevelopment, marketRuntime } from './market-runtime.ts'
import { endless, type HostAnswer } from './plugin-hosts.ts'

const GITHUB = { type: 'github', url: 'github.com/acme/kit' } as const

test('adds exactly what was reviewed, and says why it refuses the rest', async () => {
  const { source, start } = await marketRuntime()
  const { sources, add, installed, services } = await start()
  const folder = await source({ manifest: { capabilities: { composer: true } } })
  const preview = await sources.inspect(fromFolder(folder))
  expect(preview).toMatchObject({
    id: 'acme/kit',
    asks: ['composer'],
    installedVersions: [],
    settings: false,
  })
  // An empty file changes nothing in the manifest, but it does change the digest, so the install
  // with the earlier one is refused.
  await writeFile(join(folder, 'extra.txt'), '')
  await expect(sources.install(fromFolder(folder), preview.digest)).rejects.toThrow(
    'changed after you reviewed it',
  )
  expect(installed()).toEqual([])

  // The second of two equal adds finds the same contents in place and gets the same entry instead
  // of an error. What the preview asked for is what is now allowed.
  const [first, second] = await Promise.all([add(fromFolder(folder)), add(fromFolder(folder))])
  expect([second, services.grants.plugin('acme/kit')]).toEqual([
    first,
    { enabled: true, allowed: ['composer'], everyProject: true },
  ])

  const withManifest = async (manifest: object) => add(fromFolder(await source({ manifest })))
  // Each row has an attempt, a part of its message and the error code, if there is one. The row
  // with `^9.0.0` also has an invalid id: the app's version is checked first, so the person is
  // told to update and not that the manifest is broken.
  const refusals: [() => Promise<unknown>, string, string?][] = [
    [
      () => withManifest({ version: '2.0.0' }),
      'acme/kit is already installed from another package on this computer.',
    ],
    [
      () => withManifest({ engines: { 'brivalto-api': '^9.0.0' }, id: 1 }),
      'newer version',
      'needs-app-update',
    ],
    [() => withManifest({ engines: { 'brivalto-api': '^1.0.0' } }), 'older version', 'needs-plugin-update'],
    [() => withManifest({ version: 'one' }), "This isn't a valid plugin: /version", 'plugin_invalid'],
    [() => withManifest({ id: 'personal/kit' }), 'can\'t use the publisher "personal"'],
    [() => add(fromFolder('kit')), 'Choose a folder by its full path.', 'folder_path_relative'],
    [() => add(fromFolder(join(folder, 'extra.txt'))), 'There is no folder at', 'folder_not_available'],
    [
      async () => add(fromFolder(await source({ files: { 'package.json': '[]' } }))),
      "plugin: package.json isn't an object",
      'plugin_invalid',
    ],
    [() => sources.inspectFile(Buffer.from('text')), 'This archive is damaged', 'archive_damaged'],
  ]
  for (const [attempt, message, code] of refusals)
    await expect(attempt()).rejects.toMatchObject({
      statusCode: 400,
      message: expect.stringContaining(message),
      code,
    })
})

test('kept data goes back only to its own source, and a damaged origins file is left alone', async () => {
  const { hosts, source, start, stored, readStored } = await marketRuntime()
  await hosts.publish({})
  const { add, services } = await start()
  const data = services.dataFolder('acme/kit')
  // `keepData` leaves the data folder behind, and the next add decides whether it may be used
  // again.
  const uninstall = () => services.installation.uninstall('acme/kit', undefined, { keepData: true })
  await add(fromMarket())
  await mkdir(data, { recursive: true })
  await uninstall()
  // The plugin comes back from the same source, so its data is still there afterwards.
  await add(fromMarket())
  expect(existsSync(data)).toBe(true)
  await uninstall()
  // The same id now comes from a folder, which is another source. The kept data is deleted, so one
  // author's plugin can't read what another's has stored, and the market's origin is gone from the
  // file.
  await add(fromFolder(await source()))
  expect([existsSync(data), await readStored('origins.json')]).toEqual([false, {}])

  // A list is valid JSON but not the expected shape. The add fails instead of starting an empty
  // file, which would lose the origins of other plugins.
  await writeFile(stored('origins.json'), '[]')
  await expect((await start()).add(fromMarket())).rejects.toThrow(
    'Invalid plugin origins; file left unchanged',
  )
  expect(await readStored('origins.json')).toEqual([])
})

test('stopped after any step of an add, the store holds one whole version with its own origin', async () => {
  const { hosts, start, dataDirectory, root } = await marketRuntime()
  for (const version of ['1.0.0', '2.0.0']) await hosts.publish({ manifest: { version } })
  const { add, services } = await start()
  await add(fromMarket())
  // What a kill would leave: the data folder just before and after the index is written.
  const snapshots: string[] = []
  // `push` returns the new length, so minus one is the place just filled: the first call stores
  // `killed-0` at 0. The path is recorded at once, before the copy is finished.
  const snapshot = () =>
    cp(dataDirectory, snapshots[snapshots.push(join(root, `killed-${snapshots.length}`)) - 1]!, {
      recursive: true,
    })
  const index = services.index.add.bind(services.index)
  // The real write waits for the first copy, and the add goes on only after the second. Snapshot 0
  // is thus the state just before the index changes, snapshot 1 the state just after.
  services.index.add = (...args) =>
    snapshot()
      .then(() => index(...args))
      .finally(snapshot)
  await add(fromMarket('2.0.0'))

  // Before the index is written the store still counts as 1.0.0, after it as 2.0.0, even though
  // the rest of the add never ran on that copy.
  for (const [step, version] of ['1.0.0', '2.0.0'].entries()) {
    // The folder is emptied first, because copying over it would mix files of both states.
    await rm(dataDirectory, { recursive: true })
    await cp(snapshots[step]!, dataDirectory, { recursive: true })
    const next = await start()
    await next.services.ready()
    expect(next.installed()).toEqual([`acme/kit@${version}`])
    expect(await next.services.index.verify('acme/kit', version)).toBeTruthy()
    expect(await next.sources.origin('acme/kit', version)).toMatchObject({ release: `v${version}` })
  }
})

const npm = (registry: string, name = '@brivalto/a'): PluginOrigin => ({
  type: 'npm',
  registry,
  package: name,
  version: '1',
})
/**
 * The commit is the same in each of these origins, so the table's results rest on the repository
 * and the release.
 */
const github = (repository: string, release?: string): PluginOrigin => ({
  type: 'github',
  repository,
  commit: '',
  release,
})

// The two npm registries count as one source, and so do two packages of one scope; a foreign
// registry doesn't. Repository names ignore case. A GitHub origin matches the npm scope only if it
// has a release, and two unknown origins never match.
test.each([
  [npm('npmjs'), npm('npmmirror', '@brivalto/b'), true],
  [npm('npmjs'), npm('https://other.test'), false],
  [github('acme/Kit'), github('Acme/kit', 'v1'), true],
  [github('acme/kit'), github('acme/other'), false],
  [npm('npmjs'), github('Kestrune/a', 'v1'), true],
  [npm('npmjs'), github('Kestrune/a'), false],
  [undefined, undefined, false],
])('%j and %j are one source: %s', (a, b, expected) => {
  // Both directions are tried, since the answer must not depend on which of the two is the
  // installed one.
  expect([isSameSource(a, b), isSameSource(b, a)]).toEqual([expected, expected])
})

test('adds the reviewed commit of a branch that has moved, and offers the new one', async () => {
  const { hosts, start } = await marketRuntime()
  const { sources, install, updates, add } = await start()
  const reviewed = await hosts.push({})
  const preview = await sources.inspect(GITHUB)
  const moved = await hosts.push({ manifest: { version: '1.1.0' } })
  // The preview's source names the commit that was reviewed, so the install takes that one,
  // although the branch points to a newer commit by now.
  await install(preview.source!, preview.digest)
  expect(await sources.origin('acme/kit', '1.0.0')).toEqual({
    type: 'github',
    repository: 'acme/kit',
    commit: reviewed,
  })

  const update = {
    id: 'acme/kit',
    commit: moved,
    source: { type: 'github', url: 'https://github.com/acme/kit', commit: moved },
  }
  expect(await updates.updates()).toEqual([update])
  // The log is emptied so that it shows only what follows. Even after the check is forgotten, the
  // quiet update neither installs this plugin nor asks GitHub, and the update found earlier is
  // still offered. `expect.unreachable` fails the test if it is called.
  hosts.requests.length = 0
  updates.forgetCheck()
  expect([await updates.updateQuietly(expect.unreachable), await updates.updates(), hosts.requests]).toEqual([
    [],
    [update],
    [],
  ])

  await hosts.push({ manifest: { version: '1.2.0' } })
  await add(GITHUB)
  expect(await updates.updates()).toEqual([])
  // The version is still 1.2.0 but there is one more file. An installed version's contents are
  // fixed, so the add is refused instead of replacing them.
  await hosts.push({ manifest: { version: '1.2.0' }, files: { 'more.txt': '' } })
  await expect(add(GITHUB)).rejects.toThrow(
    'Version 1.2.0 of acme/kit is already installed with different contents.',
  )
})

test("an uploaded package isn't offered the update of the copy that it took the place of", async () => {
  const { hosts, start } = await marketRuntime()
  const { sources, services, updates, add, installFile } = await start()
  const commit = await hosts.push({})
  await add(GITHUB)
  await hosts.push({ manifest: { version: '1.1.0' } })
  expect(await updates.updates()).toHaveLength(1)

  await services.installation.uninstall('acme/kit')
  // These are the very bytes that were installed from GitHub, now given as a file. Id and version
  // are the same as before, so only the missing GitHub origin can keep the earlier update from
  // showing up.
  const archive = hosts.answers.get(`https://codeload.github.com/acme/kit/tar.gz/${commit}`) as Buffer
  await installFile(archive, (await sources.inspectFile(archive)).digest)
  expect(await updates.updates()).toEqual([])
})

// A row with `undefined` must be refused. Spaces, letter case in the host, `www`, `.git` and a
// final slash don't matter, while the repository keeps its case. All that follows `tree/` is the
// branch, slashes included.
test.each<readonly [string, object | undefined]>([
  [' HTTPS://www.GitHub.com/Acme/kit.git/ ', { repository: 'Acme/kit' }],
  ['github.com/acme/kit/tree/feature/login', { repository: 'acme/kit', ref: 'feature/login' }],
  ...['acme/kit', 'github.com/acme/..', 'github.com/acme/kit?a', 'github.com/acme/kit/tree/a..b'].map(
    (url) => [url, undefined] as const,
  ),
])('reads the address %s', (url, expected) => {
  if (expected) expect(parseGitHubUrl(url)).toEqual(expected)
  else expect(() => parseGitHubUrl(url)).toThrow(`like https://github.com/publisher/plugin, not "${url}".`)
})

test("resolves tags, and bounds GitHub's answers", async () => {
  const { hosts } = await marketRuntime()
  const lookups = new GitHubLookups(hosts.request)
  const api = 'https://api.github.com/repos/acme/kit/git'
  // An annotated tag points to a tag object, which in turn points to a commit or to another tag,
  // so a lookup may take several steps.
  const tag = (sha: string) => ({ object: { type: 'tag', sha } })
  hosts.answers.set(`${api}/tags/annotated`, { object: { type: 'commit', sha: 'found' } })
  hosts.answers.set(`${api}/tags/loop`, tag('loop'))
  // The first row goes from `a/b` to the tag object `annotated` and on to the commit `found`. The
  // tag `loop` points to itself, so the steps have to be limited.
  const cases: [HostAnswer, string | undefined][] = [
    [tag('annotated'), 'found'],
    [404, undefined],
    [tag('loop'), "a/b in acme/kit doesn't lead to a commit."],
    [429, 'GitHub is limiting requests right now. Try again later.'],
    [500, 'GitHub answered 500 about acme/kit.'],
    [endless, "GitHub's answer is too large."],
    [
      (response) => response.writeHead(200, { 'content-length': 2 << 20 }).write('{'),
      "GitHub's answer is too large.",
    ],
    [Buffer.from('<html>'), "GitHub's answer isn't readable."],
    [(response) => response.destroy(), expect.stringContaining('Could not reach GitHub: ')],
  ]
  for (const [answer, expected] of cases) {
    hosts.answers.set(`${api}/ref/tags/a/b`, answer)
    expect(await lookups.gitHubCommit('acme/kit', 'a/b').catch((error: Error) => error.message)).toEqual(
      expected,
    )
  }
  // Without a ref the lookup needs the repository itself, which has no answer here and gives 404.
  // For a missing tag the result above was only `undefined`.
  await expect(lookups.gitHubCommit('acme/kit')).rejects.toThrow('Could not find acme/kit on GitHub.')
})

test('a removed version holds back updates up to it, and so does a damaged record', async () => {
  const { hosts, start, stored, readStored, warnings } = await marketRuntime()
  for (const version of ['1.0.0', '1.1.0', '1.2.0', '1.3.0']) await hosts.publish({ manifest: { version } })
  const { add, sources, forStore } = await start()
  await add(fromMarket('1.2.0'))
  // Declines 1.2.0 while it is installed; the add after it goes back to 1.0.0, and the record
  // survives that.
  await forStore.decline('acme/kit', '1.2.0')
  await add(fromMarket())
  expect(await readStored('declined-updates.json')).toEqual({
    version: 1,
    plugins: { 'acme/kit': ['1.2.0'] },
  })
  // 1.1.0 is newer than the installed 1.0.0 but not beyond the declined 1.2.0, so nothing is
  // installed.
  expect(await sources.updateQuietly('acme/kit', '1.1.0')).toBeUndefined()
  // Adding the declined version by hand shows that it is wanted after all, so its record is
  // dropped.
  await add(fromMarket('1.2.0'))
  expect((await readStored('declined-updates.json')).plugins).toEqual({})

  // A file of another version can't say what was declined, so a quiet update fails even for 1.3.0.
  await writeFile(stored('declined-updates.json'), '{"version":2}')
  await expect(sources.updateQuietly('acme/kit', '1.3.0')).rejects.toThrow(
    "isn't a version-1 file this app can read",
  )
  // Declining doesn't fail on the unreadable file; it gives a warning and leaves the contents as
  // they are.
  await forStore.decline('acme/kit', '1.2.0')
  expect([warnings, await readFile(stored('declined-updates.json'), 'utf8')]).toEqual([
    ['Could not record a removed plugin version'],
    '{"version":2}',
  ])
  // With no file there is nothing declined, and the update to 1.3.0 goes through.
  await rm(stored('declined-updates.json'))
  expect(await sources.updateQuietly('acme/kit', '1.3.0')).toMatchObject({ version: '1.3.0' })
})

test('a refresh allows nothing new, and adding the folder again restarts its watch', async () => {
  const { source, start } = await marketRuntime()
  const { add, services, development, sources, installed } = await start()
  const folder = await source()
  const becomes = (version: string) => expect.poll(installed).toEqual([`acme/kit@${version}`])
  await add(inDevelopment(folder))
  // The folder gains native code, which needs a permission that the first version never asked for.
  const greedy = { native: '', manifest: { version: '1.1.0' } }
  await writePlugin(folder, greedy)
  await becomes('1.1.0')
  // The watch has to be done before the refresh by hand; then the folder is already taken in, and
  // the refresh has nothing to do and returns false.
  await development.settled()
  expect([services.grants.plugin('acme/kit')?.allowed, await sources.refreshDevelopment('acme/kit')]).toEqual(
    [[], false],
  )

  // The missing folder shows up as an error of the development copy, not as an uninstall.
  await rm(folder, { recursive: true })
  await expect.poll(() => development.error('acme/kit')).toBeDefined()
  // This time the person adds the folder, so `native` is allowed, in contrast to the refresh
  // before. The error is cleared as well.
  await add(inDevelopment(await writePlugin(folder, greedy)))
  await development.settled()
  expect([services.grants.plugin('acme/kit')?.allowed, development.error('acme/kit')]).toEqual([
    ['native'],
    undefined,
  ])
  // Nothing but a save happens here, so reaching 1.2.0 shows that the watch is running again.
  await writePlugin(folder, { manifest: { version: '1.2.0' } })
  await becomes('1.2.0')

  // With the watch closed, only the refresh started by hand can pick up 1.3.0.
  await development.close()
  await writePlugin(folder, { manifest: { version: '1.3.0' } })
  // The refresh isn't awaited, so the uninstall runs while it is under way. The `catch` is
  // attached at once, which keeps its failure from being an unhandled rejection. The refresh has
  // to notice that the plugin is gone and must not bring it back.
  const refresh = sources.refreshDevelopment('acme/kit').catch((error: Error) => error.message)
  await services.installation.uninstall('acme/kit')
  expect([await refresh, installed()]).toEqual([expect.stringContaining("acme/kit isn't in development"), []])
})
