/*
 * Runs the layout migration on real temporary folders and compares the files found before and
 * after. Each file is written with its own relative path as its text, so the content later tells
 * where a file came from. The table covers ordinary folders and name clashes, and the last test
 * covers a data folder that is a link.
 */
import { mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { migrateProjectLayout } from './layout-migration.ts'

// The `after` lists must be in sorted order, as `files` returns them, and name files only: an
// empty folder left behind would not show.
test.each([
  { name: 'an untouched folder', before: ['src/a.js'], after: ['src/a.js'] },
  {
    name: 'a current folder',
    before: ['.brivalto/settings.json'],
    after: ['.brivalto/.gitignore', '.brivalto/settings.json'],
  },
  {
    name: 'a git branch from before the project was opened',
    before: ['.brivalto/local/references/a.png'],
    after: ['.brivalto/local/references/a.png'],
  },
  {
    name: 'an old folder',
    before: ['.data/asset-previews/a.png', '.data/agent-attachments/b.txt', '.brivalto/thumbnails/c.webp'],
    after: [
      '.brivalto/.gitignore',
      '.brivalto/asset-previews/a.png',
      '.brivalto/local/attachments/b.txt',
      '.brivalto/local/thumbnails/c.webp',
    ],
  },
  {
    name: 'a folder that has some files at both places',
    before: ['.data/asset-previews/a.png', '.data/asset-previews/b.png', '.brivalto/asset-previews/a.png'],
    after: [
      '.brivalto/.gitignore',
      '.brivalto/asset-previews/a.png',
      '.brivalto/asset-previews/b.png',
      '.data/asset-previews/a.png',
    ],
  },
  {
    name: 'a folder whose place is taken by a file',
    before: ['.data/asset-previews/a.png', '.brivalto/local'],
    after: ['.brivalto/local', '.data/asset-previews/a.png'],
  },
])('$name', async ({ before, after }) => {
  const workspace = await temporaryFolder()
  for (const path of before) await write(workspace, path)
  await migrateProjectLayout(workspace)
  expect(await files(workspace)).toEqual(after)
  // A second run must change nothing, since the migration may be called on a folder that already
  // has the new layout.
  await migrateProjectLayout(workspace)
  expect(await files(workspace)).toEqual(after)
  // Paths in both lists must still hold their own text. If the move overwrote
  // `.brivalto/asset-previews/a.png`, it would read `.data/asset-previews/a.png` here.
  for (const path of before.filter((kept) => after.includes(kept)))
    expect(await readFile(join(workspace, path), 'utf8')).toBe(path)
})

test('nothing is taken from behind a link', async () => {
  const [workspace, outside] = [await temporaryFolder(), await temporaryFolder()]
  await write(outside, 'asset-previews/a.png')
  await symlink(outside, join(workspace, '.data'))
  await write(workspace, '.brivalto/story-runtime/x')
  await migrateProjectLayout(workspace)
  expect(await files(outside)).toEqual(['asset-previews/a.png'])
  // The linked `.data` is skipped, but the project's own old cache folder still moves.
  expect(await files(workspace)).toContain('.brivalto/local/story-runtime/x')
})

async function write(root: string, path: string) {
  await mkdir(join(root, path, '..'), { recursive: true })
  await writeFile(join(root, path), path)
}

async function files(root: string) {
  const entries = await readdir(root, { recursive: true, withFileTypes: true })
  const paths = entries
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
  // The extra 1 drops the separator after the root. Sorting makes the result independent of the
  // order in which the folder is read.
  return paths.map((path) => path.slice(root.length + 1)).sort()
}
