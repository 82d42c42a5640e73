/*
 * Runs canvas_read and canvas_edit against a store on disk and checks the text they answer with
 * and the files they leave. `start` sets up the store, gives the tools a fixed list of jobs and
 * hands back short functions for the tests to call. The tables of edits compare the whole saved
 * board, so a stray change fails as well as a missing one. The last test goes through a scripted
 * agent instead and looks at what it is told after writing canvas files itself.
 */
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AssetCanvasEdge, AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasGenerationJob } from '#shared/media/media-job.ts'
import { startAgentFixture } from '../../../tests/support/agent/agent-fixture.ts'
import { boardFile, edge, libraryRef, node, nodeRef } from '../../../tests/support/canvas/canvas-boards.ts'
import { startCanvasStore } from '../../../tests/support/canvas/canvas-store.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { canvasFileProblem } from './canvas-check.ts'
import type { CanvasEdit } from './edit-schema.ts'
import { createCanvasTools } from './index.ts'

/**
 * Node fields outside `data`: a position, relative to the group for a node in one, and through
 * `more` a parentId, title or size.
 */
const at = (x: number, y: number, more = {}) => ({ position: { x, y }, ...more })
const NEW_DOCUMENT: CanvasEdit = { op: 'add', type: 'document', title: 'Design' }

/**
 * Without `nodes` the project has no canvas at all, which the first test needs; an empty array
 * still writes a board, since `[]` is truthy. The jobs needn't be complete, hence the cast.
 */
async function start(nodes?: AssetCanvasNode[], jobs: object[] = []) {
  const canvas = await startCanvasStore()
  if (nodes) await canvas.writeBoard(nodes)
  const tools = createCanvasTools(canvas.project, {
    store: canvas.store,
    generation: { jobs: async () => jobs as CanvasGenerationJob[] },
  })
  // Tools are picked by their place in the array that createCanvasTools returns, 0 to read and 1
  // to edit, so a change of order there breaks `list` and `edit`.
  const call = async (tool: number, input: object) => {
    const { content } = await tools[tool]!.execute('call', input, undefined, undefined, undefined as never)
    return (content[0] as { text: string }).text
  }
  return {
    ...canvas,
    list: (selection = {}) => call(0, selection),
    edit: (...edits: CanvasEdit[]) => call(1, { edits }),
    saved: async () => JSON.parse(await canvas.read('boards/main.json')),
    addFile: async (name: string) => canvas.store.addAsset(canvas.id, name, { bytes: Buffer.from('media') }),
  }
}

// The node keeps the title ` Fox ` as given, while the document gets it trimmed to `Fox`. The line
// break in the prompt comes back as a space, so the node stays on one line of the answer.
test('the first edit makes the canvas, with the design document, and a read gives it back', async () => {
  const { list, edit, store, id } = await start()
  expect(await list()).toMatch(/^This project has no canvas yet/)

  const answer = await edit(
    { op: 'add', type: 'document', id: 'design', title: ' Fox ', markdown: '# Fox' },
    { op: 'add', type: 'image', id: 'hero', data: { prompt: 'A red\n fox' } },
    { op: 'connect', from: 'design', to: 'hero' },
  )
  const { boards, documents } = await store.workspace(id)
  const [board, document] = [boards[0]!.id, documents[0]!.id]
  expect(answer).toBe(`Board ${board}: 3 edits applied.\nAdded design (document " Fox ")\nAdded hero (image)`)
  expect(documents).toMatchObject([{ title: 'Fox', markdown: '# Fox', main: true }])
  expect((await list()).split('\n')).toEqual([
    `Board ${board} "Untitled": 2 nodes`,
    `- design document " Fox ": document ${document} "Fox"`,
    '- hero image: default model: A red fox reads design',
    `Documents: ${document} "Fox" (canvas/documents/${document}.md)`,
  ])
})

// Each case applies its edits in one call and expects exactly `after`. Joining or leaving a group
// must not shift a node on the board: b at (400, 0) joins a group placed at (-40, -60), so its
// position becomes (440, 60). The other way, a at (10, 20) in a group at (100, 100) comes out at
// (110, 120). In the first case, `params` keeps the default resolution beside the aspect ratio
// that was set.
test.each<{
  what: string
  before: AssetCanvasNode[]
  edges?: AssetCanvasEdge[]
  edits: CanvasEdit[]
  after: AssetCanvasNode[]
}>([
  {
    what: 'new nodes get defaults and a place',
    before: [],
    edits: [
      { op: 'add', type: 'image', id: '__proto__', data: { params: { aspectRatio: '16:9' } } },
      { op: 'add', type: 'group', id: 'g' },
      { op: 'add', type: 'file', id: 'f', path: 'assets/pack', parentId: 'g' },
    ],
    after: [
      node('__proto__', 'image', { params: { resolution: '1K', aspectRatio: '16:9' } }, at(96, 96)),
      node('g', 'group', { name: 'Group' }, at(656, 96)),
      node('f', 'file', {}, at(40, 60, { parentId: 'g' })),
    ],
  },
  {
    what: 'a group is sized around its members',
    before: [node('a', 'text'), node('b', 'image', {}, at(400, 0))],
    edits: [{ op: 'group', ids: ['b', 'a'], name: 'Heroes', id: 'g' }],
    after: [
      node('g', 'group', {}, at(-40, -60, { width: 820, height: 520 })),
      node('a', 'text', {}, at(40, 60, { parentId: 'g' })),
      node('b', 'image', {}, at(440, 60, { parentId: 'g' })),
    ],
  },
  {
    what: 'nodes that leave a group stay where they are',
    before: [
      node('g', 'group', {}, at(100, 100)),
      node('a', 'text', {}, at(10, 20, { parentId: 'g', title: 'Old' })),
      node('b', 'text', {}, at(30, 40, { parentId: 'g' })),
    ],
    edits: [
      { op: 'update', id: 'a', parentId: null, title: null, data: { text: 'Out' } },
      { op: 'remove', id: 'g' },
    ],
    after: [node('a', 'text', { text: 'Out' }, at(110, 120)), node('b', 'text', {}, at(130, 140))],
  },
  {
    what: 'a removed or disconnected node is no longer read',
    before: [
      node('a', 'text'),
      node('b', 'image'),
      node('c', 'image', { promptSource: nodeRef('a'), images: [nodeRef('b')] }),
    ],
    edges: [edge('line', 'a', 'c')],
    edits: [
      { op: 'connect', from: 'b', to: 'c' },
      { op: 'remove', id: 'a' },
      { op: 'disconnect', from: 'b', to: 'c' },
    ],
    after: [node('b', 'image'), node('c', 'image')],
  },
])('$what', async ({ before, edges, edits, after }) => {
  const { edit, saved, write } = await start([])
  await write('boards/main.json', boardFile(before, edges))
  await edit(...edits)
  // boardFile gets no edges here, so a line that outlives its node or a `disconnect` fails the
  // case.
  expect(await saved()).toEqual(boardFile(after))
})

// Each row is the reason in the error, then the edits that lead to it. JSON.parse makes
// `__proto__` an own key, where an object literal would set the prototype and leave nothing to
// refuse. In the parent case inner is added in g and g then moved into inner; the loop shows when
// sound is moved in and the walk up the parents meets g twice.
test.each<[string, ...CanvasEdit[]]>([
  ['The board has no node none', { op: 'remove', id: 'none' }],
  ['The board already has a node g', { op: 'add', type: 'text', id: 'g' }],
  [
    "Only asset and file nodes take a path; give a image node's inputs with connect",
    { op: 'add', type: 'image', path: 'a.png' },
  ],
  [
    "Only a new document node takes markdown; edit an existing document's file",
    { op: 'add', type: 'text', markdown: '' },
  ],
  ['none.png: File not found', { op: 'add', type: 'asset', path: 'none.png' }],
  ["A audio node can't read a image asset node", { op: 'connect', from: 'picture', to: 'sound' }],
  [
    'Name the input of plugin node blur to connect picture to',
    { op: 'connect', from: 'picture', to: 'blur' },
  ],
  ["Node sound doesn't read node picture", { op: 'disconnect', from: 'picture', to: 'sound' }],
  ["A patch can't set __proto__", { op: 'update', id: 'g', data: JSON.parse('{"__proto__":{}}') }],
  ['Table reference not found', { op: 'add', type: 'table', data: { tableId: 'none' } }],
  ['Invalid or oversized canvas document', { ...NEW_DOCUMENT, markdown: 'x'.repeat(1_000_001) }],
  [
    'Nodes in a group are all in the same group, or none, before they are grouped',
    { op: 'update', id: 'sound', parentId: 'g' },
    { op: 'group', ids: ['sound', 'picture'], name: 'Mixed' },
  ],
  [
    'Node g has an invalid parent group',
    { op: 'add', type: 'group', id: 'inner', parentId: 'g' },
    { op: 'update', id: 'g', parentId: 'inner' },
    { op: 'update', id: 'sound', parentId: 'g' },
  ],
  [
    'Node new /data/images: must be array',
    { op: 'add', type: 'image', id: 'new', data: { images: 'picture' } },
    { op: 'connect', from: 'picture', to: 'new' },
  ],
])('nothing is left behind by: %s', async (reason, ...edits) => {
  const nodes = [node('g', 'group'), node('picture', 'asset'), node('sound', 'audio'), node('blur', 'plugin')]
  const { edit, saved, path } = await start(nodes)
  // NEW_DOCUMENT is valid by itself and comes first, so the failure strikes when an earlier edit
  // has already been worked out.
  await expect(edit(NEW_DOCUMENT, ...edits)).rejects.toThrow(
    `No edit was applied: ${reason}. Fix that edit and send the whole list again.`,
  )
  expect(await saved()).toEqual(boardFile(nodes))
  // The board file wouldn't show a document that was written too early, so the folder is listed as
  // well.
  expect(await readdir(path(''))).not.toContain('documents')
})

test('a read tells what each node made, how its last run went and whether it is out of date', async () => {
  const job = (nodeId: string, status: CanvasGenerationJob['status'], more = {}) => ({
    status,
    context: { boardId: 'main', nodeId },
    ...more,
  })
  // The success of `old` recorded nothing upstream, so connecting hero to it below puts it out of
  // date; its cancelled job leaves no trace in the answer. The 81 characters of the prompt of
  // `busy` come back as 79 and an ellipsis, 80 in all.
  const { list, edit, addFile } = await start(
    [
      node('note', 'text', { instruction: 'Name the fox' }),
      node('busy', 'video', { model: { provider: 'acme', id: 'v1' }, prompt: 'x'.repeat(81) }),
      node('broken', 'audio'),
      node('old', 'image', { assetId: 'lost' }),
    ],
    [
      job('busy', 'running'),
      job('old', 'cancelled'),
      job('broken', 'failed', { error: 'No\ncredit' }),
      job('old', 'succeeded', { upstream: {} }),
    ],
  )
  const { asset } = await addFile('hero.png')
  // This goes through although `old` refers to an asset without a record: a fault that was there
  // before must not block edits, and the read still lists it.
  await edit(
    { op: 'add', type: 'asset', id: 'hero', path: asset.path },
    { op: 'connect', from: 'hero', to: 'old' },
  )

  expect((await list()).split('\n')).toEqual([
    'Board main "Main": 5 nodes',
    '- note text: Name the fox',
    `- busy video: acme/v1: ${'x'.repeat(79)}… [generating]`,
    '- broken audio: default model [last run failed: No credit]',
    '- old image: default model → asset lost (not recorded) [out of date] reads hero',
    `- hero asset: image asset → ${asset.path}`,
    'Problems:',
    '- canvas/boards/main.json: Asset lost is not recorded in .brivalto/assets.json',
  ])
})

test('a large board is cut short, unless it or its nodes are asked for', async () => {
  const { list } = await start(Array.from({ length: 130 }, (_, n) => node(`n${n}`, 'text')))
  // The heading comes first, so index 120 of the answer holds the 120th node, n119. The other 10
  // of the 130 share one line.
  expect((await list()).split('\n').slice(120)).toEqual([
    '- n119 text: ',
    '- … 10 more; canvas_read with boardId main lists them all',
  ])
  expect((await list({ boardId: 'main' })).split('\n')).toHaveLength(131)
  // An id that isn't on the board is reported at the end and doesn't fail the call, while an
  // unknown board does.
  expect((await list({ nodeIds: ['none', 'n129'] })).split('\n').slice(1)).toEqual([
    '- n129 text: ',
    `  ${JSON.stringify(node('n129', 'text'))}`,
    'Not on this board: none',
  ])
  await expect(list({ boardId: 'other' })).rejects.toThrow(
    'The canvas has no board other; its boards are main',
  )
})

test('a read of one board ends with the problems of the whole canvas', async () => {
  // gone.png is recorded first and deleted afterwards, so its record points to a file that isn't
  // there.
  const { list, write, writeBoard, addFile, workspace } = await start([])
  const [gif, gone] = [await addFile('walk.gif'), await addFile('gone.png')]
  await rm(join(workspace, gone.asset.path))
  // Each node has a fault of its own except `lost`: its missing file is reported once, for the
  // asset record, and not again for the nodes that use it.
  const nodes = [
    node('file', 'file', { path: 'a\n/../../x' }),
    node('table', 'table'),
    node('document', 'document'),
    node('lost', 'asset', { assetId: gone.id }),
    node('film', 'video', { assetId: gif.id, references: [libraryRef(gif.id)] }),
    node('model', 'model-3d', { images: [libraryRef(gif.id), nodeRef('lost')] }),
  ]
  const boards = ['main', 'missing', 'broken'].map((id) => ({ id, name: id }))
  await writeBoard(nodes, { boards, tables: [{ id: 'foes', title: '' }] })
  await write('boards/broken.json', '{')
  await write('editor/main.json', '{}')

  // Splitting on `\n- ` keeps the path `a\n/../../x` whole, because no dash follows its line
  // break. The order of the problems counts too.
  expect((await list({ boardId: 'main' })).split('Problems:\n- ')[1]!.split('\n- ')).toEqual([
    'canvas/tables/foes.json: canvas/tables/foes.json: table file is missing',
    expect.stringMatching(/^canvas\/editor\/main.json: No longer read: /),
    'canvas/boards/main.json: Node document: unknown document design',
    'canvas/boards/main.json: Node table: unknown table stats',
    'canvas/boards/main.json: Node file: file a\n/../../x: Invalid workspace path',
    `.brivalto/assets.json /assets/${gone.id}: .brivalto/assets.json /assets/${gone.id}/path: File not found`,
    'canvas/boards/main.json: Node film: output asset must be video, found image',
    `canvas/boards/main.json: Node model: reference ${gif.id} has unsupported media type image/gif`,
    'canvas/boards/missing.json: Board file is missing',
    'canvas/boards/broken.json: canvas/boards/broken.json: invalid JSON',
  ])
})

test('an agent that writes a canvas file by hand is told at once what is wrong with it', async () => {
  const table = (price: string) => ({
    version: 1,
    id: 'foes',
    title: 'Foes',
    columns: [{ id: 'price', title: 'Price', type: 'number' }],
    rows: [{ cells: { price } }],
  })
  const write = (file: string, content: object) => ({
    calls: [{ name: 'write', args: { path: `canvas/${file}`, content: JSON.stringify(content) } }],
  })
  await using fixture = await startAgentFixture(await temporaryFolder(), {
    steps: [
      write('tables/foes.json', table('a lot')),
      write('tables/foes.json', table('120')),
      write('index.json', { version: 1 }),
      write('boards/main.json', {}),
      write('notes.json', {}),
      { text: 'Ok.' },
    ],
    session: { fileProblem: canvasFileProblem },
  })
  const { agents, conversations, project, models } = fixture
  await agents.prompt(project, await conversations.create(project), { prompt: 'Add foes' }).result
  // The last request carries the whole conversation, so it holds the results of all five writes in
  // order. A result without the phrase splits into a single part, so `undefined` marks a write
  // that drew no complaint, such as the one to notes.json.
  const results = models.requests
    .at(-1)!
    .body.messages.filter(({ role }: { role: string }) => role === 'tool')
    .map(({ content }: { content: string }) => content.split("can't be used yet: ")[1])
  expect(results).toEqual([
    expect.stringContaining('column price: "a lot" is not a number'),
    undefined,
    expect.stringContaining('canvas/index.json: '),
    expect.stringContaining('canvas/boards/main.json: '),
    undefined,
  ])
})
