/*
 * Times two pure computations on a board with a long chain of nodes: merging two edited copies
 * with their base, and finding stale nodes. `medianTime` runs each of them 31 times on the same
 * objects and takes the median, which is held against the length of a frame.
 */
import { staleCanvasNodes, type CanvasUpstream } from '#shared/canvas/canvas-chains.ts'
import { mergeCanvasDocument } from '#shared/canvas/merge/board-merge.ts'
import type { CanvasBoard } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { longChainBoard } from '../tests/support/canvas/canvas-boards.ts'
import type { Bench } from './run.ts'
import { median } from './support/timing.ts'

const RUNS = 31
const FRAME = 16

/** What the interface computes between two frames, on the largest board. */
const bench: Bench = async () => {
  // Parsed one by one, as they arrive: sides that shared objects would compare by identity.
  const text = JSON.stringify(longChainBoard())
  const [base, local, remote] = [1, 2, 3].map(() => JSON.parse(text)) as [
    CanvasBoard,
    CanvasBoard,
    CanvasBoard,
  ]
  // Both sides change node 1000, but different fields of it, and the remote side also drops an
  // edge. The merge thus has to combine changes within one node.
  local.nodes[1000]!.position.y += 40
  remote.nodes[1000]!.title = 'Knight'
  remote.edges.splice(4000, 1)

  const upstream: Record<string, CanvasUpstream> = {}
  // Each node names the one before it as its source: n5 gets `{ n4: 'asset:a4' }`.
  for (let at = 1; at < base.nodes.length; at++) upstream[`n${at}`] = { [`n${at - 1}`]: `asset:a${at - 1}` }
  // This one older entry has to make n1 and everything after it stale: 1,999 nodes, all but n0.
  upstream.n1 = { n0: 'asset:older' }

  return [
    {
      what: 'Merging a board of 2,000 nodes and 8,000 edges',
      ours: medianTime(() => mergeCanvasDocument(base, local, remote)?.nodes[1000]?.title === 'Knight'),
      limit: FRAME,
    },
    {
      what: 'Finding the stale nodes of a chain of 2,000',
      ours: medianTime(() => staleCanvasNodes(base.nodes, upstream).size === 1999),
      limit: FRAME,
    },
  ]
}
export default bench

function medianTime(givesRightResult: () => boolean) {
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now()
    // A merge that gives nothing fails here too, as its title is then undefined. A quick but wrong
    // result cannot pass as a good time.
    if (!givesRightResult()) throw new Error('The measured function gave a wrong result.')
    return performance.now() - start
  })
  return median(times)
}
