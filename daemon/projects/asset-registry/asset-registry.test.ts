/*
 * Tests the registry of media records against real files in temporary workspaces: registering,
 * moving, refusing what doesn't fit, and taking over records from older files. The tests go
 * through the public functions and then look at both the records and the files on disk, since a
 * registry that can't be read must stay untouched and a migrated file must disappear. Reading is
 * itself what triggers the migration of a version 1 registry or a Canvas manifest.
 */
import { access, mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { migrateLegacyAssetMetadata } from '../legacy/asset-metadata.ts'
import {
  readProjectAssets,
  registerProjectAsset,
  registerProjectAssetIfReadable,
  renameProjectAssets,
  updateProjectAssets,
} from './index.ts'

async function workspaceWith(files: Record<string, unknown>) {
  const workspace = await temporaryFolder()
  for (const [path, value] of Object.entries(files)) {
    await mkdir(join(workspace, path, '..'), { recursive: true })
    // Strings are written unchanged, which lets a test store broken JSON such as `{`.
    await writeFile(join(workspace, path), typeof value === 'string' ? value : JSON.stringify(value))
  }
  return workspace
}

async function recorded(workspace: string) {
  return Object.values((await readProjectAssets(workspace)).assets)
}

test('reading a project without media writes nothing', async () => {
  const workspace = await workspaceWith({})
  expect(await readProjectAssets(workspace)).toEqual({ version: 2, assets: {} })
  // Not even the data folder may be created by a mere read.
  await expect(access(join(workspace, '.brivalto'))).rejects.toThrow()
})

test('a path keeps its id and name, and a long name its extension', async () => {
  const workspace = await workspaceWith({})
  // The name has 254 characters. Its extension takes 4 of the 200 that are kept, which leaves 196
  // for the start.
  const first = await registerProjectAsset(workspace, { name: `${'n'.repeat(250)}.png`, path: 'a.png' })
  // The second call finds the record by its path, so it adds the prompt but changes neither id nor
  // name.
  const again = await registerProjectAsset(workspace, { name: 'other', path: 'a.png', prompt: 'a cat' })
  expect(again).toEqual({
    id: first.id,
    asset: { name: `${'n'.repeat(196)}.png`, path: 'a.png', prompt: 'a cat' },
  })
})

test('a change that the file can not hold is refused and not saved', async () => {
  const workspace = await workspaceWith({})
  // Fills the registry with 10,000 records in one change, which is still accepted; one more is
  // refused.
  await updateProjectAssets(workspace, (assets) => {
    for (let n = 0; n < 10_000; n++) assets[`a${n}`] = { name: 'a', path: `${n}.png` }
  })
  await expect(registerProjectAsset(workspace, { name: 'a', path: 'more.png' })).rejects.toMatchObject({
    statusCode: 409,
  })
  expect(await recorded(workspace)).toHaveLength(10_000)
})

test('a moved folder takes its records along and replaces those at its new place', async () => {
  const workspace = await workspaceWith({})
  for (const path of ['a/x.png', 'a/y/z.png', 'ab.png', 'b/old.png'])
    await registerProjectAsset(workspace, { name: path, path })
  // `ab.png` only shares its first letter with the folder `a`, so it stays. `b/old.png` was at the
  // target and gives way to the moved records.
  expect(await renameProjectAssets(workspace, 'a', 'b')).toBe(true)
  expect((await recorded(workspace)).map(({ path }) => path)).toEqual(['b/x.png', 'b/y/z.png', 'ab.png'])
  expect(await renameProjectAssets(workspace, 'nothing', 'c')).toBe(false)
})

test.each([
  {
    name: 'a later version',
    file: { version: 3 },
    problem: 'is from another version of Brivalto or damaged',
  },
  { name: 'no prompts', file: { version: 1 }, problem: 'is from another version of Brivalto or damaged' },
  { name: 'broken JSON', file: '{', problem: 'invalid JSON' },
  {
    name: 'a wrong record',
    file: { version: 2, assets: { a: { path: '../x', name: 'x' } } },
    problem: '/assets/a/path',
  },
])('a file with $name is reported and left alone', async ({ file, problem }) => {
  const workspace = await workspaceWith({ '.brivalto/assets.json': file })
  // The text is compared at the end, so even a rewrite with the same content but other spacing
  // would be noticed.
  const text = await readFile(join(workspace, '.brivalto/assets.json'), 'utf8')
  await expect(readProjectAssets(workspace)).rejects.toMatchObject({
    statusCode: 409,
    message: expect.stringContaining(problem),
  })
  // The lenient variant gives `undefined` where the plain read fails, and it must not replace the
  // file either.
  expect(await registerProjectAssetIfReadable(workspace, { name: 'a', path: 'a' })).toBeUndefined()
  expect(await readFile(join(workspace, '.brivalto/assets.json'), 'utf8')).toBe(text)
})

test("earlier records and the Canvas's own become one registry", async () => {
  const workspace = await workspaceWith({
    '.brivalto/assets.json': {
      version: 1,
      prompts: { 'a.png': 'a cat', 'dir/b.glb': 'a box' },
      axes: { 'dir/b.glb': '+Z' },
    },
    'canvas/assets.json': {
      version: 1,
      assets: { hero: { name: 'Hero', path: 'a.png', libraryAssetId: 'x' } },
    },
    'canvas/AGENTS.md': '# Canvas\n\n',
  })
  // The Canvas record keeps its id `hero`, gets the prompt recorded for the same path, and loses
  // its `libraryAssetId`.
  expect((await readProjectAssets(workspace)).assets.hero).toEqual({
    name: 'Hero',
    path: 'a.png',
    prompt: 'a cat',
  })
  // No Canvas record has this path, so a new one is made and named after the file.
  expect(await recorded(workspace)).toContainEqual({
    name: 'b.glb',
    path: 'dir/b.glb',
    prompt: 'a box',
    model3d: { forwardAxis: '+Z' },
  })
  await expect(access(join(workspace, 'canvas/assets.json'))).rejects.toThrow()
  // The guide didn't mention the new file yet, so a note is added to it.
  expect(await readFile(join(workspace, 'canvas/AGENTS.md'), 'utf8')).toContain('## Asset records')
})

test('a Canvas file of an unknown version stays, and says so', async () => {
  // `extra` is a third key beside `version` and `assets`, enough to make the file unknown: moving
  // it would lose that value.
  const workspace = await workspaceWith({ 'canvas/assets.json': { version: 1, assets: {}, extra: 1 } })
  await expect(readProjectAssets(workspace)).rejects.toThrow(
    'unknown version. Both files are left as they are.',
  )
  await access(join(workspace, 'canvas/assets.json'))
})

test('records of the old data folder fill only what is not known', async () => {
  const workspace = await workspaceWith({
    '.data/assets.json': {
      prompts: { 'a.png': 'old', 'b.png': 'b' },
      previews: { 'a.png': '.data/asset-previews/a.png' },
    },
  })
  // Registered before the migration, so its prompt `new` must win over `old`, while the missing
  // preview is filled in.
  await registerProjectAsset(workspace, { name: 'a.png', path: 'a.png', prompt: 'new' })
  await migrateLegacyAssetMetadata(workspace)
  expect(await recorded(workspace)).toEqual([
    { name: 'a.png', path: 'a.png', prompt: 'new', preview: '.brivalto/asset-previews/a.png' },
    { name: 'b.png', path: 'b.png', prompt: 'b' },
  ])
  await expect(access(join(workspace, '.data/assets.json'))).rejects.toThrow()
})
