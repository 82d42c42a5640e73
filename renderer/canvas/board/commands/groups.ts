import { RESIZABLE_CANVAS_NODE_SIZES } from '#shared/canvas/canvas-node-layout.ts'
import { t } from '../../../i18n/translate.ts'
import {
  boundsOf,
  dropTargetGroup,
  growGroupsToChildren,
  MAX_NODE_SIDE,
  nodeBox,
} from '../../model/board-layout.ts'
import type { EditorNode } from '../../model/editor-node.ts'
import {
  ancestorsOf,
  nodesById,
  parentsFirst,
  reparentNode,
  topLevelSelection,
} from '../../model/node-tree.ts'
import '../../texts.ts'
import type { BoardSession } from '../state/board-session.ts'
import '../texts.ts'
import { hasRoomFor, selectedIds, withSelection } from './selection.ts'

const GROUP_PADDING = 28
/** Leaves room for the group's heading. */
const GROUP_PADDING_TOP = 54

/** Those of the two actions that apply to the selection. */
export function groupActions(session: BoardSession) {
  const { nodes } = session.state
  const selected = nodes.filter((node) => node.selected)
  const canGroup = selected.length > 1 && topLevelSelection(nodes, selectedIds(selected)).length > 1
  return {
    onGroup: canGroup ? () => groupSelection(session) : undefined,
    onUngroup: selected.some(({ type }) => type === 'group') ? () => ungroupSelection(session) : undefined,
  }
}

export function groupSelection(session: BoardSession) {
  const { nodes } = session.state
  const members = topLevelSelection(nodes, selectedIds(nodes))
  if (members.length < 2 || !hasRoomFor(session, 1, 'transferError')) return

  const held = boundsOf(members.map((node) => nodeBox(node, nodes)))
  const width = held.width + 2 * GROUP_PADDING
  const height = held.height + GROUP_PADDING_TOP + GROUP_PADDING
  if (Math.max(width, height) > MAX_NODE_SIDE)
    return session.set({ transferError: t('assetCanvas.groupTooLarge') })

  const smallest = RESIZABLE_CANVAS_NODE_SIZES.group
  const parents = new Set(members.map(({ parentId }) => parentId))
  const group = reparentNode<EditorNode>(
    {
      id: crypto.randomUUID(),
      type: 'group',
      position: { x: held.x - GROUP_PADDING, y: held.y - GROUP_PADDING_TOP },
      width: Math.max(width, smallest.width),
      height: Math.max(height, smallest.height),
      data: { name: t('assetCanvas.groupName') },
    },
    parents.size === 1 ? members[0]!.parentId : undefined,
    nodes,
  )
  const all = [...nodes, group]
  const grouped = all.map((node) => (members.includes(node) ? reparentNode(node, group.id, all) : node))
  session.edit({ nodes: parentsFirst(withSelection(grouped, [group.id])), suppressed: new Set() })
}

/** The children of the selected groups stay where they are, and become the selection. */
export function ungroupSelection(session: BoardSession) {
  const { nodes, edges } = session.state
  const removed = selectedIds(nodes.filter(({ type }) => type === 'group'))
  if (removed.size === 0) return

  const remaining = nodes
    .filter(({ id }) => !removed.has(id))
    .map((node) => {
      if (node.parentId === undefined || !removed.has(node.parentId)) return node
      const parent = ancestorsOf(node, nodes).find(({ id }) => !removed.has(id))
      return { ...reparentNode(node, parent?.id, nodes), selected: true }
    })
  session.edit({
    nodes: remaining,
    edges: edges.filter(({ source, target }) => !removed.has(source) && !removed.has(target)),
    suppressed: selectedIds(remaining),
  })
}

/** At the end of a drag: each dragged node joins the group under it, and groups grow to hold their children. */
export function dropIntoGroups(session: BoardSession, dragged: ReadonlySet<string>) {
  const { nodes } = session.state
  const moved = nodesById(
    topLevelSelection(nodes, dragged).map((node) => {
      const parentId = dropTargetGroup(node, nodes, dragged)
      return parentId === node.parentId ? node : reparentNode(node, parentId, nodes)
    }),
  )
  session.set({ nodes: growGroupsToChildren(parentsFirst(nodes.map((node) => moved.get(node.id) ?? node))) })
}
