import { execFileSync } from 'node:child_process'
import { readdir, readFile, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { CanvasOp } from '#shared/canvas/schemas/canvas-ops-schema.ts'
import { boardFile, node, nodeRef } from '../../../tests/support/canvas/canvas-boards.ts'
import { startCanvasStore } from '../../../tests/support/canvas/canvas-store.ts'
import { gameDesignMetadata } from '../game-design-context.ts'
import { inspectCanvasBoard } from './board-loader.ts'

const FILE = 'boards/main.json'
const NESTED = `${'['.repeat(100_000)}${']'.repeat(100_000)}`
const add = (...given: Parameters<typeof node>): CanvasOp => ({ op: 'add-node', node: node(...given) })
const withData = (data: string, type = 'image') =>
  JSON.stringify(boardFile([node('a', 'image', { here: 0 }, { type })])).replace('"here":0', data)
const preset = (id: string) =>
  node(id, 'image', { presetId: 'character-sheet', promptSource: nodeRef('source') })

test.each<[string, string | object | ((path: string) => unknown), string]>([
  ['cut off', '{"id":"main","nodes":[', 'invalid JSON'],
  ['from a newer version', { ...boardFile([]), version: 3 }, '/version: must be equal to constant (2)'],
  ['under another id', { ...boardFile([]), id: 'other' }, 'board ID does not match its file name'],
  [
    'against the rules',
    boardFile([node('a', 'text', {}, { parentId: 'a' })]),
    'Node a has an invalid parent group',
  ],
  ['nested deeply', NESTED, '/: must be object'],
  ['nested deeply in a node', withData(`"model":${NESTED}`), '/nodes/0/data/model: must be object'],
  ['nested deeply in an older node', withData(`"text":${NESTED},"model":${NESTED}`, 'speech'), '/nodes/0/'],
  ['a gigabyte large', (path) => truncate(path, 2 ** 30), 'file is too large'],
  [
    'growing by conversion',
    boardFile([
      node('source', 'text', { text: 'x'.repeat(100_000) }),
      ...Array.from({ length: 400 }, (_, at) => preset(`p${at}`)),
    ]),
    'file is too large',
  ],
  ['a pipe', (path) => rm(path).then(() => execFileSync('mkfifo', [path])), 'not a regular file'],
  ['a link', (path) => rm(path).then(() => symlink('other.json', path)), 'files must not be symbolic links'],
])('a board that is %s is refused in a sentence, and the rest goes on', async (_, content, reason) => {
  const { store, id, project, path, read, write, writeBoard } = await startCanvasStore()
  await writeBoard([], { boards: ['main', 'other'].map((name) => ({ id: name, name })) })
  await write('boards/other.json', { ...boardFile([]), id: 'other' })
  await (typeof content === 'function' ? content(path(FILE)) : write(FILE, content))

  const refusal = { statusCode: 400, message: expect.stringContaining(reason) }
  await expect(store.board(id, 'main')).rejects.toMatchObject(refusal)
  await expect(store.applyOps(id, 'main', [add('new', 'text')])).rejects.toMatchObject(refusal)
  if (typeof content === 'string') expect(await read(FILE)).toBe(content)
  expect((await store.board(id, 'other')).board.id).toBe('other')
  expect(await gameDesignMetadata(project)).toContain('"source":"canvas/boards/other.json","revision"')
})

test('older node shapes open in the current one without a write, and the revision covers a linked document', async () => {
  const { store, id, workspace, read, write, writeBoard } = await startCanvasStore()
  const loose = { prompt: '', images: [], resolution: '2K', aspectRatio: '1:1' }
  await write('documents/design.md', 'A brave fox')
  await writeBoard(
    [
      node('source', 'document', {}, { position: undefined }),
      preset('preset'),
      { ...node('loose', 'image'), width: 200, data: loose } as never,
      { ...node('voice', 'audio'), type: 'speech', data: { text: 'Hello', voiceId: 'fox' } } as never,
    ],
    { documents: [{ id: 'design', title: 'Design' }] },
  )
  const before = await read(FILE)

  const { board, revision } = await store.board(id, 'main')
  expect(board.nodes).toMatchObject([
    { position: { x: 560, y: 96 } },
    { data: { prompt: expect.stringContaining('A brave fox') } },
    { data: { params: { resolution: '2K' } } },
    { type: 'audio', data: { prompt: 'Hello' } },
  ])
  expect(board.editorLayout.nodes.loose).toEqual({ x: 0, y: 0 })
  expect((await inspectCanvasBoard(workspace, 'main'))!.issues).toEqual([
    expect.stringMatching(/^Node voice: saved in an older audio shape/),
    expect.stringMatching(/^Node loose: settings saved at the top of data/),
    expect.stringMatching(/^Node preset: .* also holds the text it linked to/),
    expect.stringMatching(/^Node loose: image nodes size to their content/),
  ])
  expect(await read(FILE)).toBe(before)
  await write('documents/design.md', 'A shy fox')
  expect((await store.board(id, 'main')).revision).not.toBe(revision)
})

test.each([
  { fitView: undefined, view: { viewport: { x: 5, y: 6, zoom: 2 } } },
  { fitView: true, view: { viewport: { x: 64, y: 32, zoom: 1 }, fitView: true } },
])('a board of version 1 becomes one file as it opens (fitView $fitView)', async ({ fitView, view }) => {
  const { store, id, path, read, write, writeBoard } = await startCanvasStore()
  const layout = { version: 1, nodes: { a: { x: 10, y: 20, width: 400 } }, view: 'canvas' }
  await writeBoard([])
  await write(FILE, { ...boardFile([node('a', 'text', {}, { position: undefined })]), version: 1 })
  await write('editor/main.json', '{')
  await expect(store.board(id, 'main')).rejects.toThrow('canvas/editor/main.json: invalid JSON')
  await write('editor/main.json', { ...layout, viewport: { x: 5, y: 6, zoom: 2 }, fitView })

  const opened = await store.board(id, 'main')
  expect(opened.board.editorLayout).toEqual({ ...layout, ...view })
  expect(JSON.parse(await read(FILE))).toEqual(
    boardFile([node('a', 'text', {}, { position: { x: 10, y: 20 }, width: 400 })]),
  )
  expect(await readdir(path(''))).not.toContain('editor')
  expect(await store.board(id, 'main')).toEqual(opened)
})

test('a retired model moves in the file, which keeps its older shapes', async () => {
  const migratedMediaBoard = <Board>(board: Board): Board => {
    const text = JSON.stringify(board)
    return text.includes('retired') ? JSON.parse(text.replace('retired', 'successor')) : board
  }
  const { store, id, read, writeBoard } = await startCanvasStore({ mediaMigrations: { migratedMediaBoard } })
  const using = (provider: string) => [node('a', 'image', { model: { provider, id: 'm' } }, { width: 200 })]
  await writeBoard(using('retired'))

  const { revision } = await store.board(id, 'main')
  expect(JSON.parse(await read(FILE))).toEqual(boardFile(using('successor')))
  expect((await store.board(id, 'main')).revision).toBe(revision)
})

test('a save that only pans keeps the view and leaves the file; one that changes the board needs its revision', async () => {
  const { store, projects, id, read, writeBoard } = await startCanvasStore()
  const touch = vi.spyOn(projects, 'touch')
  await writeBoard([node('a', 'text')])
  const text = await read(FILE)
  const { board, revision } = await store.board(id, 'main')
  const viewport = { x: 1, y: 2, zoom: 3 }
  const layout = { ...board.editorLayout, viewport }

  expect(await store.saveBoard(id, { ...board, editorLayout: layout }, revision)).toEqual({ board, revision })
  const panned = { ...board, editorLayout: { ...layout, fitView: undefined } }
  expect(await store.saveBoard(id, panned, revision)).toEqual({ board: panned, revision })
  expect([await read(FILE), touch.mock.calls]).toEqual([text, []])

  const moved = { ...panned, editorLayout: { ...panned.editorLayout, nodes: { a: { x: 9, y: 9 } } } }
  const saved = await store.saveBoard(id, moved, revision)
  expect(saved.board.nodes[0]!.position).toEqual({ x: 9, y: 9 })
  expect([await store.board(id, 'main'), touch.mock.calls]).toEqual([saved, [[id]]])
  await expect(store.saveBoard(id, panned, revision)).rejects.toMatchObject({ statusCode: 409 })
})

test.each<[CanvasOp, number, string]>([
  [{ op: 'remove-node', id: 'none' }, 409, 'The board has no node none'],
  [add('b', 'text', {}, { parentId: 'lost' }), 400, 'Node b has an invalid parent group'],
  [add('b', 'table', { tableId: 'none' }), 404, 'Table reference not found'],
  [add('b', 'document'), 404, 'Document reference not found'],
  [
    add('b', 'asset', { assetId: 'constructor' }),
    400,
    'Asset constructor is not recorded in .brivalto/assets.json',
  ],
])('%j is refused, and nobody hears of it', async (op, statusCode, message) => {
  const { store, id, read, writeBoard } = await startCanvasStore()
  await writeBoard([node('lost', 'table'), node('unrecorded', 'asset')])
  const before = await read(FILE)
  const listener = vi.fn()
  store.onOps(id, listener)

  await expect(store.applyOps(id, 'main', [op])).rejects.toMatchObject({ statusCode, message })
  expect([await read(FILE), listener.mock.calls]).toEqual([before, []])
  // What the stored board names already stays allowed.
  const ops = [add('b', 'table'), add('c', 'asset')]
  const { from, revision } = await store.applyOps(id, 'main', ops)
  expect(listener.mock.calls).toStrictEqual([[{ boardId: 'main', from, revision, ops }]])
})

test('boards are made, renamed, moved and deleted with their views', async () => {
  const { store, id, project, path, write, writeBoard } = await startCanvasStore()
  const views = join(project.storagePath, 'canvas-views.json')
  const names = async (action: Parameters<typeof store.changeBoards>[1]) =>
    (await store.changeBoards(id, action)).boards.map(({ name }) => name)
  await writeBoard([])
  await write('editor/main.json', '{}')
  await writeFile(views, '{"version":1,"boards":{"__proto__":{"x":1,"y":1,"zoom":1},"bad":{"x":"1"}}}')
  await store.saveView(id, 'main', { x: 0, y: 0, zoom: 2 })

  await expect(names({ type: 'delete', boardId: 'main' })).rejects.toThrow('Keep at least one board')
  expect(await names({ type: 'create', name: ' Levels ' })).toEqual(['Main', 'Levels'])
  expect(await names({ type: 'move', boardId: 'main', direction: -1 })).toEqual(['Main', 'Levels'])
  expect(await names({ type: 'move', boardId: 'main', direction: 1 })).toEqual(['Levels', 'Main'])
  expect(await names({ type: 'rename', boardId: 'main', name: ' ' })).toEqual(['Levels', 'Untitled'])
  expect(await names({ type: 'delete', boardId: 'main' })).toEqual(['Levels'])
  expect([await readdir(path('')), await readdir(path('boards'))]).toEqual([
    ['boards', 'index.json'],
    [expect.not.stringContaining('main')],
  ])
  expect(await readFile(views, 'utf8')).toBe('{"version":1,"boards":{"__proto__":{"x":1,"y":1,"zoom":1}}}\n')
  await expect(store.board(id, 'main')).rejects.toMatchObject({ statusCode: 404 })

  const newer = '{"version":2,"boards":{}}'
  await writeFile(views, newer)
  await store.saveView(id, (await store.workspace(id)).boards[0]!.id, { x: 0, y: 0, zoom: 2 })
  expect(await readFile(views, 'utf8')).toBe(newer)
})
