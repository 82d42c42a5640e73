import type { CanvasAsset, CanvasMediaRequest } from '#shared/canvas/api.ts'
import type { MediaKind } from '#shared/media/media-files.ts'
import { nodeAssetId, type EditorNode } from '../model/editor-node.ts'

export type MediaOperation = CanvasMediaRequest['operation'] | 'remove-image-background'

export interface MediaSelection {
  kind: 'image' | 'video' | 'audio'
  /** In the board's order; never empty. */
  nodes: EditorNode[]
  isGif: boolean
}

export interface ViewerAsset {
  nodeId: string
  assetId: string
  mediaType: Exclude<MediaKind, 'audio'>
}

/** Nothing when no media is selected, or media of several kinds. */
export function mediaSelection(
  selected: readonly EditorNode[],
  assets: readonly CanvasAsset[],
): MediaSelection | undefined {
  const nodes = selected.filter((node) => ![undefined, 'model'].includes(shownMediaKind(node)))
  const [first] = nodes
  const kind = first && shownMediaKind(first)
  if (!kind || kind === 'model' || nodes.some((node) => shownMediaKind(node) !== kind)) return undefined
  if (nodes.length > 1) return kind === 'audio' ? undefined : { kind, nodes, isGif: false }
  const asset = assets.find(({ id }) => id === nodeAssetId(first))
  return { kind, nodes, isGif: asset?.contentType === 'image/gif' }
}

/** What the asset viewer shows of a node. Sounds play in their node and have no viewer. */
export function mediaNodeAsset(node: EditorNode): ViewerAsset | undefined {
  const mediaType = shownMediaKind(node)
  if (!mediaType || mediaType === 'audio') return undefined
  return { nodeId: node.id, assetId: nodeAssetId(node)!, mediaType }
}

function shownMediaKind(node: EditorNode): MediaKind | undefined {
  if (!nodeAssetId(node)) return undefined
  if (node.type === 'asset') return node.data.mediaType
  if (node.type === 'model-3d' || node.type === 'animate-3d') return 'model'
  return node.type === 'image' || node.type === 'video' || node.type === 'audio' ? node.type : undefined
}
