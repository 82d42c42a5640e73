/*
 * Checks that operation lists can be undone, that diffs rebuild a board, and that patches and
 * source edits hold just what they should. Random boards test the first two with validation off,
 * while fixed cases cover validation, messages and the conflict flag. `failureOf` turns a refusal
 * into plain data for both kinds of test.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import {
  boardFile,
  deeplyNested,
  edge,
  libraryRef,
  node,
  NODE_TYPES,
  nodeRef,
} from '../../../tests/support/canvas/canvas-boards.ts'
import type { CanvasOp } from '../schemas/canvas-ops-schema.ts'
import { CanvasOpError } from './canvas-op-error.ts'
import { mergePatch } from './merge-patch.ts'
import { applyCanvasOps, canvasDiffOps } from './ops.ts'
import { canvasReadsAs, withCanvasSource, withoutCanvasSource } from './references.ts'

// Each stands under one member, since a patch of ours is always an object.
test.each([
  [{ a: 'b' }, { a: 'c' }, { a: 'c' }],
  [{ a: 'b' }, { b: 'c' }, { a: 'b', b: 'c' }],
  [{ a: 'b' }, { a: null }, {}],
  [{ a: 'b', b: 'c' }, { a: null }, { b: 'c' }],
  [{ a: ['b'] }, { a: 'c' }, { a: 'c' }],
  [{ a: 'c' }, { a: ['b'] }, { a: ['b'] }],
  [{ a: { b: 'c' } }, { a: { b: 'd', c: null } }, { a: { b: 'd' } }],
  [{ a: [{ b: 'c' }] }, { a: [1] }, { a: [1] }],
  [
    ['a', 'b'],
    ['c', 'd'],
    ['c', 'd'],
  ],
  [{ a: 'b' }, ['c'], ['c']],
  [{ a: 'foo' }, null, undefined],
  [{ a: 'foo' }, 'bar', 'bar'],
  [{ e: null }, { a: 1 }, { e: null, a: 1 }],
  [[1, 2], { a: 'b', c: null }, { a: 'b' }],
  [{}, { a: { bb: { ccc: null } } }, { a: { bb: {} } }],
])('RFC 7396: %j patched with %j', (target, patch, result) => {
  // The undo is itself a merge patch: adding `b` to `{ a: 'b' }` yields an undo that holds `b:
  // null`.
  const { value, undo } = mergePatch({ member: target }, { member: patch })
  // `toEqual` treats a missing member like an undefined one, which is how the row patched with
  // null passes.
  expect(value).toEqual({ member: result })
  expect(mergePatch(value, undo).value).toEqual({ member: target })
})

/**
 * So few ids make operations often hit or collide with existing items. The last two are names that
 * a plain object inherits, so a look-up that isn't limited to own entries would find something.
 */
const anyId = fc.constantFrom('a', 'b', 'c', '__proto__', 'constructor')
const anyNode = fc
  .tuple(anyId, fc.constantFrom(...NODE_TYPES), fc.nat(3), fc.constantFrom({}, { title: 'T' }))
  .map(([id, type, x, envelope]) => node(id, type, {}, { position: { x, y: 0 }, ...envelope }))
const anyEdge = fc.tuple(anyId, anyId, anyId).map((ids) => edge(...ids))
const distinct = { selector: ({ id }: { id: string }) => id }
const anyBoard = fc
  .tuple(fc.uniqueArray(anyNode, distinct), fc.uniqueArray(anyEdge, distinct))
  .map((lists) => boardFile(...lists))
/**
 * No key is `id` or `type`, because `update-node` refuses patches that hold them.
 */
const patches = fc.letrec<{ patch: Record<string, unknown> }>((tie) => ({
  patch: fc.dictionary(
    fc.constantFrom('data', 'params', 'position', 'x', 'title', 'constructor'),
    fc.oneof({ maxDepth: 2 }, fc.constantFrom<unknown>(null, 1, 'text', [1]), tie('patch')),
    { maxKeys: 3 },
  ),
}))
/**
 * An index past the end of the list is fine: `splice` then appends, and the inverse removes by id.
 */
const anyOp: fc.Arbitrary<CanvasOp> = fc.oneof(
  fc.record({ op: fc.constant('add-node'), node: anyNode, index: fc.nat(7) }),
  fc.record({ op: fc.constant('add-edge'), edge: anyEdge }),
  fc.record({ op: fc.constantFrom('remove-node', 'remove-edge'), id: anyId }),
  fc.record({ op: fc.constant('update-node'), id: anyId, patch: patches.patch }),
)
/**
 * Random edges may name nodes that aren't on the board, which validation would refuse.
 */
const unchecked = { check: false }

test('a list followed by its inverse changes nothing', () => {
  const property = fc.property(
    anyBoard,
    fc.array(anyOp, { maxLength: 30, size: 'max' }),
    (given, candidates) => {
      // The copy is taken first, so that the last check can show that applying operations leaves
      // the given board as it was.
      const untouched = structuredClone(given)
      const ops: CanvasOp[] = []
      // Each candidate is tried after those already accepted, and dropped if the list would then
      // throw, such as one that removes a node twice in a row.
      for (const op of candidates)
        if (!failureOf(() => applyCanvasOps(given, [...ops, op], unchecked))) ops.push(op)
      const { board, inverse } = applyCanvasOps(given, ops, unchecked)
      // List order counts in this comparison, so the inverse of a removal has to put the item back
      // at its old index.
      expect(applyCanvasOps(board, inverse, unchecked).board).toEqual(untouched)
      expect(given).toEqual(untouched)
    },
  )
  fc.assert(property)
})

test('the operations between two boards turn one into the other', () => {
  // The diff doesn't carry over the order of kept items, so the boards are compared by id.
  const byId = (list: { id: string }[]) => new Map(list.map((item) => [item.id, item]))
  const property = fc.property(anyBoard, anyBoard, (before, after) => {
    const { board } = applyCanvasOps(before, canvasDiffOps(before, after), unchecked)
    expect([byId(board.nodes), byId(board.edges)]).toEqual([byId(after.nodes), byId(after.edges)])
    expect(canvasDiffOps(board, after)).toEqual([])
  })
  fc.assert(property)
})

const pair = boardFile([node('a', 'text'), node('hero', 'image')], [edge('e', 'a', 'hero')])
const update = (patch: Record<string, unknown>, id = 'hero'): CanvasOp => ({ op: 'update-node', id, patch })

test('only the end state must be valid, and patches hold only what changed', () => {
  // After the first operation edge e points to a missing node; that is allowed because the second
  // removes it before validation.
  const ops: CanvasOp[] = [
    { op: 'remove-node', id: 'a' },
    { op: 'remove-edge', id: 'e' },
    update({ position: { x: 5 } }),
  ]
  const { board, inverse } = applyCanvasOps(pair, ops)
  // The inverse runs backwards, so the undo of the last operation comes first. It holds `x` alone,
  // as `y` wasn't patched.
  expect(inverse[0]).toEqual(update({ position: { x: 0 } }))
  // A diff removes edges before nodes, hence the swapped first two.
  expect(canvasDiffOps(pair, board)).toEqual([ops[1], ops[0], ops[2]])
})

// The flag is true when an operation names an item that is missing or already there, and false for
// a bad patch or end state. The update of x has a forbidden `id` as well, but the node is looked
// up first. `JSON.parse` is needed to get an own `__proto__` key, since an object literal would
// set the prototype instead.
test.each<[string, boolean, CanvasOp]>([
  ['The board already has node a', true, { op: 'add-node', node: node('a', 'text') }],
  ['The board has no edge x', true, { op: 'remove-edge', id: 'x' }],
  ['The board has no node x', true, update({ id: 'y' }, 'x')],
  ["Node hero: a patch is an object that doesn't change id or type", false, update({ type: 'text' })],
  ["A patch can't set __proto__", false, update(JSON.parse('{"data":{"__proto__":{}}}'))],
  ["A change can't be nested more than 32 levels deep", false, update({ data: deeplyNested() })],
  ['Node hero /data/prompt: must be string', false, update({ data: { prompt: 1 } })],
  ['Asset Canvas edge e references a missing Node', false, { op: 'remove-node', id: 'a' }],
])('refused: %s', (message, conflict, op) => {
  expect(failureOf(() => applyCanvasOps(pair, [op]))).toEqual({ message, conflict })
})

test.each([
  { from: 'document', to: 'model-3d', field: 'promptSource' },
  { from: 'asset', to: 'video', field: 'references' },
  { from: 'animate-3d', to: 'model-3d', field: 'source' },
  { from: 'text', to: 'animate-3d', field: undefined },
  { from: 'image', to: 'plugin', field: undefined },
] as const)('$to reads $from as $field', ({ from, to, field }) => {
  expect(canvasReadsAs(node('a', from), node('b', to))).toBe(field)
})

test('a source is added once, and dropped wherever it is read', () => {
  const [a, source] = [nodeRef('a'), node('a', 'image')]
  const plugin = node('p', 'plugin', { inputs: { first: [a], second: [a, libraryRef('a')] } })
  const video = node('v', 'video', {
    references: [a],
    referenceMentions: { Image1: a, Image2: nodeRef('b') },
  })
  // The results are patches for the node's data, so undefined means there is nothing to change.
  expect(withCanvasSource(video, source)).toBeUndefined()
  expect(withCanvasSource(video, node('t', 'text'))).toEqual({ promptSource: nodeRef('t') })
  // `toString` is inherited by plain objects, yet must count as an input that holds nothing so
  // far.
  expect(withCanvasSource(plugin, source, 'toString')).toEqual({ inputs: { toString: [a] } })
  // Null removes the mention in a merge patch; the mention of b is left out because it stays.
  expect(withoutCanvasSource(video, 'a')).toStrictEqual({
    references: [],
    referenceMentions: { Image1: null },
  })
  // Naming an input limits the removal to it, so `first` is absent here. The library reference
  // stays although its id is also "a".
  expect(withoutCanvasSource(plugin, 'a', 'second')).toStrictEqual({ inputs: { second: [libraryRef('a')] } })
  expect(withoutCanvasSource(plugin, 'b')).toBeUndefined()
})

function failureOf(action: () => unknown) {
  try {
    action()
    return undefined
  } catch (error) {
    // Other errors are thrown on, so a crash fails the test instead of passing for a refusal.
    if (error instanceof CanvasOpError) return { message: error.message, conflict: error.conflict }
    throw error
  }
}
