import type { CanvasAsset, CanvasMediaRequest } from '#shared/canvas/api.ts'
import { findFreeSpot, snapPosition, UNMEASURED_SIZE, type Box, type Size } from '../model/board-layout.ts'
import type { CanvasCatalogs } from '../model/catalogs.ts'
import { nodeAssetId, type EditorNode } from '../model/editor-node.ts'
import { absoluteNodePosition } from '../model/node-tree.ts'
import { createNewNode } from '../rules/new-node.ts'

const SOURCE_GAP = 60
const MAX_RESULT_COLUMNS = 3
/** Each result's share of the block, with the gap to the next. */
const RESULT_CELL = { width: 480, height: 560 }
const RESULT_GAP = 40
const TEXT_SIZE = { width: 440, height: 300 }
/** The part of a single new picture that the view centres on. */
const PICTURE_SIZE = { width: 440, height: 440 }

/** New nodes, and the part of the board that shows them. */
export interface PlacedNodes {
  nodes: EditorNode[]
  area: Box
}

/** How many nodes an operation adds, as far as that is known before it runs. */
export function expectedNodeCount({ operation, options = {} }: CanvasMediaRequest): number {
  const { selectedFrames, columns = 2, rows = 2 } = options
  if (operation === 'split-image-grid') return selectedFrames?.length ?? columns * rows
  return operation === 'video-frame-strip' ? (selectedFrames?.length ?? 1) : 1
}

export function placeAssets(
  assets: readonly CanvasAsset[],
  board: readonly EditorNode[],
  sourceIds: readonly string[],
): PlacedNodes {
  const columns = Math.min(MAX_RESULT_COLUMNS, assets.length)
  const block = {
    width: columns * RESULT_CELL.width - RESULT_GAP,
    height: Math.ceil(assets.length / columns) * RESULT_CELL.height - RESULT_GAP,
  }
  const { x, y } = freeSpotBeside(board, sourceIds, block)
  const nodes = assets.map(({ id, mediaType }, at): EditorNode => ({
    id: crypto.randomUUID(),
    type: 'asset',
    deletable: true,
    position: {
      x: x + (at % columns) * RESULT_CELL.width,
      y: y + Math.floor(at / columns) * RESULT_CELL.height,
    },
    data: { assetId: id, mediaType },
  }))
  return { nodes, area: { x, y, ...(nodes.length > 1 ? block : PICTURE_SIZE) } }
}

export function placeText(
  text: string,
  board: readonly EditorNode[],
  sourceIds: readonly string[],
  catalogs: CanvasCatalogs,
): PlacedNodes {
  const position = freeSpotBeside(board, sourceIds, TEXT_SIZE)
  const node = createNewNode('text', position, catalogs) as EditorNode<'text'>
  return { nodes: [{ ...node, data: { ...node.data, text } }], area: { ...position, ...TEXT_SIZE } }
}

/** An image node that removes the source's background once the person runs it. */
export function placeBackgroundRemoval(
  source: EditorNode,
  board: readonly EditorNode[],
  catalogs: CanvasCatalogs,
): PlacedNodes {
  const position = snapPosition(findFreeSpot(board, PICTURE_SIZE, pointBeside(source, board)))
  const node = createNewNode('image', position, catalogs) as EditorNode<'image'>
  const { model: _imageModel, ...settings } = node.data
  const [only, ...others] = catalogs.image.backgroundRemovalModels ?? []
  const data: typeof node.data = {
    ...settings,
    ...(only && others.length === 0 && { model: { provider: only.provider, id: only.id } }),
    backgroundRemoval: true,
    prompt: '',
    images: [{ type: 'node', nodeId: source.id }],
  }
  return { nodes: [{ ...node, data }], area: { ...position, ...PICTURE_SIZE } }
}

function freeSpotBeside(board: readonly EditorNode[], sourceIds: readonly string[], size: Size) {
  const source = board.find((node) => sourceIds.includes(nodeAssetId(node) ?? ''))
  return snapPosition(findFreeSpot(board, size, source ? pointBeside(source, board) : { x: 0, y: 0 }))
}

function pointBeside(source: EditorNode, board: readonly EditorNode[]) {
  const { x, y } = absoluteNodePosition(source, board)
  return { x: x + (source.measured?.width ?? UNMEASURED_SIZE.width) + SOURCE_GAP, y }
}
