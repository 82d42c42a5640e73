/*
 * Checks which boards, documents and indexes are accepted, and what is derived from accepted ones.
 * Single-node boards exercise the schema, small boards the rules between nodes, and a full board
 * the limits. Refusals by rule are compared with the exact message, so rewording one breaks its
 * case here. Ids such as `constructor` and `__proto__` recur because a lookup in a plain object
 * would find them on the prototype.
 */
import { expect, test } from 'vitest'
import {
  board,
  boardFile,
  deeplyNested,
  edge,
  libraryRef,
  longChainBoard,
  node,
  nodeRef,
} from '../../tests/support/canvas/canvas-boards.ts'
import { findAssetCanvasCoverSource } from './asset-canvas-cover.ts'
import { isAssetCanvasDocument, withoutContentNodeSizes } from './asset-canvas.ts'
import { canvasNodeAssetIds, canvasNodeTitle } from './canvas-assets.ts'
import { canvasBoardIssue } from './canvas-core/ops.ts'
import { createCanvasDocument, isCanvasDocument } from './canvas-document.ts'
import { boardFileValidator } from './canvas-validators.ts'
import { createCanvasBoard, fitCanvasLayout, isCanvasBoard, isCanvasIndex } from './canvas-workspace.ts'

/**
 * One visible character made of 300,001 code points: a count of what the reader sees would let it
 * through.
 */
const ACCENTS = `e${'\u0301'.repeat(300_000)}`
const size = { resolution: '1K', aspectRatio: '1:1' }

// Several cases sit on an edge. A local model id of 1 + 199 characters passes and one of 1 + 200
// fails; `...` is an ordinary folder name while `.` and `..` are refused; a speed may be a
// fraction but a pitch may not. The repeated reference is written out as a second object, so
// duplicates are found by content and not by identity.
test.each([
  { type: 'image', data: { params: { ...size, steps: 30, constructor: 'x' } }, valid: true },
  { type: 'image', data: { params: { ...size, Steps: 30 } }, valid: false },
  { type: 'image', data: { params: { ...size, steps: {} } }, valid: false },
  { type: 'image', data: { extra: 1 }, valid: false },
  { type: 'text', data: { references: [nodeRef('a'), { nodeId: 'a', type: 'node' }] }, valid: false },
  { type: 'text', data: { model: { provider: 'local', id: `/${'m'.repeat(199)}` } }, valid: true },
  { type: 'text', data: { model: { provider: 'local', id: `/${'m'.repeat(200)}` } }, valid: false },
  { type: 'video', data: { referenceMentions: { Image0: nodeRef('a') } }, valid: false },
  { type: 'audio', data: { params: { speed: 12.5 } }, valid: true },
  { type: 'audio', data: { params: { pitch: 1.5 } }, valid: false },
  { type: 'animate-3d', data: { actionIds: ['walk', 3] }, valid: true },
  { type: 'animate-3d', data: { actionIds: [0, 0] }, valid: false },
  {
    type: 'model-3d',
    data: { params: { targetPolycount: 2_000_001, texture: true, pbr: true } },
    valid: false,
  },
  { type: 'plugin', data: { node: 'acme/tools:blur-' }, valid: false },
  { type: 'file', data: { path: 'a/.../b' }, valid: true },
  ...['/a', 'C:x', 'a//b', './a', 'a/../b', 'a/', 'a\\b'].map(
    (path) => ({ type: 'file', data: { path }, valid: false }) as const,
  ),
] as const)('$type with $data is valid: $valid', ({ type, data, valid }) => {
  expect(boardFileValidator.check(boardFile([node('n', type, data)]))).toBe(valid)
})

test('lengths count code points', () => {
  // The same title goes through three checks, a node's, a document's and an index entry's, which
  // have to agree on how length is counted.
  const titled = (title: string) => [
    isCanvasBoard(board([node('n', 'text', {}, { title })])),
    isCanvasDocument(createCanvasDocument(title)),
    isCanvasIndex({ version: 1, boards: [{ id: 'b', name: 'B' }], documents: [{ id: 'd', title }] }),
  ]
  // Each emoji takes two UTF-16 units, so this title has a `length` of 400 but 200 code points,
  // and passes.
  expect(titled('😀'.repeat(200))).toEqual([true, true, true])
  expect(titled(ACCENTS)).toEqual([false, false, false])
})

test('deep nesting is refused in a sentence', () => {
  const nested = boardFile([node('n', 'text', { references: [deeplyNested(), deeplyNested()] })])
  // The issue has to come back as a string, since a throw would fail the test, and it points to
  // the first of the two nested references.
  expect(canvasBoardIssue(nested)).toMatch(/^Node n \/data\/references\/0: /)
})

const group = (id: string, parentId: string) => node(id, 'group', {}, { parentId })
/**
 * A node of the wrong kind for most rules: no group, no text, no image and no model. Only the
 * video node at the end of the table may refer to it.
 */
const movie = node('movie', 'asset', { mediaType: 'video' })

// In the group case with three nodes, `n` lies outside the loop of `a` and `b`, so the walk from
// `n` has to notice that it meets `a` twice. The two document nodes differ in id but show the same
// document, which is why one can't refer to the other. The edge from `movie` to itself is allowed;
// only its repeated id is refused.
test.each([
  { nodes: [node('a', 'text'), node('a', 'image')], issue: 'Duplicate Asset Canvas Node ID: a' },
  { nodes: [node('n', 'text', {}, { position: undefined })], issue: 'Node n has no position' },
  {
    nodes: [node('n', 'image', {}, { width: 300 })],
    issue:
      'Node n: image nodes size to their content; remove its width/height (only text, document, table, group nodes are resizable)',
  },
  {
    nodes: [movie],
    edges: [edge('e', 'movie', 'constructor')],
    issue: 'Asset Canvas edge e references a missing Node',
  },
  {
    nodes: [movie],
    edges: [edge('e', 'movie', 'movie'), edge('e', 'movie', 'movie')],
    issue: 'Duplicate Asset Canvas edge ID: e',
  },
  { nodes: [group('n', 'a'), group('a', 'b'), group('b', 'a')], issue: 'Node n has an invalid parent group' },
  { nodes: [movie, group('n', 'movie')], issue: 'Node n has an invalid parent group' },
  { nodes: [node('g', 'group', {}, { height: undefined })], issue: 'Group g needs a width and height' },
  {
    nodes: [movie, node('t', 'text', { references: [nodeRef('movie')] })],
    issue: 'Node t has an invalid generation reference',
  },
  {
    nodes: [node('a', 'document'), node('b', 'document', { references: [nodeRef('a')] })],
    issue: 'Node b has an invalid generation reference',
  },
  {
    nodes: [node('i', 'image', { backgroundRemoval: true, prompt: 'cut out' })],
    issue: 'Background removal node i takes one image and no generation prompt or preset',
  },
  {
    nodes: [movie, node('i', 'image', { images: [nodeRef('movie')] })],
    issue: 'Node i requires an image reference',
  },
  {
    nodes: [movie, node('m', 'model-3d', { source: nodeRef('movie') })],
    issue: 'Node m requires a model reference',
  },
  {
    nodes: [node('g', 'group'), node('p', 'plugin', { inputs: { first: [nodeRef('g')] } })],
    issue: 'Node p has an invalid Node reference',
  },
  {
    nodes: [movie, node('x', 'audio', { promptSource: nodeRef('movie') })],
    issue: 'Node x has an invalid Text reference',
  },
  {
    nodes: [movie, node('v', 'video', { references: [nodeRef('movie'), libraryRef('any')] })],
    issue: undefined,
  },
])('board rule: $issue', ({ nodes, edges, issue }) => {
  // `undefined` stands for a board without an issue, as in the last case.
  expect(canvasBoardIssue(boardFile(nodes, edges))).toBe(issue)
})

test('a whole board needs its id, a matching layout and no more than its limits', () => {
  // This board is exactly at its limits: it passes as it is, and is refused below with one more
  // node or one more edge.
  const full = longChainBoard()
  const odd = board([node('__proto__', 'group'), group('constructor', '__proto__')])
  expect([createCanvasBoard(), full, odd].map(isCanvasBoard)).toEqual([true, true, true])
  // The board that has just passed fails here because it carries an id, which this check doesn't
  // allow.
  expect(isAssetCanvasDocument(odd)).toBe(false)
  // Emptying `nodes` alone leaves layout entries that belong to no node, so that board fails on
  // the mismatch. The additional edge joins two existing nodes, so only the count can refuse it.
  const refused = [
    null,
    createCanvasBoard('my board'),
    { ...odd, nodes: [] },
    { ...odd, editorLayout: { ...odd.editorLayout, view: 'code' } },
    board([...full.nodes, movie]),
    board(full.nodes, [...full.edges, edge('more', 'n0', 'n1')]),
  ]
  // Filtering makes a failure print the boards that were wrongly accepted.
  expect(refused.filter(isCanvasBoard)).toEqual([])
})

test('stored sizes are dropped from content-sized nodes only', () => {
  const text = node('t', 'text', {}, { width: 300 })
  const stored = board([text, node('i', 'image', {}, { width: 300 })])
  // The strict comparison also refuses a `width` that is left behind as `undefined`, which
  // `toEqual` would overlook.
  expect(withoutContentNodeSizes(stored)).toStrictEqual(board([text, node('i', 'image')]))
})

test.each([
  { change: { mainDocumentId: 'a' }, valid: true },
  { change: { mainDocumentId: 'b' }, valid: false },
  { change: { boards: [] }, valid: false },
  { change: { tables: ['x', 'y'].map((title) => ({ id: 't', title })) }, valid: false },
])('an index with $change is valid: $valid', ({ change, valid }) => {
  // The only document is `a`, so a main document `b` points nowhere. The two tables of the last
  // case share the id `t`.
  const index = { version: 1, boards: [{ id: 'a', name: 'A' }], documents: [{ id: 'a', title: '' }] }
  expect(isCanvasIndex({ ...index, ...change })).toBe(valid)
})

test('nodes without a place fill columns of three to the right of the rest', () => {
  const ids = (...list: string[]) => list.map((id) => ({ id }))
  // `gone` has a place but no node: its entry is dropped and doesn't move the others, which start
  // at x 96.
  const fitted = fitCanvasLayout(ids('a', '__proto__', 'constructor', 'd'), {
    nodes: { gone: { x: 9, y: 9 } },
  })
  // Entries are compared because `__proto__` in an object literal would set the prototype instead
  // of a key. Places go down by 480 three times, then the fourth node starts a column 560 further
  // right.
  expect(Object.entries(fitted.nodes)).toEqual([
    ['a', { x: 96, y: 96 }],
    ['__proto__', { x: 96, y: 576 }],
    ['constructor', { x: 96, y: 1056 }],
    ['d', { x: 656, y: 96 }],
  ])
  const a = { x: 1000, y: 0, width: 300 }
  // `a` keeps its place and reaches to x 1300; `b` goes to the right of it and starts at y 96, not
  // at the height of `a`.
  expect(fitCanvasLayout(ids('b', 'a'), { nodes: { a } }).nodes).toEqual({ a, b: { x: 1560, y: 96 } })
})

test('titles, assets in use and the cover come from what the nodes show', () => {
  const nodes = [
    node('t', 'text', { text: '\n\nHello\nworld' }),
    node('p', 'plugin', { inputs: { first: [libraryRef('ref'), libraryRef('input')] } }),
    node('d', 'document'),
    node('m', 'model-3d', { assetId: 'out', source: libraryRef('src'), images: [libraryRef('ref')] }),
    node('i', 'image', { assetId: 'a1' }, { title: ' Knight ' }),
    node('s', 'asset', { assetId: 'sound', mediaType: 'audio' }),
  ]
  const titles = nodes.map((each) =>
    canvasNodeTitle(each, { assets: new Map([['sound', { name: 'Jump' }]]) }),
  )
  expect(titles).toEqual(['Hello', 'blur', 'Untitled document', '3D model', 'Knight', 'Jump'])
  const start = 'a'.repeat(79)
  // The fox takes two UTF-16 units and would bring the title to 81. It is dropped whole, so no
  // half of it is left at the end.
  expect(canvasNodeTitle(node('long', 'text', { text: `${start}🦊` }))).toBe(start)
  // Ids come in node order and once each: `ref` is used by both the plugin and the model but is
  // listed only where it first appears.
  expect(canvasNodeAssetIds(nodes)).toEqual(['ref', 'input', 'out', 'src', 'a1', 'sound'])
  // The sound comes last but can't be a cover, so the search goes on to the image before it.
  expect(findAssetCanvasCoverSource({ nodes })).toEqual({ assetId: 'a1', mediaType: 'image' })
})
