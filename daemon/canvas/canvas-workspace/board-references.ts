import { canvasNodeAssetIds } from '#shared/canvas/canvas-assets.ts'
import type { CanvasBoardFile } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import { CanvasError } from '../../projects/canvas-files.ts'
import { requireCanvasAssets } from '../canvas-assets.ts'
import { readCanvasIndex } from './files.ts'

type Listed = readonly { id: string }[]

/**
 * Refuses a board that newly names a table, document or asset that doesn't exist. What the stored board names already
 * stays allowed, so that losing a file never locks a board.
 */
export async function requireBoardReferences(
  workspace: string,
  board: CanvasBoardFile,
  { stored, newDocuments }: { stored: CanvasBoardFile; newDocuments: Listed },
): Promise<void> {
  const { tables = [], documents = [] } = (await readCanvasIndex(workspace)) ?? {}
  if (!allKnown(tableIds(board), tableIds(stored), tables))
    throw new CanvasError('Table reference not found', 404)
  if (!allKnown(documentIds(board), documentIds(stored), [...documents, ...newDocuments]))
    throw new CanvasError('Document reference not found', 404)
  const registry = await readProjectAssets(workspace)
  requireCanvasAssets(registry, canvasNodeAssetIds(board.nodes), canvasNodeAssetIds(stored.nodes))
}

function allKnown(ids: string[], inUse: string[], listed: Listed) {
  return new Set(ids).isSubsetOf(new Set([...inUse, ...listed.map(({ id }) => id)]))
}

function tableIds({ nodes }: CanvasBoardFile) {
  return nodes.filter((node) => node.type === 'table').map(({ data }) => data.tableId)
}

function documentIds({ nodes }: CanvasBoardFile) {
  return nodes.filter((node) => node.type === 'document').map(({ data }) => data.documentId)
}
