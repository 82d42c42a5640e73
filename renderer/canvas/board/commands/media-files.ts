import { MAX_ASSET_CANVAS_NODES } from '#shared/canvas/canvas-limits.ts'
import { errorText } from '../../../client/api-error.ts'
import { getProjectFileBlob } from '../../../client/requests/project-files.ts'
import { t } from '../../../i18n/translate.ts'
import { downloadBlob, downloadFileName } from '../../../widgets/media/media-assets.ts'
import { trimmedVideoFile } from '../../../widgets/media/video-trim/trim.ts'
import { nodeBox, placeBelowOverlaps, snapPosition } from '../../model/board-layout.ts'
import { nodeAssetId, type EditorNode } from '../../model/editor-node.ts'
import { nodesById } from '../../model/node-tree.ts'
import '../../texts.ts'
import type { BoardSession } from '../state/board-session.ts'
import '../texts.ts'
import { assetNode, uploadAsset } from './imports.ts'
import { addNodes } from './selection.ts'

const MEDIA_NODE_SIZE = { width: 440, height: 520 }
const SOURCE_GAP = 60

export async function readAsset(session: BoardSession, assetId: string | undefined): Promise<Blob> {
  return getProjectFileBlob(session.projectId, requireAsset(session, assetId).path)
}

/** The name under which a node's asset is downloaded. */
export function downloadName(session: BoardSession, node: EditorNode): string {
  const asset = findAsset(session, nodeAssetId(node))
  const typeName = node.type.charAt(0).toUpperCase() + node.type.slice(1)
  return downloadFileName(node.title, asset?.name ?? typeName, asset?.contentType)
}

export async function downloadNodeAsset(session: BoardSession, node: EditorNode) {
  try {
    downloadBlob(await readAsset(session, nodeAssetId(node)), downloadName(session, node))
  } catch (error) {
    session.report(t('assetCanvas.downloadFailed', { error: errorText(error) }))
  }
}

export function sendToProject(session: BoardSession, node: EditorNode) {
  session.set({ viewing: undefined })
  try {
    const { path, name } = requireAsset(session, nodeAssetId(node))
    session.set({ sending: { from: { projectId: session.projectId, path }, name } })
  } catch (error) {
    session.report(t('assetCanvas.sendFailed', { error: errorText(error) }))
  }
}

/** Puts the trimmed video beside its source. A failure goes back to the trimmer. */
export async function saveTrimmedVideo(session: BoardSession, source: EditorNode, video: Blob) {
  const { file, mediaType } = trimmedVideoFile(
    video,
    findAsset(session, nodeAssetId(source))?.name ?? 'video',
  )
  const asset = await uploadAsset(session, file, mediaType)
  const { nodes } = session.state
  if (nodes.length >= MAX_ASSET_CANVAS_NODES) throw new Error(t('assetCanvas.canvasFull'))

  const { x, y, width } = nodeBox(source, nodes, MEDIA_NODE_SIZE)
  const obstacles = nodes.map((node) => nodeBox(node, nodes, MEDIA_NODE_SIZE))
  const position = placeBelowOverlaps(
    snapPosition({ x: x + width + SOURCE_GAP, y }),
    MEDIA_NODE_SIZE,
    obstacles,
  )
  addNodes(session, [assetNode(asset, position)])
  session.set({ viewing: undefined })
}

function findAsset(session: BoardSession, assetId: string | undefined) {
  return assetId === undefined ? undefined : nodesById(session.state.assets).get(assetId)
}

function requireAsset(session: BoardSession, assetId: string | undefined) {
  const asset = findAsset(session, assetId)
  if (!asset) throw new Error(t('assetCanvas.assetFileUnavailable'))
  return asset
}
