import { Position, type Edge, type Node } from '@xyflow/react'
import { isResizableCanvasNodeType } from '#shared/canvas/canvas-node-layout.ts'
import { t } from '../../i18n/translate.ts'
import { defaultNodeSize, nodeSize } from '../model/board-layout.ts'
import type { EditorNode } from '../model/editor-node.ts'
import { nodesById, parentsFirst } from '../model/node-tree.ts'
import type { ConnectionRules, ReferenceLink } from '../rules/connection-rules.ts'
import { readingsOf } from '../rules/connections.ts'
import { nodeTitle } from './node-view-data.ts'
import type { BoardState } from './state/board-session.ts'
import './texts.ts'

/**
 * Above this many nodes only those in sight are drawn. A smaller board draws all, so that Tab reaches every node and
 * a playing video goes on when it is panned away.
 */
const MAX_FULLY_DRAWN = 150

// What the surface is given is cached by what it was made from: the library skips objects that it already knows.
const flowNodes = new WeakMap<EditorNode, Node>()
const references = new WeakMap<EditorNode['data'], ReferenceLink[]>()
const flowEdges = new WeakMap<object, Edge>()

export function drawsOnlyVisible(nodes: readonly unknown[]): boolean {
  return nodes.length > MAX_FULLY_DRAWN
}

export function drawnNodes(state: BoardState): Node[] {
  const drawn = parentsFirst(state.nodes).map(
    (node) => flowNodes.get(node) ?? remember(flowNodes, node, flowNode(node, state)),
  )
  const target = state.picking && nodesById(state.nodes).get(state.picking.nodeId)
  return target ? drawn.map((node) => ({ ...node, ...pickingMark(node.id, target, state) })) : drawn
}

function flowNode(node: EditorNode, state: BoardState): Node {
  const { id, type, position, parentId, width, height, measured, selected, dragging, resizing } = node
  return {
    id,
    type,
    position,
    parentId,
    width,
    height,
    measured,
    selected,
    dragging,
    resizing,
    data: {},
    ariaLabel: nodeTitle(id, state),
    style: isResizableCanvasNodeType(type) ? defaultNodeSize(node) : undefined,
    dragHandle: type === 'group' ? '.canvas-group-heading' : undefined,
    ...(!measured && drawsOnlyVisible(state.nodes) && estimate(node)),
  }
}

/** The library draws a node once to measure it, unless it is told its size and ports. */
function estimate(node: EditorNode): Pick<Node, 'measured' | 'handles'> {
  const { width, height } = nodeSize(node)
  const y = height / 2
  const inputs = [null, 'references', ...Object.keys(readingsOf(node).inputs ?? {})]
  return {
    // Never the true size, so that the first measurement is reported and replaces this.
    measured: { width, height: height + 0.5 },
    handles: [
      { id: 'out', type: 'source', position: Position.Right, x: width, y },
      ...inputs.map((id) => ({ id, type: 'target' as const, position: Position.Left, x: 0, y })),
    ],
  }
}

function pickingMark(id: string, target: EditorNode, state: BoardState) {
  const name = nodeTitle(id, state)
  if (id === target.id) return { className: 'canvas-reference-target', ariaLabel: name }
  if (drawnReferences(target, state.rules).some(({ source }) => source === id)) {
    return {
      className: 'canvas-reference-selected',
      ariaLabel: t('canvasInteraction.removeReference', { name }),
    }
  }
  return state.rules.connection(state, nodesById(state.nodes).get(id)!, target, state.picking?.handle)
    ? { className: 'canvas-reference-candidate', ariaLabel: t('canvasInteraction.selectReference', { name }) }
    : {
        className: 'canvas-reference-unavailable',
        ariaLabel: t('canvasInteraction.unavailableReference', { name }),
      }
}

/** The edges that end at this node. A source that it lists twice has one. */
export function drawnReferences(node: EditorNode, rules: ConnectionRules): ReferenceLink[] {
  return (
    references.get(node.data) ?? remember(references, node.data, [...nodesById(rules.edgesOf(node)).values()])
  )
}

export function drawnEdges({ nodes, edges, selectedEdges, rules }: BoardState): Edge[] {
  return [...edges, ...nodes.flatMap((node) => drawnReferences(node, rules))].map((edge) => {
    const selected = selectedEdges.has(edge.id)
    const known = flowEdges.get(edge)
    if (known?.selected === selected) return known
    return remember(flowEdges, edge, {
      ...edge,
      type: 'reference',
      selected,
      ariaLabel: t('canvasInteraction.connection'),
    })
  })
}

function remember<Key extends object, Value>(cache: WeakMap<Key, Value>, key: Key, value: Value) {
  cache.set(key, value)
  return value
}
