import { readdir } from 'node:fs/promises'
import { basename } from 'node:path'
import { expect, test, vi } from 'vitest'
import { boardFile, node } from '../../../tests/support/canvas/canvas-boards.ts'
import { filledTable } from '../../../tests/support/canvas/canvas-files.ts'
import { startGeneration } from '../../../tests/support/canvas/generation-fixture.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'

vi.mock(import('../../core/files/atomic-file.ts'), { spy: true })
const actual = await vi.importActual<typeof import('../../core/files/atomic-file.ts')>(
  '../../core/files/atomic-file.ts',
)

const BOARD = 'boards/main.json'
const PICTURE = node('picture', 'image', { prompt: 'A fox' })
const EDITED = boardFile([PICTURE, node('editor', 'text')])
const LISTS = { documents: [{ id: 'design', title: 'Design' }], tables: [{ id: 'items', title: 'Items' }] }

async function startCanvas() {
  const canvas = await startGeneration()
  const { store, id, write, writeBoard } = canvas
  await write('documents/design.md', 'First')
  await write('tables/items.json', filledTable(1, 1))
  await writeBoard([PICTURE], LISTS)
  return {
    ...canvas,
    nodes: async () => (await store.board(id, 'main')).board.nodes,
    /** An editor saves just as the service, having read and checked everything, begins to write the file `during`. */
    editDuring: (during: string, content: unknown, name = during) => {
      vi.mocked(writeFileAtomic).mockImplementation(async (path, ...rest) => {
        if (basename(path) === basename(during)) {
          vi.mocked(writeFileAtomic).mockImplementation(actual.writeFileAtomic)
          await write(name, content)
        }
        return actual.writeFileAtomic(path, ...rest)
      })
    },
  }
}

test("operations are applied again over an editor's write, with their new document once", async () => {
  const { store, id, nodes, editDuring } = await startCanvas()
  const heard = vi.fn()
  store.onOps(id, heard)
  editDuring(BOARD, EDITED)
  await store.applyOps(id, 'main', async () => {
    const document = { id: crypto.randomUUID(), title: 'New', markdown: '' }
    return {
      ops: [{ op: 'add-node', node: node('mine', 'document', { documentId: document.id }) }],
      documents: [document],
    }
  })
  expect((await nodes()).map(({ id }) => id)).toEqual(['picture', 'editor', 'mine'])
  expect([(await store.workspace(id)).documents.length, heard.mock.calls.length]).toEqual([2, 1])
})

test("placing a node and showing its output keep an editor's write", async () => {
  const { generation, id, nodes, editDuring } = await startCanvas()
  editDuring(BOARD, EDITED)
  await generation.placeGeneration(id, { nodeId: 'picture', title: 'Fox' }, 'image', async (_, data) => data!)
  expect(await nodes()).toMatchObject([{ title: 'Fox' }, { id: 'editor' }])

  editDuring(BOARD, boardFile([PICTURE, node('later', 'text')]))
  const job = await generation.generateNode({ projectId: id, boardId: 'main', nodeId: 'picture' })
  await generation.finishedJob(id, job.id)
  expect(await nodes()).toMatchObject([{ data: { assetId: expect.any(String) } }, { id: 'later' }])
})

type Canvas = Awaited<ReturnType<typeof startCanvas>>

const saveDocument = async ({ store, id }: Canvas) => {
  const { document, revision } = (await store.read(id, 'design'))!
  return store.save(id, { document: { ...document, markdown: 'Mine' }, revision }, 'design')
}
const saveTable = async ({ store, id }: Canvas) =>
  store.saveTable(id, filledTable(3, 3), (await store.table(id, 'items')).revision)
const saveBoard = async ({ store, id }: Canvas) => {
  const { board, revision } = await store.board(id, 'main')
  return store.saveBoard(id, { ...board, viewport: { width: 640, height: 480 } }, revision)
}

test.each([
  { file: BOARD, text: JSON.stringify(EDITED), save: saveBoard, reason: 'The board changed.' },
  { file: 'documents/design.md', text: 'Theirs', save: saveDocument, reason: 'The document changed.' },
  {
    file: 'tables/items.json',
    text: JSON.stringify(filledTable(2, 2)),
    save: saveTable,
    reason: 'The table changed.',
  },
])("a save of $file is refused, and the editor's write stays", async ({ file, text, save, reason }) => {
  const canvas = await startCanvas()
  canvas.editDuring(file, text)
  await expect(save(canvas)).rejects.toMatchObject({
    statusCode: 409,
    message: expect.stringContaining(reason),
  })
  expect(await canvas.read(file)).toBe(text)
  expect(await readdir(canvas.path(`${file}/..`))).toEqual([basename(file)])
})

test('a save that changes no entry keeps what an editor adds to the index', async () => {
  const canvas = await startCanvas()
  const index = { ...JSON.parse(await canvas.read('index.json')), mainDocumentId: 'design' }
  canvas.editDuring('tables/items.json', index, 'index.json')
  await saveTable(canvas)
  expect(JSON.parse(await canvas.read('index.json'))).toEqual(index)
})
