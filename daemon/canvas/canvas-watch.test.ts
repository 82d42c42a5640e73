import { mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { startCanvasStore } from '../../tests/support/canvas/canvas-store.ts'
import { createCanvasWatches } from './canvas-watch.ts'

const ALL = ['board', 'jobs', 'workspace']

function subscribe(watch: ReturnType<typeof createCanvasWatches>, workspace: string) {
  const heard = new Set<string>()
  const stop = watch(workspace, (scopes) => scopes.forEach((scope) => heard.add(scope)))
  onTestFinished(stop)
  const hear = async (scopes: string[]) => {
    await expect.poll(() => [...heard].sort()).toEqual(scopes)
    heard.clear()
  }
  return { stop, heard, hear }
}

test.each([
  { file: 'canvas/boards/other.json', scopes: ['board'] },
  { file: 'canvas/documents/other.md', scopes: ['workspace'] },
  { file: 'assets/hero.png', scopes: ['workspace'] },
  { file: '.brivalto/media/hero.png', scopes: ['workspace'] },
  { file: '.brivalto/jobs/job.json', scopes: ['jobs'] },
])("$file names $scopes; reading, and the game's own files, name nothing", async ({ file, scopes }) => {
  const { store, id, workspace } = await startCanvasStore()
  await store.createDocument(id, 'Design')
  for (const folder of ['assets', '.brivalto/media', '.brivalto/jobs']) await mkdir(join(workspace, folder))
  const { hear } = subscribe(createCanvasWatches(), workspace)
  await hear(ALL)

  await store.board(id, (await store.workspace(id)).boards[0]!.id)
  for (const path of ['index.html', 'canvas/AGENTS.md', '.brivalto/notes.json', file])
    await writeFile(join(workspace, path), '{}')
  await hear(scopes)
})

test('a canvas that is made, or replaced, is watched from then on, also after another subscriber left', async () => {
  const { store, id, workspace, path, write } = await startCanvasStore()
  const watch = createCanvasWatches()
  subscribe(watch, workspace).stop()
  const [leaving, { heard, hear }] = [subscribe(watch, workspace), subscribe(watch, workspace)]
  await hear(ALL)
  leaving.stop()
  await store.createDocument(id, 'Design')
  await hear(ALL)

  await rm(path(''), { recursive: true })
  await store.createDocument(id, 'Design')
  // Replacing the folder takes an unknown number of batches; only the new watch can name "board" alone after them.
  await hear(ALL)
  const heardSinceLastWrite = async () => {
    const scopes = [...heard]
    heard.clear()
    await write('boards/main.json', '{}')
    return scopes
  }
  await expect.poll(heardSinceLastWrite, { interval: 200 }).toEqual(['board'])
})
