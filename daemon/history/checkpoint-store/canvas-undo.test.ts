import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { nodeOnBoard } from '#shared/history/node-on-board.ts'
import { boardFile, libraryRef, node, nodeRef } from '../../../tests/support/canvas/canvas-boards.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { formatCanvasJson } from '../../projects/canvas-files.ts'
import { CheckpointStore } from './index.ts'

const checkpoints = new CheckpointStore()

type Files = Record<string, string | undefined>

const json = (value: unknown) => `${JSON.stringify(value, null, 2)}\n`

/** An index with a board and a document for each letter. */
const index = (boards: string, documents: string, main = documents[0]) => ({
  'canvas/index.json': json({
    version: 1,
    boards: Array.from(boards).map((id) => ({ id, name: id })),
    documents: Array.from(documents).map((id) => ({ id, title: id })),
    ...(main && { mainDocumentId: main }),
  }),
})
const board = (id: string, text = 'agent') => ({ [`canvas/boards/${id}.json`]: text })
const doc = (id: string, text = 'agent') => ({ [`canvas/documents/${id}.md`]: text })
const assets = (...names: string[]) => {
  const records = names.map((name) => [name, { name, path: picture(name) }])
  return { '.brivalto/assets.json': json({ version: 2, assets: Object.fromEntries(records) }) }
}
const picture = (name: string) => `.brivalto/media/${name}.png`
const media = (name: string) => ({ [picture(name)]: name })

const nodes = (...list: AssetCanvasNode[]) => board('main', formatCanvasJson(boardFile(list)))
const note = (id: string, text: string, x = 0) => node(id, 'text', { text }, { position: { x, y: 0 } })
const fox = (id: string) => node(id, 'image', { images: [libraryRef('fox')] })
const reader = (id: string, source: string) => node(id, 'text', { references: [nodeRef(source)] })
const lines = (...list: string[]) => doc('d', list.join('\n'))

const CANVAS = { ...index('a', 'd'), ...board('a', 'own'), ...doc('d', 'own') }

interface Case {
  case: string
  before?: Files
  turn: Files
  since: Files
  asks?: string[]
  /** The nodes of the main board that it asks about. */
  nodes?: string[]
  undone: Files
  /** What is left when all that it asks about is overwritten. */
  overwritten?: Files
}

test.each<Case>([
  {
    case: "the turn's nodes go, and what was moved, written and drawn beside them stays",
    before: nodes(note('a', 'old'), note('b', 'old'), note('c', 'old')),
    turn: nodes(note('a', 'old'), note('b', 'agent'), note('d', 'agent')),
    since: nodes(note('a', 'mine', 9), note('b', 'agent', 9), note('d', 'agent'), note('e', 'mine')),
    undone: nodes(note('a', 'mine', 9), note('b', 'old', 9), note('e', 'mine'), note('c', 'old')),
  },
  {
    case: 'of two changed boards and documents, only what both changed is kept',
    before: {
      ...nodes(note('a', 'old'), note('b', 'old'), note('c', 'old')),
      ...lines('a', '', 'b', '', 'c'),
    },
    turn: {
      ...nodes(note('a', 'agent'), note('b', 'agent'), note('c', 'agent')),
      ...lines('A', '', 'B', '', 'c'),
    },
    since: {
      ...nodes(note('a', 'mine'), note('b', 'agent'), note('c', 'mine')),
      ...lines('mine', '', 'B', '', 'C'),
    },
    asks: ['canvas/boards/main.json', 'canvas/documents/d.md'],
    nodes: ['a', 'c'],
    undone: {
      ...nodes(note('a', 'mine'), note('b', 'old'), note('c', 'mine')),
      ...lines('mine', '', 'b', '', 'C'),
    },
    overwritten: {
      ...nodes(note('a', 'old'), note('b', 'old'), note('c', 'old')),
      ...lines('a', '', 'b', '', 'C'),
    },
  },
  {
    case: 'on a board that was emptied since, only what the turn removed comes back',
    before: nodes(note('a', 'old'), note('b', 'old'), note('c', 'old')),
    turn: nodes(note('a', 'old'), note('b', 'agent'), note('d', 'agent')),
    since: nodes(),
    undone: nodes(note('c', 'old')),
  },
  {
    case: 'a picture stays that something else shows, and a group that something else is in',
    before: nodes(),
    turn: {
      ...nodes(node('g', 'group'), fox('a')),
      ...assets('fox', 'cat'),
      ...media('fox'),
      ...media('cat'),
    },
    since: nodes(node('g', 'group'), fox('a'), { ...fox('b'), parentId: 'g' }),
    undone: {
      ...nodes(node('g', 'group'), { ...fox('b'), parentId: 'g' }),
      ...assets('fox'),
      ...media('fox'),
    },
  },
  {
    case: 'a node of the turn that others use is asked about, and kept with those that it uses itself',
    before: nodes(),
    turn: nodes(note('a', 'agent'), reader('b', 'a'), note('c', 'agent')),
    since: nodes(note('a', 'agent'), reader('b', 'a'), note('c', 'agent'), reader('d', 'b')),
    asks: ['canvas/boards/main.json'],
    nodes: ['b', 'a'],
    undone: nodes(note('a', 'agent'), reader('b', 'a'), reader('d', 'b')),
  },
  {
    case: 'on a board that the turn made, what others drew stays',
    turn: { ...index('', ''), ...nodes(note('a', 'agent')) },
    since: nodes(note('a', 'agent'), note('b', 'mine')),
    undone: nodes(note('b', 'mine')),
  },
  {
    case: 'a kept document keeps the canvas that the turn made',
    turn: { ...index('a', 'd'), ...board('a'), ...doc('d'), 'canvas/schemas/x.json': '1', code: 'agent' },
    since: doc('d', 'mine'),
    asks: ['canvas/documents/d.md'],
    undone: { ...index('a', 'd'), ...board('a'), ...doc('d', 'mine'), 'canvas/schemas/x.json': '1' },
  },
  {
    case: 'a kept document stays listed, and what the turn removed comes back',
    before: CANVAS,
    turn: { ...index('a', 'e'), 'canvas/documents/d.md': undefined, ...doc('e') },
    since: doc('e', 'mine'),
    asks: ['canvas/documents/e.md'],
    undone: { ...CANVAS, ...index('a', 'de'), ...doc('e', 'mine') },
  },
  {
    case: 'a kept board keeps its pictures',
    before: CANVAS,
    turn: { ...board('a', 'agent'), ...assets('fox'), ...media('fox') },
    since: board('a', 'mine'),
    asks: ['canvas/boards/a.json'],
    undone: { ...CANVAS, ...board('a', 'mine'), ...assets('fox'), ...media('fox') },
  },
  {
    case: 'what was listed since the turn stays, without a question',
    before: { ...CANVAS, ...assets('sun'), ...media('sun') },
    turn: { ...index('a', 'de'), ...doc('e'), ...assets('sun', 'fox'), ...media('fox') },
    since: {
      ...index('ab', 'def'),
      ...board('b', 'mine'),
      ...doc('f', 'mine'),
      ...assets('sun', 'fox', 'cat'),
      ...media('cat'),
    },
    undone: {
      ...CANVAS,
      ...index('ab', 'df'),
      ...board('b', 'mine'),
      ...doc('f', 'mine'),
      ...assets('sun', 'cat'),
      ...media('sun'),
      ...media('cat'),
    },
  },
  {
    case: 'a later document has an empty board to open the canvas with',
    turn: { ...index('a', 'd'), ...board('a', json({ id: 'a', nodes: [{}], edges: [] })), ...doc('d') },
    since: { ...index('a', 'de'), ...doc('e', 'mine') },
    undone: {
      ...index('a', 'e', ''),
      ...board('a', json({ id: 'a', nodes: [], edges: [] })),
      ...doc('e', 'mine'),
    },
  },
  {
    case: 'generated schemas are no conflict',
    turn: { ...index('a', ''), ...board('a'), 'canvas/schemas/x.json': '1' },
    since: { 'canvas/schemas/x.json': '2' },
    undone: {},
  },
])('$case', async ({ before = {}, turn, since, asks, nodes, undone, overwritten }) => {
  const folder = await temporaryFolder()
  const project = { workspacePath: join(folder, 'game'), storagePath: folder }
  const write = async (files: Files) => {
    await mkdir(project.workspacePath, { recursive: true })
    for (const [path, text] of Object.entries(files)) {
      const place = join(project.workspacePath, path)
      await mkdir(dirname(place), { recursive: true })
      await (text === undefined ? rm(place) : writeFile(place, text))
    }
    return await checkpoints.snapshot(project)
  }
  const files = async () => {
    const entries = await readdir(project.workspacePath, { recursive: true, withFileTypes: true })
    const places = entries
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name))
    const texts = places.map(async (place) => [
      place.slice(project.workspacePath.length + 1),
      await readFile(place, 'utf8'),
    ])
    return Object.fromEntries(await Promise.all(texts)) as Files
  }
  const range = { before: await write(before), after: await write(turn) }
  await write(since)
  const found = await files()
  if (asks) {
    const refusal = { conflicts: asks, nodes: nodes ? { 'canvas/boards/main.json': nodes } : {} }
    await expect(checkpoints.undo(project, range)).rejects.toMatchObject(refusal)
    const leave = nodes?.slice(1).map((id) => nodeOnBoard('canvas/boards/main.json', id)) ?? []
    const overwrite = [...leave, ...asks.filter((path) => path !== 'canvas/boards/main.json')]
    const partly = checkpoints.undo(project, range, { conflicts: { overwrite: nodes ? overwrite : [] } })
    await expect(partly, 'leave for all but one').rejects.toMatchObject({ conflicts: asks })
  }
  const left: Record<string, string> = {}
  const { changed, source } = await checkpoints.undo(
    project,
    range,
    { conflicts: asks && 'keep' },
    async (result, now) => void (left[result.source] = await now()),
  )
  expect(await files()).toEqual(undone)

  const reapply = Object.fromEntries(changed.map((path) => [path, source]))
  await checkpoints.undo(project, range, { reapply, left })
  expect(await files()).toEqual(found)
  if (!overwritten) return
  await checkpoints.undo(project, range, { conflicts: { overwrite: asks! } })
  expect(await files()).toEqual(overwritten)
})
