/*
 * Checks the order, loops and staleness that are worked out from the references in node data.
 * Boards are short node lists in which `image('B', 'A')` is a node B that reads A and has an
 * output.
 */
import { expect, test } from 'vitest'
import { libraryRef, longChainBoard, node, nodeRef } from '../../tests/support/canvas/canvas-boards.ts'
import {
  canvasChainHasCycle,
  canvasChainRuns,
  canvasChainTextStep,
  canvasDownstream,
  canvasNodeSourceIds,
  canvasTextKey,
  canvasUpstreamKeys,
  staleCanvasNodes,
} from './canvas-chains.ts'

const image = (id: string, ...reads: string[]) =>
  node(id, 'image', { assetId: id, images: reads.map(nodeRef) })

test('text keys never change', () => {
  // Staleness compares stored keys with fresh ones, so another hash would make unchanged text look
  // changed.
  expect(['', 'a', 'abc'].map(canvasTextKey)).toEqual([
    'text:wvjl67o803',
    'text:262p94epp1d',
    'text:1dtlchkfkb1',
  ])
})

test('sources come once, in the order of their fields', () => {
  const data = { source: nodeRef('c'), promptSource: nodeRef('b'), images: [libraryRef('x'), nodeRef('a')] }
  const inputs = { first: [nodeRef('a')], second: [nodeRef('b'), nodeRef('a')] }
  expect(canvasNodeSourceIds(node('m', 'model-3d', data))).toEqual(['a', 'b', 'c'])
  expect(canvasNodeSourceIds(node('p', 'plugin', { inputs }))).toEqual(['a', 'b'])
})

// In the second case B is visited first and pulls in its source C, whose own source B is already
// taken, so C is placed before B. In the last case nothing reads A, so the loop between B and C
// lies outside its chain.
test.each([
  { nodes: [image('C', 'B'), image('B', 'A'), image('A'), image('D', 'A')], after: 'BCD', loops: false },
  { nodes: [image('A'), image('B', 'A', 'C'), image('C', 'B')], after: 'CB', loops: true },
  { nodes: [image('A', 'B'), image('B', 'A')], after: 'B', loops: true },
  { nodes: [image('A', 'B'), image('B', 'C'), image('C', 'B')], after: '', loops: false },
])('after A come "$after"; a loop: $loops', ({ nodes, after, loops }) => {
  expect(
    canvasDownstream(nodes, 'A')
      .map(({ id }) => id)
      .join(''),
  ).toBe(after)
  expect(canvasChainHasCycle(nodes, 'A')).toBe(loops)
})

test('the longest chain is ordered from either end', () => {
  const { nodes } = longChainBoard()
  // Reversed, the list starts at the chain's far end, so the visit recurses down the chain before
  // it places a node.
  expect(canvasDownstream(nodes.toReversed(), 'n0')).toEqual(nodes.slice(1))
})

test('a text step counts only when a later run reads it', () => {
  const text = node('T', 'text', { references: [nodeRef('A')] })
  const nodes = [image('A'), text, node('V', 'image', { promptSource: nodeRef('T') })]
  expect(canvasChainTextStep(nodes, 'A')).toBe(text)
  expect(canvasChainTextStep(nodes.slice(0, 2), 'A')).toBeUndefined()
  // A and V run but T doesn't, which makes 2.
  expect([canvasChainRuns(nodes, 'A'), canvasChainRuns(nodes, 'gone')]).toEqual([2, 0])
})

test('a changed source makes its generated readers stale, and those after them', () => {
  const nodes = [
    node('__proto__', 'document'),
    node('B', 'image', { assetId: 'b', promptSource: nodeRef('__proto__') }),
    image('constructor', 'B'),
    image('C', 'constructor'),
    node('emptied', 'image', { images: [nodeRef('B')] }),
  ]
  // A node without a recorded run is never reported itself, yet staleness still passes through it
  // from B to C.
  const ran = nodes.filter(({ id }) => id !== 'constructor')
  const upstream = Object.fromEntries(
    ran.map((each) => [each.id, canvasUpstreamKeys(nodes, each, () => 'old')]),
  )
  expect([...staleCanvasNodes(nodes, upstream, () => 'old')]).toEqual([])
  expect([...staleCanvasNodes(nodes, upstream, () => 'new')]).toEqual(['B', 'C'])
  // C recorded no sources but now has one that gives a key, so the counts differ.
  expect([...staleCanvasNodes(nodes, { C: {} })]).toEqual(['C'])
})
