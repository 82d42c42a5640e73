import { writeFileSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { ProjectFileWatches, watchedPath, type FileChanges } from './project-file-watch.ts'

async function watched() {
  const folder = await temporaryFolder()
  for (const name of ['node_modules', '.git', 'src']) await mkdir(join(folder, name))
  const batches: FileChanges[] = []
  const waiting: (() => void)[] = []
  const watches = new ProjectFileWatches(
    (_, changes) => {
      batches.push(changes)
      waiting.shift()?.()
    },
    { debounceMs: 300 },
  )
  onTestFinished(() => watches.dispose())
  await watches.set(folder, true)
  const nextBatch = async () => {
    const { promise, resolve } = Promise.withResolvers<void>()
    waiting.push(resolve)
    await promise
    return batches.at(-1)
  }
  return { folder, watches, batches, nextBatch }
}

test('changes come in sorted batches, without those of tools', async () => {
  const { folder, nextBatch } = await watched()
  const batch = nextBatch()
  for (const path of ['src/b.js', 'node_modules/x.js', '.git/HEAD', 'a.js', 'src/b.js'])
    writeFileSync(join(folder, path), path) // a pause between two writes could put them into two batches
  expect(await batch).toEqual({ paths: ['a.js', 'src/b.js'] })
})

test('a batch that is too large says so', async () => {
  const { folder, nextBatch } = await watched()
  const batch = nextBatch()
  for (let n = 0; n < 250; n++) writeFileSync(join(folder, `src/${n}`), '')
  const changes = await batch
  expect(changes).toMatchObject({ truncated: true })
  expect(changes?.paths).toHaveLength(200)
})

test('a folder that is missing stays unwatched', async () => {
  const { watches } = await watched()
  await watches.set('/missing', true)
  expect(watches.watching('/missing')).toBe(false)
})

test.each([
  ['src\\a.js', 'src/a.js'],
  ['./a.js', 'a.js'],
  ['Node_Modules/a.js', 'Node_Modules/a.js'],
  ['lib/node_modules/a.js', undefined],
  ['.brivalto', undefined],
  ['', undefined],
])('%j is reported as %j', (name, path) => expect(watchedPath(name)).toBe(path))
