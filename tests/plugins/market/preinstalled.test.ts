/*
 * Checks how plugins that ship beside the app are installed from a lock file and a folder of
 * archives. `shipping` sets up both: `prepare` writes an archive and returns its entry, `lock`
 * writes the entries to `index.json`, and `startWith` locks, starts and seeds. Several starts in
 * one test share a data directory, so installed plugins and receipts of the earlier start meet the
 * next lock file. The last test checks the lock file's format alone, without starting anything.
 */
import { createHash } from 'node:crypto'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { isPreparedPluginIndex, type PreparedPlugin } from '#shared/plugins/market/preinstalled-plugins.ts'
import { packRelease } from '../../../daemon/plugins/market/plugin-pack/index.ts'
import { startTestService } from '../../support/test-service.ts'
import type { TestPlugin } from '../plugin-folders.ts'
import { marketRuntime } from './market-runtime.ts'
import { npmPack } from './plugin-hosts.ts'

const RELEASE = { type: 'github', repository: 'Kestrune/test', commit: 'a', release: 'v1' } as const
const NPM = { type: 'npm', registry: 'npmjs', package: '@brivalto/test', version: '1.0.0' } as const

async function shipping() {
  const runtime = await marketRuntime()
  const directory = join(runtime.root, 'preinstalled')
  const receiptsPath = join(runtime.dataDirectory, 'plugins', 'preinstalled-plugins.json')
  await mkdir(directory)
  // One test writes the receipts before anything has started, so their folder has to exist by
  // then.
  await mkdir(join(receiptsPath, '..'))

  async function prepare(
    id: string,
    version: string,
    fields: Partial<PreparedPlugin> = {},
    plugin: TestPlugin = {},
  ) {
    // The manifest of `plugin` is spread last and can override even the id and version given as
    // arguments.
    const folder = await runtime.source({ ...plugin, manifest: { id, version, ...plugin.manifest } })
    const isNpm = fields.origin?.type === 'npm'
    // The name holds no version: acme/kit gives `acme-kit.zip` for 1.0.0 and 2.0.0 alike.
    // Preparing the next version overwrites the archive of the last, so a test starts with one
    // before it prepares the other.
    const artifactFile = `${id.replace('/', '-')}.${isNpm ? 'tgz' : 'zip'}`
    // An entry with an npm origin gets a tarball from the real `npm pack`, the others a zip made
    // by the app's own packer. The extension above follows the same choice.
    const bytes = isNpm
      ? await readFile(join(folder, (await npmPack(folder, runtime.root)).filename))
      : (await packRelease(folder)).archive
    await writeFile(join(directory, artifactFile), bytes)
    const artifactSha256 = createHash('sha256').update(bytes).digest('hex')
    const artifact = { artifactFile, artifactSha256, artifactBytes: bytes.length }
    // `fields` comes last, so an entry can contradict its archive: `artifactBytes: 1` gives a
    // wrong size, and `version: '2.0.0'` sits beside an archive that holds 1.0.0.
    return {
      pluginId: id,
      releaseId: `${id}@${version}`,
      id,
      version,
      origin: RELEASE,
      ...artifact,
      ...fields,
    }
  }
  const lock = (plugins: PreparedPlugin[]) =>
    writeFile(join(directory, 'index.json'), JSON.stringify({ version: 1, plugins }))
  // Seeding is a step of its own here, and the services are ready before the caller looks at what
  // is installed.
  async function startWith(...plugins: PreparedPlugin[]) {
    await lock(plugins)
    const started = await runtime.start({ preinstalledDirectory: directory })
    await started.seed()
    await started.services.ready()
    return started
  }
  return { ...runtime, directory, receiptsPath, prepare, lock, startWith }
}

test('a seed that goes through the sources is allowed nothing and takes only harmless updates', async () => {
  const { prepare, startWith, warnings } = await shipping()
  const files = { 'package.json': { name: NPM.package, version: '1.0.0' } }
  const first = await startWith(await prepare('brivalto/test', '1.0.0', { origin: NPM }, { files }))
  // Being shipped grants nothing: the plugin is installed, yet it has no grants entry at all.
  expect([first.installed(), first.services.grants.plugin('brivalto/test')]).toEqual([
    ['brivalto/test@1.0.0'],
    undefined,
  ])
  expect(await first.preinstalled.bundledReplacements()).toEqual(new Set(['brivalto/test']))

  // The origin changes here from an npm package to a GitHub release, and the update from 1.0.0 to
  // 1.1.0 still goes through.
  const harmless = await prepare('brivalto/test', '1.1.0', { signed: true })
  expect((await startWith(harmless)).installed()).toEqual(['brivalto/test@1.1.0'])
  // Version 1.1.0 is in place already, so the origin read after this start is the one kept from
  // the start before.
  const again = await startWith(harmless)
  expect(await again.forStore.provenance(again.services.index.get('brivalto/test')!)).toEqual({
    preinstalled: true,
    origin: RELEASE,
  })
  // Native code would need a permission that nobody gave, so 1.1.0 stays. Holding the update back
  // is a normal outcome and gives no warning.
  const greedy = await prepare('brivalto/test', '1.2.0', { signed: true }, { native: '' })
  expect([(await startWith(greedy)).installed(), warnings]).toEqual([['brivalto/test@1.1.0'], []])
})

test("a wrong archive stops no other seed, the person's version stays, and a retired seed goes", async () => {
  const { prepare, startWith, warnings, source, receiptsPath } = await shipping()
  // This entry's `pluginId` differs from its `id`, which shows below that receipts are filed under
  // `pluginId`.
  const retired = await prepare('brivalto/img2threejs', '1.0.0', {
    pluginId: '98d626d2-8e51-42a9-adfe-a3a1e19372c9',
  })
  // The first two entries fail for different reasons: one has a wrong size, the other promises
  // 2.0.0 over an archive of 1.0.0. The three after them are still seeded.
  const first = await startWith(
    await prepare('acme/damaged', '1.0.0', { artifactBytes: 1 }),
    await prepare('acme/other', '1.0.0', { version: '2.0.0' }),
    await prepare('acme/kit', '1.0.0'),
    await prepare('acme/pinned', '1.0.0'),
    retired,
  )
  expect(warnings).toEqual([
    'Could not install preinstalled Plugin acme/damaged: archive failed integrity verification',
    'Could not install preinstalled Plugin acme/other: the archive holds acme/other 1.0.0',
  ])
  // The person now has acme/kit 1.5.0, which is no longer the 1.0.0 that was seeded.
  await first.services.installation.installManaged(await source({ manifest: { version: '1.5.0' } }))

  // The new lock file leaves out the retired plugin, which is why it gets uninstalled. acme/kit
  // stays at 1.5.0 although 2.0.0 is on offer, while the untouched acme/pinned moves up.
  const second = await startWith(await prepare('acme/kit', '2.0.0'), await prepare('acme/pinned', '2.0.0'))
  expect(second.installed()).toEqual(['acme/kit@1.5.0', 'acme/pinned@2.0.0'])
  // The receipt of acme/kit still names 1.0.0, the last version that was seeded, not the installed
  // 1.5.0. The two failed entries have no receipt.
  expect(JSON.parse(await readFile(receiptsPath, 'utf8')).plugins).toEqual({
    'acme/kit': { seededReleaseId: 'acme/kit@1.0.0', version: '1.0.0', removed: false },
    'acme/pinned': { seededReleaseId: 'acme/pinned@2.0.0', version: '2.0.0', removed: false },
    [retired.pluginId]: { seededReleaseId: retired.releaseId, version: '1.0.0', removed: true },
  })
})

test('damaged receipts give a warning, seed nothing and stay as they are', async () => {
  const { prepare, startWith, warnings, receiptsPath } = await shipping()
  // This parses as JSON but has the wrong shape: `removed` is the text "false" instead of a
  // boolean.
  const damaged = '{"version":1,"plugins":{"a":{"seededReleaseId":"a","removed":"false"}}}'
  await writeFile(receiptsPath, damaged)
  const { installed, preinstalled } = await startWith(await prepare('acme/kit', '1.0.0'))
  // Recording a removal would normally write to the receipts, so this shows that a damaged file
  // isn't overwritten by that path either.
  await preinstalled.markRemoved('acme/kit')
  expect([installed(), warnings, await readFile(receiptsPath, 'utf8')]).toEqual([
    [],
    ['Could not load the preinstalled plugins: Invalid preinstalled Plugin state'],
    damaged,
  ])
})

test('the service seeds at its start, and what the person removes there stays removed', async () => {
  const { prepare, lock, startWith, directory, dataDirectory } = await shipping()
  // Only the lock file is written here; the service has to do the seeding by itself when it
  // starts.
  await lock([await prepare('acme/kit', '1.0.0')])
  const service = await startTestService({ dataDirectory, preinstalledPluginsDirectory: directory })
  expect(await service.call('GET /plugin-store/plugins')).toMatchObject([
    { preinstalled: true, origin: RELEASE },
  ])
  await service.ask('/plugin-store/acme/kit/1.0.0', undefined, 'DELETE')
  // The service is stopped before another runtime opens the same data directory.
  await service.stop()
  // The removal holds for the plugin and not just for 1.0.0, so shipping 2.0.0 doesn't bring it
  // back.
  expect((await startWith(await prepare('acme/kit', '2.0.0'))).installed()).toEqual([])
})

// Each row is laid over a valid entry. Unknown fields are accepted, so a later format may add
// some; a fractional size, a path that leaves the folder and a tarball for a GitHub origin are
// not.
test.each<[object, boolean]>([
  [{ later: 1 }, true],
  [{ signed: true }, true],
  [{ artifactBytes: 1.5 }, false],
  [{ artifactFile: '../a.zip' }, false],
  [{ artifactFile: 'a.tgz' }, false],
  [{ origin: { ...NPM, package: '@other/test' } }, false],
  [{ signed: true, origin: { ...RELEASE, repository: 'other/test' } }, false],
])('a lock file entry with %j is valid: %s', (fields, expected) => {
  const artifact = { artifactFile: 'a.zip', artifactSha256: 'a'.repeat(64), artifactBytes: 1 }
  const plugin = {
    pluginId: 'a',
    releaseId: 'a',
    id: 'brivalto/test',
    version: '1.0.0',
    origin: RELEASE,
    ...artifact,
    ...fields,
  }
  expect(isPreparedPluginIndex({ version: 1, plugins: [plugin] })).toBe(expected)
  // The same entry twice makes the whole index invalid, even when one of it would be valid.
  expect(isPreparedPluginIndex({ version: 1, plugins: [plugin, plugin] })).toBe(false)
})
