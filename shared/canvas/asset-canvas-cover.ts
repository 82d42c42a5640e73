/*
 * Picks a board's cover by walking its nodes from last to first until one holds the asset of an
 * image or a video.
 */
import type { CanvasFileNode } from './schemas/asset-canvas-schema.ts'

export interface AssetCanvasCoverSource {
  assetId: string
  mediaType: 'image' | 'video'
}

/** The last image or video on the board. */
export function findAssetCanvasCoverSource(board: {
  nodes: readonly CanvasFileNode[]
}): AssetCanvasCoverSource | undefined {
  for (const { type, data } of board.nodes.toReversed()) {
    // An asset node tells its medium in its data, the others by their type.
    const mediaType = type === 'asset' ? data.mediaType : type
    const assetId = 'assetId' in data ? data.assetId : undefined
    if (assetId && (mediaType === 'image' || mediaType === 'video')) return { assetId, mediaType }
  }
  return undefined
}
