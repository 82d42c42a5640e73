import type { AssetCanvasNode } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import type { NodeOutput } from '#shared/media/media-job.ts'
import { readProjectAssets } from '../../projects/asset-registry/index.ts'
import type { NodeAddress } from '../../tools/media-tools/canvas-run.ts'
import { inspectCanvasBoard } from '../canvas-workspace/board-loader.ts'
import { readCanvasIndex } from '../canvas-workspace/files.ts'
import { retryIfBoardChanged, writeCanvasBoard } from '../canvas-workspace/writes.ts'

/** Returns false when the board has no such node, or one of another kind. Its caller holds the canvas lock. */
export function showOutput(workspace: string, at: NodeAddress, output: NodeOutput): Promise<boolean> {
  return retryIfBoardChanged(async () => {
    const stored = await readListedBoard(workspace, at.boardId)
    if (!stored) return false
    const { board } = stored.detail
    const node = board.nodes.find(({ id }) => id === at.nodeId)
    if (!node || node.type !== output.type || (node.type === 'plugin' && node.data.node !== output.kind))
      return false
    const nodes = board.nodes.map((each) => (each === node ? withOutput(node, output) : each))
    await writeCanvasBoard(workspace, { ...board, nodes }, stored)
    return true
  })
}

export async function hasNode(workspace: string, { boardId, nodeId }: NodeAddress): Promise<boolean> {
  const stored = await readListedBoard(workspace, boardId)
  return stored?.detail.board.nodes.some(({ id }) => id === nodeId) ?? false
}

/** The other boards that have a node of this id, as after a cut, a paste there and an undo here. */
export async function boardsWithSameNode(workspace: string, node: NodeAddress): Promise<string[]> {
  const others = (await readCanvasIndex(workspace))?.boards.filter(({ id }) => id !== node.boardId) ?? []
  const found = await Promise.all(
    // A board that can't be read shows no output either.
    others.map(({ id }) => hasNode(workspace, { ...node, boardId: id }).catch(() => false)),
  )
  return others.filter((_, at) => found[at]).map(({ id }) => id)
}

/** Whether the person deleted the file that a run made. */
export async function isDeleted(workspace: string, { data }: NodeOutput): Promise<boolean> {
  return 'assetId' in data && !ownEntry((await readProjectAssets(workspace)).assets, data.assetId)
}

async function readListedBoard(workspace: string, boardId: string) {
  const isListed = (await readCanvasIndex(workspace))?.boards.some(({ id }) => id === boardId)
  return isListed ? inspectCanvasBoard(workspace, boardId) : undefined
}

/** A plugin's node may have given the other kind of output before. */
function withOutput(node: AssetCanvasNode, output: NodeOutput) {
  const earlier = node.type === 'plugin' && { assetId: undefined, text: undefined }
  return { ...node, data: definedOnly({ ...node.data, ...earlier, ...output.data }) } as AssetCanvasNode
}
