import {
  canvasChainHasCycle,
  canvasChainRuns,
  canvasChainTextStep,
  canvasDownstream,
  canvasNodeRuns,
} from '#shared/canvas/canvas-chains.ts'
import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'

/** How many nodes of a group run generate at the same time. */
export const GROUP_RUN_CONCURRENCY = 3

export function canRegenerateFrom(nodes: readonly AssetCanvasNode[], id: string): boolean {
  return canvasChainRuns(nodes, id) > 0 && isRunnableChain(nodes, id)
}

export function canBatchFrom(nodes: readonly AssetCanvasNode[], id: string): boolean {
  const start = nodes.find((node) => node.id === id)
  if (!start || !shownImageAssetId(start)) return false
  return canvasDownstream(nodes, id).some(canvasNodeRuns) && isRunnableChain(nodes, id)
}

/** The picture of an image node, or of an asset node that shows one. */
export function shownImageAssetId({ type, data }: AssetCanvasNode): string | undefined {
  return type === 'image' || (type === 'asset' && data.mediaType === 'image') ? data.assetId : undefined
}

function isRunnableChain(nodes: readonly AssetCanvasNode[], id: string) {
  return !canvasChainTextStep(nodes, id) && !canvasChainHasCycle(nodes, id)
}
