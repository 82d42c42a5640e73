import { beforeEach, expect, test, vi } from 'vitest'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { importFilesAsNodes, type FolderAnswer } from './file-import.ts'
import { clipboardExtras, nodeClipboardPayload, parseClipboardNodes } from './node-clipboard.ts'
import { batchCopiesForAssets, cloneNodesAt } from './node-copies.ts'

const uploaded = vi.hoisted(() => [] as string[])
vi.mock('../../client/requests/project-files.ts', () => ({
  createCanvasFolder: async (_: string, name: string) => ({ path: `imports/${name}` }),
  uploadCanvasAsset: async (_: string, { name }: File) => ({ id: name, mediaType: 'image' }),
  uploadCanvasFile: async (_: string, { name }: File, folder = 'imports') => {
    uploaded.push(`${folder}/${name}`)
    return { path: `${folder}/${name}` }
  },
}))
beforeEach(() => void (uploaded.length = 0))

const reads = (nodeId: string) => ({ type: 'node', nodeId })
const node = (id: string, type: string, data: object, rest?: object) =>
  ({ id, type, position: { x: 0, y: 0 }, data, ...rest }) as AssetCanvasNode
const text = (id: string, words: string, rest?: object) =>
  node(id, 'text', { text: words, instruction: '' }, rest)
const image = (id: string, data?: object, rest?: object) =>
  node(
    id,
    'image',
    { prompt: '', params: { resolution: '1K', aspectRatio: '1:1' }, images: [], ...data },
    rest,
  )
const GROUP_SIZE = { width: 500, height: 400 }
const counter =
  (next = 0) =>
  () =>
    `new${next++}`

test('a copied group is pasted with its members, which read only one another', () => {
  const kept = { type: 'library', assetId: 'file' }
  const copied = [
    node('group', 'group', { name: 'G' }, { ...GROUP_SIZE, position: { x: 500, y: 500 } }),
    text('words', 'A', { parentId: 'group' }),
    image(
      'picture',
      { promptSource: reads('words'), images: [reads('outside'), kept] },
      { parentId: 'group' },
    ),
  ]
  const payload = nodeClipboardPayload('project', copied, [
    { id: 'edge', source: 'words', target: 'outside' },
  ])
  const { nodes, edges } = parseClipboardNodes(JSON.stringify(payload))!
  expect(cloneNodesAt(nodes, edges, { x: 14, y: 15 }, counter())).toEqual({
    nodes: [
      node('new0', 'group', { name: 'G' }, { ...GROUP_SIZE, position: { x: 10, y: 20 } }),
      text('new1', 'A', { parentId: 'new0' }),
      image('new2', { promptSource: reads('new1'), images: [kept] }, { parentId: 'new0' }),
    ],
    edges: [],
  })
})

test.each([
  { version: 2 },
  { nodes: [] },
  { nodes: [null] },
  { edges: {} },
  { nodes: [text('a', '', { position: { x: '1', y: 0 } })] },
  { nodes: [text('a', ''), text('a', '')] },
  { nodes: [node('a', 'group', { name: 'G' }, { ...GROUP_SIZE, parentId: 'a' })] },
  { nodes: [node('a', 'file', { path: '../secret' })] },
  { nodes: [image('a', { promptSource: reads('elsewhere') })] },
  { padding: 'x'.repeat(4 * 1024 * 1024) },
])('a bad payload pastes nothing: case %#', (change) => {
  const payload = nodeClipboardPayload('project', [text('a', '')], [])
  expect(parseClipboardNodes(JSON.stringify({ ...payload, ...change }))).toBeUndefined()
})

test.each([
  { nodes: [text('a', 'A'), text('b', 'B')], extras: { text: 'A\n\nB' } },
  { nodes: [text('a', 'A'), text('b', ' ')], extras: undefined },
  { nodes: [image('a', { assetId: 'file' })], extras: { imageAssetId: 'file' } },
])('other programs get $extras', ({ nodes, extras }) => {
  expect(clipboardExtras(nodes)).toEqual(extras)
})

test('a batch repeats the chain for each image, without outputs', () => {
  const board = [
    image('start', { assetId: 'a' }),
    text('words', 'A'),
    image(
      'next',
      { images: [reads('start')], promptSource: reads('words'), assetId: 'b' },
      { position: { x: 500, y: 0 } },
    ),
  ]
  const chosen = ['one', 'two'].map((name) => ({ assetId: name, name }))
  const { nodes, starts } = batchCopiesForAssets(board, 'start', chosen, counter())
  expect(starts).toEqual(['new1', 'new4'])
  expect(nodes.slice(0, 3)).toEqual([
    node('new0', 'group', { name: 'one' }, { position: { x: -28, y: 562 }, width: 996, height: 482 }),
    node(
      'new1',
      'asset',
      { assetId: 'one', mediaType: 'image' },
      { parentId: 'new0', position: { x: 28, y: 54 } },
    ),
    image(
      'new2',
      { images: [reads('new1')], promptSource: reads('words') },
      { parentId: 'new0', position: { x: 528, y: 54 } },
    ),
  ])
  expect(nodes[3]!.position.y).toBeGreaterThan(562 + 482)
})

function drop(paths: string[], answer?: FolderAnswer) {
  const entries = paths.map((path) => ({
    file: new File([path.startsWith('huge') ? 'x'.repeat(1_000_001) : 'a,b'], path.split('/').at(-1)!),
    relativePath: path,
  }))
  return importFilesAsNodes(
    Promise.resolve(entries),
    { x: 0, y: 0 },
    {
      projectId: 'project',
      documents: { add: async () => 'document', fill: () => {} },
      tables: { add: async () => 'table', has: () => true, update: () => {} },
      nodes: () => [],
      onAssetsAdded: () => {},
      askFolders: async () => answer,
    },
  )
}

test('files become nodes in rows of three, and one that fails leaves a gap', async () => {
  const { nodes, failures } = await drop(['a.png', 'huge.md', 'THUMBS.DB', 'Notes.MD', 'data.TSV', '.md'])
  expect(failures).toEqual(['huge.md: A text file can be at most 1 MB.'])
  expect(nodes.map(({ type, position: { x, y } }) => `${type} ${x},${y}`)).toEqual([
    'asset 0,0',
    'document 960,0',
    'table 0,560',
    'file 480,960',
  ])
})

const FOLDER = ['art/a.png', 'art/.DS_Store', 'art/.git/config', 'art/deep/b.bin']
const many = (count: number) => Array.from({ length: count }, (_, index) => `art/${index}.bin`)

test.each([
  {
    paths: FOLDER,
    answer: 'folder',
    types: ['file'],
    files: ['imports/art/a.png', 'imports/art/deep/b.bin'],
  },
  { paths: FOLDER, answer: 'files', types: ['asset', 'file'], files: ['imports/b.bin'] },
  { paths: FOLDER, answer: undefined, types: [], files: [] },
  { paths: many(5001), answer: 'folder', types: [], files: [], failure: 'at most 5,000 files' },
  { paths: many(1001), answer: 'files', types: [], files: [], failure: 'at most 1,000 files' },
] as const)(
  'a dropped folder of $paths.length files, answered $answer',
  async ({ paths, answer, types, files, failure }) => {
    const { nodes, failures } = await drop(paths, answer)
    expect([nodes.map(({ type }) => type), uploaded]).toEqual([types, files])
    expect(failures).toEqual(failure ? [expect.stringContaining(failure)] : [])
  },
)
