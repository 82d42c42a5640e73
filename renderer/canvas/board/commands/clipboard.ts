import { canvasNodeAssetIds } from '#shared/canvas/canvas-assets.ts'
import type { AssetCanvasNode, CanvasPosition } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { errorText } from '../../../client/api-error.ts'
import { t } from '../../../i18n/translate.ts'
import { toPngBlob } from '../../../widgets/media/images/gallery-image.ts'
import { getCanvasWorkspace } from '../../client/canvas-requests.ts'
import { nodesById, parentsFirst, reparentNode, withDescendants } from '../../model/node-tree.ts'
import { toEditorNode } from '../../rules/board-form.ts'
import {
  clipboardExtras,
  nodeClipboardPayload,
  rememberCopiedNodes,
  writeNodeClipboard,
  type ClipboardPayload,
} from '../../transfer/node-clipboard.ts'
import { cloneNodesAt } from '../../transfer/node-copies.ts'
import type { BoardSession } from '../state/board-session.ts'
import '../texts.ts'
import { importLibraryAsset } from './imports.ts'
import { readAsset } from './media-files.ts'
import { deleteNodes } from './nodes.ts'
import { addNodes, hasRoomFor } from './selection.ts'

/** These show a file of their project, which another project doesn't have. */
const PROJECT_BOUND_TYPES = ['document', 'table', 'file']

/** The nodes with all that is nested in them. One whose group isn't among them leaves it. */
export function nodesToCopy(session: BoardSession, ids: Iterable<string>): AssetCanvasNode[] {
  const { nodes } = session.board()
  const copied = withDescendants(nodes, ids)
  return parentsFirst(nodes.filter(({ id }) => copied.has(id))).map((node) =>
    node.parentId === undefined || copied.has(node.parentId) ? node : reparentNode(node, undefined, nodes),
  )
}

export function copyNodes(session: BoardSession, ids: Iterable<string>) {
  return writeClipboard(session, { ...payloadOf(session, ids), boardId: session.boardId })
}

export function cutNodes(session: BoardSession, ids: ReadonlySet<string>) {
  void writeClipboard(session, payloadOf(session, ids))
  deleteNodes(session, ids)
}

async function writeClipboard(session: BoardSession, payload: ClipboardPayload) {
  const { text, imageAssetId } = clipboardExtras(payload.nodes) ?? {}
  rememberCopiedNodes(payload)
  try {
    const png = imageAssetId === undefined ? undefined : readAsset(session, imageAssetId).then(toPngBlob)
    if (!(await writeNodeClipboard(payload, { text, png }))) session.report(t('assetCanvas.copyImageFailed'))
  } catch (error) {
    session.report(t('assetCanvas.copyFailed', { error: errorText(error) }))
  }
}

export async function pasteNodes(session: BoardSession, payload: ClipboardPayload, point: CanvasPosition) {
  if (!hasRoomFor(session, payload.nodes.length, 'transferError')) return
  const isForeign = payload.projectId !== session.projectId
  if (isForeign && payload.nodes.some(({ type }) => PROJECT_BOUND_TYPES.includes(type))) {
    return session.set({ transferError: t('assetCanvas.pasteProject') })
  }
  try {
    placeCopies(session, { ...payload, nodes: await withOwnAssets(session, payload) }, point)
  } catch (error) {
    session.set({ transferError: errorText(error) })
  }
}

/** The service refuses a board that names an asset of another project, so such files are copied into this one. */
async function withOwnAssets(session: BoardSession, { projectId, nodes }: ClipboardPayload) {
  const { assets, unavailableAssets } = session.state.documents.store.state.getState().workspace!
  const known = new Set([...assets, ...unavailableAssets].map(({ id }) => id))
  const foreign = canvasNodeAssetIds(nodes).filter((id) => !known.has(id))
  if (foreign.length === 0) return nodes

  const offered = nodesById((await getCanvasWorkspace(projectId))!.assets)
  if (!foreign.every((id) => offered.has(id))) throw new Error(t('assetCanvas.pasteMediaMissing'))
  const ownIds = new Map<unknown, string>()
  for (const id of foreign) {
    ownIds.set(id, (await importLibraryAsset(session, { projectId, path: offered.get(id)!.path })).id)
  }
  const replaced = JSON.stringify(
    nodes,
    (key, value: unknown) => (key === 'assetId' && ownIds.get(value)) || value,
  )
  return JSON.parse(replaced) as AssetCanvasNode[]
}

function placeCopies(session: BoardSession, payload: ClipboardPayload, point: CanvasPosition) {
  if (!hasRoomFor(session, payload.nodes.length, 'transferError')) return
  // A node that was cut or deleted comes back as itself, with what is being made for it. Another board's copy would get
  // that in place of its own output.
  const isCopy = payload.boardId !== undefined && payload.boardId !== session.boardId
  const freeId = (id?: string) =>
    id !== undefined && !isCopy && !session.node(id) ? id : crypto.randomUUID()
  const copies = cloneNodesAt(payload.nodes, payload.edges, point, freeId)
  const { catalogs } = session.state
  addNodes(
    session,
    parentsFirst(copies.nodes).map((node) => toEditorNode(node, catalogs)),
    copies.edges,
  )
  session.set({ transferError: undefined })
}

/** Pastes copies this far right of and below the nodes, and leaves the clipboard alone. */
export function duplicateNodes(session: BoardSession, ids: Iterable<string>, offset: number) {
  const payload = payloadOf(session, ids)
  const places = payload.nodes
    .filter(({ parentId }) => parentId === undefined)
    .map(({ position }) => position)
  if (places.length === 0) return
  placeCopies(session, payload, {
    x: Math.min(...places.map(({ x }) => x)) + offset,
    y: Math.min(...places.map(({ y }) => y)) + offset,
  })
}

function payloadOf(session: BoardSession, ids: Iterable<string>) {
  return nodeClipboardPayload(session.projectId, nodesToCopy(session, ids), session.state.edges)
}
