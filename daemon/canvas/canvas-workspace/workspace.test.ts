import { mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { boardFile, edge, libraryRef, node, nodeRef } from '../../../tests/support/canvas/canvas-boards.ts'
import { startCanvasStore } from '../../../tests/support/canvas/canvas-store.ts'
import { solidImage } from '../../../tests/support/media/sample-media.ts'
import { canvasPath } from '../../projects/canvas-files.ts'
import { resolveCanvasTextReferences } from '../canvas-text-references.ts'
import { gameDesignMetadata } from '../game-design-context.ts'
import { removeCanvasAssetReferences, renameCanvasDocumentLinks } from './asset-links.ts'
import { removeUntouchedCanvas } from './creation.ts'

const DESIGN = { documents: [{ id: 'design', title: 'The "Fox"' }], mainDocumentId: 'design' }
const entries = (count: number, title = '') =>
  Array.from({ length: count }, (_, at) => ({ id: `e${at}`, title }))

async function put(path: string) {
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, '{')
}

test('the first change writes the canvas, also after a kill in the middle of that', async () => {
  const { store, id, workspace, path } = await startCanvasStore()
  await put(join(workspace, '.brivalto/local/canvas-staging/canvas/boards/half.json'))

  const listing = await store.workspace(id)
  expect(listing).toMatchObject({ boards: [{ name: 'Untitled' }], documents: [], tables: [], assets: [] })
  const boardId = listing.boards[0]!.id
  await store.saveView(id, boardId, { x: 1, y: 2, zoom: 1 })
  const shown = await store.board(id, boardId)
  // An untracked file would keep git from switching to a branch that has a canvas.
  expect(await readdir(workspace)).not.toContain('canvas')

  await store.changeBoards(id, { type: 'rename', boardId, name: 'Untitled' })
  expect(await readdir(path(''))).toEqual(['AGENTS.md', 'README.md', 'boards', 'index.json', 'schemas'])
  expect(await readdir(path('boards'))).toEqual([`${boardId}.json`])
  expect(await readdir(join(workspace, '.brivalto/local'))).toEqual([])
  expect(await store.workspace(id)).toEqual(listing)
  expect(await store.board(id, boardId)).toEqual(shown)
})

test('only a canvas that nobody has changed is removed', async () => {
  const { store, id, workspace, path } = await startCanvasStore()
  const boardId = (await store.workspace(id)).boards[0]!.id
  await store.changeBoards(id, { type: 'rename', boardId, name: 'Untitled' })
  const board = path(`boards/${boardId}.json`)
  const made = await readFile(board, 'utf8')
  await writeFile(board, made.replace('"nodes"', ' "nodes"'))
  await removeUntouchedCanvas(workspace)
  expect(await readdir(workspace)).toContain('canvas')
  await writeFile(board, made)
  await removeUntouchedCanvas(workspace)
  expect(await readdir(workspace)).not.toContain('canvas')
})

test.each([
  { files: ['canvas/notes.txt'], statusCode: 409, reason: 'The canvas directory is missing index.json' },
  { files: ['design/index.json'], statusCode: 409, reason: 'format from before beta.2' },
  { files: ['canvas.json', 'editor/layout.json'], statusCode: 409, reason: 'format from before beta.2' },
  { files: ['canvas/index.json'], statusCode: 400, reason: 'canvas/index.json: invalid JSON' },
])('no canvas is made over $files', async ({ files, statusCode, reason }) => {
  const { store, id, workspace } = await startCanvasStore()
  for (const file of files) await put(join(workspace, file))
  await expect(store.workspace(id)).rejects.toMatchObject({
    statusCode,
    message: expect.stringContaining(reason),
  })
})

test('no name and no link leads out of the canvas folder', async () => {
  const { store, id, project, workspace } = await startCanvasStore()
  for (const name of ['boards//x.json', '../index.json', 'boards/./x.json', 'a b'])
    await expect(canvasPath(workspace, name)).rejects.toThrow('Invalid canvas path')
  await expect(store.table(id, '../x')).rejects.toThrow('Invalid canvas ID')
  await symlink(project.storagePath, join(workspace, 'canvas'))
  await expect(store.workspace(id)).rejects.toThrow('Canvas directories must not be symbolic links')
  project.workspaceAvailable = false
  await expect(store.workspace(id)).rejects.toMatchObject({ statusCode: 409 })
})

test('a listing names what it cannot read, restores the schemas and upgrades only generated lines', async () => {
  const { store, id, workspace, path, read, write } = await startCanvasStore()
  const { document } = await store.createDocument(id, 'Lost')
  const { table } = await store.createTable(id, ' ')
  const { asset } = await store.addAsset(id, 'gone.png', { bytes: await solidImage(2, 2).png().toBuffer() })
  const schema = await read('schemas/board.schema.json')
  await Promise.all([rm(path(`documents/${document.id}.md`)), rm(join(workspace, asset.path))])
  await write(`tables/${table.id}.json`, { ...table, id: 'other' })
  await write('schemas/board.schema.json', '{}')
  await write('schemas/layout.schema.json', '{}')
  await write(
    'AGENTS.md',
    '# Mine\n- Read README.md and schemas/ before changing a contract. Run canvas_check after editing.\nKept\n',
  )

  const listing = await store.workspace(id)
  expect(listing).toMatchObject({
    documentIssues: [{ title: 'Lost', source: `canvas/documents/${document.id}.md` }],
    tableIssues: [{ title: ' ', message: expect.stringContaining(`${table.id}.json: its "id" must be`) }],
    unavailableAssets: [{ name: 'gone.png', status: 'missing', message: 'File not found' }],
  })
  expect([await read('schemas/board.schema.json'), await read('AGENTS.md')]).toEqual([
    schema,
    '# Mine\nKept\n',
  ])
  expect(await readdir(path('schemas'))).toHaveLength(3)
  await write(`tables/${table.id}.json`, table)
  expect((await store.workspace(id)).revision).not.toBe(listing.revision)
})

test('a table edited by hand is read as it is meant, and else names the cell', async () => {
  const { store, id, write } = await startCanvasStore()
  const { table } = await store.createTable(id, 'Foes')
  const columns = (['text', 'number', 'boolean'] as const).map((type) => ({ id: type, title: type, type }))
  const edit = (...rows: object[]) => write(`tables/${table.id}.json`, { ...table, columns, rows })

  const fox = { cells: { text: 7, number: '120', boolean: 'TRUE' } }
  await edit({ id: 'owl', cells: {} }, fox, fox)
  const read = await store.table(id, table.id)
  expect(read.table.rows.map(({ cells }) => cells)).toEqual([
    {},
    ...[1, 2].map(() => ({ text: '7', number: 120, boolean: true })),
  ])
  const ids = read.table.rows.map((row) => row.id)
  expect(new Set(ids).size).toBe(3)
  await edit({ id: 'new', cells: {} }, { id: 'owl', cells: {} }, fox, fox)
  expect((await store.table(id, table.id)).table.rows.map((row) => row.id)).toEqual(['new', ...ids])

  await edit({ id: 'owl', cells: { number: '12 gold', price: 3 } }, { id: 'owl', cells: {} })
  await expect(store.table(id, table.id)).rejects.toThrow(
    'row 2 has the ID of row 1 (owl); row 1, column number: "12 gold" is not a number; ' +
      'row 1, column price: the table has no column with this ID',
  )
})

test.each([
  { type: 'web-game', main: [true, false] },
  { type: 'asset-canvas', main: [false, false] },
] as const)('the first document is the main one of a game only: $type', async ({ type, main }) => {
  const { store, id } = await startCanvasStore({ type })
  await store.createDocument(id, ' ')
  await store.createDocument(id, ' Lore ')
  expect((await store.workspace(id)).documents).toMatchObject([
    { title: 'Untitled document', main: main[0] },
    { title: 'Lore', main: main[1] },
  ])
})

test('documents and tables are saved only from their current revision', async () => {
  const { store, id } = await startCanvasStore()
  const first = await store.createDocument(id, 'Design')
  const document = { ...first.document, title: 'Fox', markdown: 'half a pair \ud83e' }
  const saved = await store.save(id, { ...first, document })
  expect(await store.read(id)).toEqual(saved)
  await expect(store.save(id, first)).rejects.toMatchObject({ statusCode: 409 })
  await expect(store.save(id, { ...saved, document: { ...document, id: 'other' } })).rejects.toThrow(
    'must stay',
  )
  await expect(store.save(id, saved, 'none')).rejects.toMatchObject({ statusCode: 404 })

  const { table, revision } = await store.createTable(id, 'Stats')
  const renamed = await store.saveTable(id, { ...table, title: 'Foes' }, revision)
  expect(await store.table(id, table.id)).toEqual(renamed)
  await expect(store.saveTable(id, table, revision)).rejects.toMatchObject({ statusCode: 409 })
})

test.each([
  { index: { documents: entries(200) }, title: '', reason: 'The workspace supports up to 200 documents' },
  { index: {}, title: `e${'\u0301'.repeat(300_000)}`, reason: 'Invalid or oversized canvas document' },
  {
    // Control characters take six bytes each: within the cap as this compact file, over it once indented.
    index: {
      boards: entries(18).map(({ id }) => ({ id, name: '\x01'.repeat(120) })),
      documents: entries(199, '\x01'.repeat(200)),
      tables: entries(200, '\x01'.repeat(200)),
    },
    title: '',
    reason: 'canvas/index.json: file is too large',
  },
])('a document that would lock the canvas is not written: $reason', async ({ index, title, reason }) => {
  const { store, id, path, writeBoard } = await startCanvasStore()
  await writeBoard([], index)
  await expect(store.createDocument(id, title)).rejects.toThrow(reason)
  expect(await readdir(path(''))).toEqual(['boards', 'index.json'])
  expect(await store.read(id)).toBeUndefined()
})

test('documents and boards follow a picture that is inserted, renamed and deleted', async () => {
  const { store, id, project, workspace, read, write, writeBoard } = await startCanvasStore()
  const bytes = await solidImage(2, 2).png().toBuffer()
  const { id: assetId, asset } = await store.addAsset(id, 'hero [final].png', { bytes })
  const link = `../../${dirname(asset.path)}/hero%20%5Bfinal%5D.png`
  const noise = '!['.repeat(200_000)
  const deletedByHand = { id: 'gone', title: 'Gone' }
  await writeBoard([], {
    ...DESIGN,
    documents: [deletedByHand, ...DESIGN.documents],
    boards: ['gone', 'main'].map((id) => ({ id, name: id })),
  })
  await write('documents/design.md', `${noise}\n[see](${link}) \n`)
  const nodes = [
    node('shown', 'asset', { assetId }),
    node('made', 'image', { assetId, images: [nodeRef('shown'), libraryRef('other')] }),
    node('plugin', 'plugin', { inputs: { mask: [libraryRef(assetId)] } }),
  ]
  await write('boards/main.json', boardFile(nodes, [edge('line', 'shown', 'made')]))

  await store.insertAsset(id, 'design', assetId)
  await renameCanvasDocumentLinks(workspace, '.brivalto/med', 'elsewhere')
  await renameCanvasDocumentLinks(workspace, '.brivalto/media', '$&')
  const moved = link.replace('.brivalto/media', '%24%26')
  expect((await read('documents/design.md')).slice(noise.length)).toBe(
    `\n[see](${moved})\n\n![hero final.png](${moved})\n`,
  )

  await renameCanvasDocumentLinks(workspace, '$&', '.brivalto/media')
  await removeCanvasAssetReferences(project, [assetId])
  expect((await read('documents/design.md')).slice(noise.length)).toBe(`\n[see](${link})\n\n\n`)
  expect(JSON.parse(await read('boards/main.json'))).toEqual(
    boardFile([
      node('made', 'image', { images: [libraryRef('other')] }),
      node('plugin', 'plugin', { inputs: { mask: [] } }),
    ]),
  )
})

test("a text node's references reach a model as texts and pictures", async () => {
  const { store, id, workspace, write, writeBoard } = await startCanvasStore()
  const bytes = await solidImage(2, 2).png().toBuffer()
  const picture = await store.addAsset(id, 'hero.png', { bytes })
  const drawing = await store.addAsset(id, 'map.svg', { bytes: Buffer.from('<svg/>') })
  const huge = await store.addAsset(id, 'huge.png', { bytes: Buffer.alloc(10 * 1024 * 1024 + 1) })
  const reading = (...ids: string[]) => node(`reads-${ids[0]}`, 'text', { references: ids.map(nodeRef) })
  const sources = [
    node('note', 'text', { text: 'Red\nand small' }),
    node('design', 'document'),
    ...Object.entries({ picture, drawing, huge }).map(([name, asset]) =>
      node(name, 'asset', { assetId: asset.id }),
    ),
    node('empty', 'image'),
  ]
  await write('documents/design.md', '# Fox')
  await writeBoard(
    [...sources, reading('note', 'design', 'picture'), reading('drawing'), reading('huge'), reading('empty')],
    DESIGN,
  )
  const resolve = (nodeId: string, documentId?: string) =>
    resolveCanvasTextReferences(workspace, { boardId: 'main', nodeId }, documentId)

  expect(await resolve('reads-note')).toEqual([
    { type: 'text', label: 'Red', text: 'Red\nand small' },
    { type: 'text', label: 'The "Fox"', text: '# Fox' },
    { type: 'image', label: 'hero.png', image: { mediaType: 'image/png', data: bytes.toString('base64') } },
  ])
  expect(await resolve('design', 'design')).toEqual([])
  await expect(resolve('design')).rejects.toThrow('does not match the requested document')
  await expect(resolve('reads-drawing')).rejects.toThrow('must be PNG, JPEG, WebP or GIF')
  await expect(resolve('reads-huge')).rejects.toThrow('no larger than 10 MB')
  await expect(resolve('reads-empty')).rejects.toThrow('has no saved output')
})

test('what a turn is told changes with the content of a board, not with its layout', async () => {
  const { project, write, writeBoard } = await startCanvasStore()
  expect(await gameDesignMetadata(project)).toBeUndefined()
  expect(await gameDesignMetadata(project, true)).toMatch(
    /^This project currently has no saved main game design/,
  )
  await writeBoard([node('a', 'text')], DESIGN)
  expect(await gameDesignMetadata(project)).toMatch(/^The current canvas workspace could not be read: ENOENT/)
  await write('documents/design.md', '# Fox')

  const told = await gameDesignMetadata(project)
  expect(told).toMatch(
    /^Game design: "The \\"Fox\\""\. Source: canvas\/documents\/design\.md\. Revision: \w{64}\.\n/,
  )
  await writeBoard([node('a', 'text', {}, { position: { x: 5, y: 5 }, width: 200 })], DESIGN)
  expect(await gameDesignMetadata(project)).toBe(told)
  await writeBoard([node('a', 'text', { text: 'new' })], DESIGN)
  expect(await gameDesignMetadata(project)).not.toBe(told)
  expect(await gameDesignMetadata({ ...project, type: 'asset-canvas' })).toMatch(/^Asset Canvas: /)
})
