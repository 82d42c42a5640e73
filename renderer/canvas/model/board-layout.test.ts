/*
 * Checks the tree, placement, group and ordering rules of the board model on small hand-made
 * nodes. Positions are relative to the parent, and sizes are fixed at 100×100 for `box` and
 * 500×400 for `group`, so each expected number can be worked out from the margins in
 * `board-layout.ts`.
 */
import { expect, test } from 'vitest'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import {
  dropTargetGroup,
  findFreeSpot,
  fitGroupBounds,
  growGroupsToChildren,
  orderByDependencies,
  placeBelowOverlaps,
} from './board-layout.ts'
import { absoluteNodePosition, parentsFirst, topLevelSelection, withDescendants } from './node-tree.ts'

const box = (id: string, x: number, y: number, parentId?: string) => ({
  id,
  type: 'text',
  position: { x, y },
  width: 100,
  height: 100,
  parentId,
})
const group = (...place: Parameters<typeof box>) => ({
  ...box(...place),
  type: 'group',
  width: 500,
  height: 400,
})
const ids = (nodes: { id: string }[]) => nodes.map(({ id }) => id)

test('the tree is followed through nested groups, and stops at a missing parent or a loop', () => {
  const nodes = [box('leaf', 10, 20, 'inner'), group('inner', 100, 200, 'outer'), group('outer', 1000, 2000)]
  expect(absoluteNodePosition(nodes[0]!, nodes)).toEqual({ x: 1110, y: 2220 })
  // Without 'outer' the walk ends at 'inner': 10 + 100 and 20 + 200.
  expect(absoluteNodePosition(nodes[0]!, nodes.slice(0, 2))).toEqual({ x: 110, y: 220 })
  expect(ids(parentsFirst(nodes))).toEqual(['outer', 'inner', 'leaf'])
  expect([...withDescendants(nodes, ['outer'])]).toEqual(['outer', 'inner', 'leaf'])
  // 'leaf' is dropped because 'outer' above it is selected, although 'inner' between them isn't.
  expect(ids(topLevelSelection(nodes, new Set(['leaf', 'outer'])))).toEqual(['outer'])

  const loop = [group('a', 1, 1, 'b'), group('b', 10, 10, 'a')]
  // Adds each node of the loop once: 1 + 10.
  expect(absoluteNodePosition(loop[0]!, loop)).toEqual({ x: 11, y: 11 })
  expect(ids(parentsFirst(loop))).toEqual(['b', 'a'])
})

test('new nodes are placed clear of the others', () => {
  const size = { width: 100, height: 100 }
  // The obstacle ends at 150, and the gap of 40 gives 190.
  expect(placeBelowOverlaps({ x: 0, y: 0 }, size, [{ ...size, x: 0, y: 50 }])).toEqual({ x: 0, y: 190 })
  expect(findFreeSpot([], size, { x: 5, y: 5 })).toEqual({ x: 5, y: 5 })
  // Right of the box is 100 + 60 = 160, a move of 110. Going below it would take 160.
  expect(findFreeSpot([box('a', 0, 0)], size, { x: 50, y: 0 })).toEqual({ x: 160, y: 0 })
})

test('a group shrinks no further than its children, and grows to hold them', () => {
  const nodes = [group('g', 1000, 0), box('child', 200, 100, 'g')]
  // The child covers 1200 to 1300 across and 100 to 200 down. The left, right and bottom edges
  // stop there, while the top may move out to -50.
  const fitted = fitGroupBounds(nodes[0]!, nodes, { x: 1250, y: -50, width: 10, height: 100 })
  expect(fitted).toEqual({ x: 1200, y: -50, width: 100, height: 250 })
  // The top stops 36 above the child, at 100 - 36, to leave room for the header.
  expect(fitGroupBounds(nodes[0]!, nodes, { x: 1000, y: 200, width: 500, height: 200 }).y).toBe(64)
  // The child needs a margin of 16 but has 4, so the group moves left by 12 and the child right by
  // 12, staying at 104 on the board. The height is 350 + 100 + 16.
  expect(growGroupsToChildren([group('g', 100, 0), box('child', 4, 350, 'g')])).toMatchObject([
    { position: { x: 88, y: 0 }, width: 512, height: 466 },
    { position: { x: 16, y: 350 } },
  ])
})

// In the last two rows the box ends at x = 10, still inside 'outer', and at x = 0, where touching
// the edge is no overlap.
test.each([
  { what: 'the innermost group under its centre', dropped: box('n', 200, 200), group: 'inner' },
  { what: 'no group by the header', dropped: box('n', 0, -30), group: undefined },
  { what: 'its own group while they overlap', dropped: box('n', -90, 100, 'outer'), group: 'outer' },
  { what: 'no group once it has left its own', dropped: box('n', -100, 100, 'outer'), group: undefined },
])('a dropped node joins $what', ({ dropped, group: expected }) => {
  const nodes = [group('outer', 0, 0), group('inner', 150, 150, 'outer'), dropped]
  expect(dropTargetGroup(dropped, nodes, new Set(['n']))).toBe(expected)
})

test('nodes are ordered after those that they read, unless they form a loop', () => {
  const reading = (id: string, ...sources: string[]): AssetCanvasNode => ({
    id,
    type: 'text',
    position: { x: 0, y: 0 },
    data: { text: '', instruction: '', references: sources.map((nodeId) => ({ type: 'node', nodeId })) },
  })
  // 'outside' is not among the given nodes, so it isn't listed as a dependency.
  expect(orderByDependencies([reading('b', 'a', 'outside'), reading('a')])).toMatchObject([
    { node: { id: 'a' }, dependencies: [] },
    { node: { id: 'b' }, dependencies: ['a'] },
  ])
  expect(orderByDependencies([reading('a', 'b'), reading('b', 'a')])).toBeUndefined()
})
