/*
 * Tests the plugin index against real folders: its order, its queue of changes, and how it
 * recovers from a stale, damaged or unreadable file. Each test builds its own store in a temporary
 * folder through one helper, then changes the files behind the index's back and compares what the
 * object lists with what the file holds.
 */
import { mkdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { PLUGIN_HOST_API_VERSION } from '#shared/plugins/manifest/index.ts'
import { writePlugin } from '../../../tests/plugins/plugin-folders.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { PluginIndex } from './plugin-index.ts'

async function openStore(...installed: string[]) {
  const store = await temporaryFolder()
  const index = new PluginIndex(join(store, 'index.json'))
  const folderOf = (key: string) => join(store, 'packages', ...key.split('@'))
  // A separate `folder` lets a test write one identity into the folder of another.
  const write = (key: string, folder = folderOf(key)) => {
    const [id, version] = key.split('@')
    return writePlugin(folder, { manifest: { id, version } })
  }
  await index.load()
  for (const key of installed) await index.add(await write(key))
  const keys = () => index.entries().map(({ id, version }) => `${id}@${version}`)
  const stored = async () => JSON.parse(await readFile(index.path, 'utf8'))
  return { store, index, folderOf, write, keys, stored }
}

test('keeps entries by id, newest first, and a start trusts the file', async () => {
  const { store, index, folderOf, keys } = await openStore(
    'b/b@1.9.0',
    'b/b@1.10.0-rc.2',
    'b/b@1.10.0',
    'a/a@1.0.0+2',
    'a/a@1.0.0+1',
  )
  // Adding a package again replaces its entry instead of doubling it, so the list below still has
  // five.
  await index.add(folderOf('a/a@1.0.0+2'))
  expect(keys()).toEqual(['a/a@1.0.0+2', 'a/a@1.0.0+1', 'b/b@1.10.0', 'b/b@1.10.0-rc.2', 'b/b@1.9.0'])
  // An empty version counts as none and gives the newest. 1.10.0 comes before 1.9.0 because the
  // parts compare as numbers, and before its own release candidate.
  expect(['', '1.9.0', '3.0.0'].map((version) => index.get('b/b', version)?.version)).toEqual([
    '1.10.0',
    '1.9.0',
    undefined,
  ])
  const entries = index.entries()
  expect(await readFile(index.path, 'utf8')).toBe(
    `${JSON.stringify({ schema: 2, api: PLUGIN_HOST_API_VERSION, entries })}\n`,
  )
  expect((await stat(index.path)).mode & 0o777).toBe(0o600)

  // With the folders gone, an equal list after `load` can only have come from the file.
  await rm(join(store, 'packages'), { recursive: true })
  await index.load()
  expect(index.entries()).toEqual(entries)
})

test('changes apply in the order asked, and a failure stops only its own', async () => {
  const { store, index, write, keys, stored } = await openStore(
    'a/a@1.0.0',
    'a/a@2.0.0',
    'b/b@1.0.0',
    'b/b@2.0.0',
  )
  const [replacement, other] = await Promise.all([write('a/a@1.5.0'), write('c/c@1.0.0')])
  // All six are asked for before the first has finished. c/c is added and then removed, 1.5.0
  // displaces both versions of a/a, and b/b loses 2.0.0, which leaves two entries. The missing
  // folder rejects, whereas the store's own folder is merely an invalid package.
  const outcomes = await Promise.allSettled([
    index.add(join(store, 'gone')),
    index.add(store),
    index.add(other),
    index.remove('c/c'),
    index.add(replacement, { replace: true }),
    index.removeVersions([{ id: 'b/b', version: '2.0.0' }]),
  ])
  expect(outcomes.slice(0, 3)).toMatchObject([
    { status: 'rejected' },
    { value: { ok: false } },
    { value: { ok: true } },
  ])
  expect(keys()).toEqual(['a/a@1.5.0', 'b/b@1.0.0'])
  expect((await stored()).entries).toEqual(index.entries())
})

test('a change that cannot be written is not seen', async () => {
  const { index, keys } = await openStore('a/a@1.0.0')
  await rm(index.path)
  // A folder in the file's place makes the write fail. The entry must then stay listed, since
  // memory is updated only after the disk.
  await mkdir(index.path)
  await index.remove('not/installed') // writes nothing
  await expect(index.remove('a/a')).rejects.toThrow()
  expect(keys()).toEqual(['a/a@1.0.0'])
})

test('verify follows a changed package, and drops one that is gone or has become another', async () => {
  const ids = ['a/same', 'b/edited', 'c/bumped', 'd/gone']
  const { index, folderOf, write, keys, stored } = await openStore(...ids.map((id) => `${id}@1.0.0`))
  const { digest } = index.get('b/edited')!
  // An extra file changes the digest but not the id or version, so the entry is refreshed and
  // kept.
  await writeFile(join(folderOf('b/edited@1.0.0'), 'new'), '')
  // The folder of 1.0.0 now holds 2.0.0, which is a different key, so the old entry is dropped.
  await write('c/bumped@2.0.0', folderOf('c/bumped@1.0.0'))
  await rm(folderOf('d/gone@1.0.0'), { recursive: true })

  expect(await Promise.all([...ids, 'e/never'].map((id) => index.verify(id, '1.0.0')))).toEqual([
    true,
    true,
    false,
    false,
    false,
  ])
  expect(keys()).toEqual(['a/same@1.0.0', 'b/edited@1.0.0'])
  // Entries are sorted by id, so position 1 is b/edited.
  expect((await stored()).entries[1].digest).not.toBe(digest)
})

test.each([{ schema: 1 }, { api: '2.0.0' }])(
  'a file with %j is rebuilt from the folders that it lists',
  async (change) => {
    const { index, folderOf, write, keys, stored } = await openStore('a/a@1.0.0', 'b/gone@1.0.0')
    // The list itself is sound, only its schema or API differs. The rebuild therefore reads just
    // the listed roots and never finds c/unlisted.
    await writeFile(index.path, JSON.stringify({ ...(await stored()), ...change }))
    await rm(folderOf('b/gone@1.0.0'), { recursive: true })
    await write('c/unlisted@1.0.0')
    await index.load()
    expect(keys()).toEqual(['a/a@1.0.0'])
    expect(await stored()).toEqual({ schema: 2, api: PLUGIN_HOST_API_VERSION, entries: index.entries() })
  },
)

// The last case renames only the first "root", since `replace` with a string stops after one
// match. That entry's folder is then known only from the scan.
test.each<[string, (text: string) => string]>([
  ['cut short', (text) => text.slice(0, 100)],
  ['without a list', () => '{"entries":{}}'],
  ['with a broken entry', (text) => text.replace('"root":', '"rot":')],
])('a file %s is rebuilt from the installed folders', async (_, damage) => {
  const { store, index, folderOf, write, stored } = await openStore('a/a@1.0.0', 'b/b@1.0.0')
  const entries = index.entries()
  // Neither folder may turn up in the result: the first lies under a hidden name, which the scan
  // skips, and the second holds no manifest.
  await write('c/staged@1.0.0', join(store, 'packages/.staging-1/c/staged'))
  await mkdir(folderOf('d/invalid@1.0.0'), { recursive: true })
  await writeFile(index.path, damage(await readFile(index.path, 'utf8')))
  await index.load()
  expect(index.entries()).toEqual(entries)
  expect((await stored()).entries).toEqual(entries)
})

test('a file that cannot be read fails the load, and is not written over', async () => {
  const { index, write } = await openStore()
  // A link to itself fails with ELOOP whoever reads it.
  await symlink(index.path, index.path) // unreadable for root too, yet a rename could replace it
  await expect(index.load()).rejects.toMatchObject({ code: 'ELOOP' })
  // The package is valid. What stops the write is the read failure remembered from `load`.
  await expect(index.add(await write('a/a@1.0.0'))).rejects.toMatchObject({ code: 'ELOOP' })
  await expect(readFile(index.path)).rejects.toMatchObject({ code: 'ELOOP' })
})
