import { isResizableCanvasNodeType } from '#shared/canvas/canvas-node-layout.ts'
import type { CanvasNodeType, CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { definedOnly } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { t } from '../../../i18n/translate.ts'
import {
  clamp,
  GRID_SIZE,
  MAX_NODE_SIDE,
  MIN_NODE_SIZE,
  nodeSize,
  snapPosition,
} from '../../model/board-layout.ts'
import type { EditorNode } from '../../model/editor-node.ts'
import { withDescendants } from '../../model/node-tree.ts'
import { applyRememberedSettings, createNewNode, rememberedNodeSettings } from '../../rules/new-node.ts'
import '../../texts.ts'
import type { BoardSession, BoardState } from '../state/board-session.ts'
import { addNodes, focusSurface, hasRoomFor } from './selection.ts'

export async function addBuiltInNode(session: BoardSession, type: CanvasNodeType, position: CanvasPosition) {
  if (!hasRoomFor(session, 1, 'actionError')) return
  focusSurface(session) // the writing in another field has ended
  const node = await makeNode(session, type, snapPosition(position))
  if (!node) return
  addNodes(session, [node])
  session.set({ typing: node.id })
}

export function addPluginNode(session: BoardSession, definitionId: string, position: CanvasPosition) {
  const isOffered = session.state.catalogs.pluginNodes.some(({ id }) => id === definitionId)
  if (!isOffered || !hasRoomFor(session, 1, 'actionError')) return
  const data = { node: definitionId, params: {}, inputs: {} }
  addNodes(session, [{ id: crypto.randomUUID(), type: 'plugin', position: snapPosition(position), data }])
}

/** The documents and tables that no node of this board shows. */
export function filesOffBoard({ nodes, listedDocuments, tables }: BoardState) {
  const shown = new Set(
    nodes.map(({ type, data }) =>
      type === 'document' ? data.documentId : type === 'table' ? data.tableId : undefined,
    ),
  )
  const listedTables = [...tables.storage.sessions.values()].map(({ local }) => local)
  return [...listedDocuments, ...listedTables].filter(({ id }) => !shown.has(id))
}

/** Shows a file that exists. */
export function addFileNode(
  session: BoardSession,
  file: { type: 'document' | 'table'; id: string },
  point: CanvasPosition,
) {
  if (!hasRoomFor(session, 1, 'actionError')) return
  const envelope = { id: crypto.randomUUID(), position: snapPosition(point) }
  const node: EditorNode =
    file.type === 'document'
      ? { ...envelope, type: 'document', data: { documentId: file.id } }
      : { ...envelope, type: 'table', data: { tableId: file.id } }
  addNodes(session, [node])
}

/** A document or table node gets a new file first; `undefined` when that failed, which the workspace view shows. */
export async function makeNode(
  session: BoardSession,
  type: CanvasNodeType,
  position: CanvasPosition,
): Promise<EditorNode | undefined> {
  const envelope = { id: crypto.randomUUID(), position }
  if (type === 'document') {
    const documentId = await session.state.documents.add()
    return documentId === undefined ? undefined : { ...envelope, type, data: { documentId } }
  }
  if (type === 'table') {
    const tableId = await session.state.tables.add()
    return tableId === undefined ? undefined : { ...envelope, type, data: { tableId } }
  }
  return newNode(session, type, position)
}

/** With the default model, and the settings of the last edited node of its type. */
export function newNode(session: BoardSession, type: CanvasNodeType, position: CanvasPosition): EditorNode {
  const { catalogs } = session.state
  return applyRememberedSettings(
    createNewNode(type, position, catalogs),
    session.remembered.get(type),
    catalogs,
  )
}

/** A change that a node's own view made. */
export function changeNodeData(session: BoardSession, id: string, patch: object) {
  const before = session.node(id)
  if (!before) return
  session.setNodeError(id)
  session.patchData(id, patch)

  const settings = rememberedNodeSettings(session.node(id)!)
  if (settings && !sameJson(settings, rememberedNodeSettings(before)))
    session.remembered.set(before.type, settings)
}

/** Also removes what is nested in them, and every connection to them. */
export function deleteNodes(session: BoardSession, ids: Iterable<string>) {
  const { nodes, edges, rules } = session.state
  const removed = withDescendants(nodes, ids)
  if (removed.size === 0) return
  session.edit({
    nodes: rules.remove(session.state, removed),
    edges: edges.filter(({ source, target }) => !removed.has(source) && !removed.has(target)),
  })
  focusSurface(session)
}

/** Without a name, renaming just ends. */
export function finishRename(session: BoardSession, id: string, name?: string) {
  if (session.state.renaming === id) session.set({ renaming: undefined })
  if (name === undefined) return
  session.changeNode(id, (node) =>
    node.type === 'group' && !node.title
      ? { ...node, data: { name: name || t('assetCanvas.groupName') } }
      : definedOnly({ ...node, title: name || undefined }),
  )
}

const RESIZE_STEP = 2 * GRID_SIZE

/** Moves the lower right corner by steps of the grid. A group keeps the size of what it holds. */
export function resizeNode(session: BoardSession, id: string, steps: { x: number; y: number }) {
  session.changeNode(id, (node) => {
    if (node.type === 'group' || !isResizableCanvasNodeType(node.type)) return node
    const { width, height } = nodeSize(node)
    return {
      ...node,
      width: clamp(width + steps.x * RESIZE_STEP, MIN_NODE_SIZE.width, MAX_NODE_SIDE),
      height: clamp(height + steps.y * RESIZE_STEP, MIN_NODE_SIZE.height, MAX_NODE_SIDE),
    }
  })
}

export function resetNodeSize(session: BoardSession, id: string) {
  session.history.commit()
  session.changeNode(id, (node) =>
    node.type === 'group' ? node : definedOnly({ ...node, width: undefined, height: undefined }),
  )
  session.history.commit()
}
