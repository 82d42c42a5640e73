import type { CanvasGenerationJob } from '#shared/media/media-job.ts'
import { nodeAssetId } from '../../model/editor-node.ts'
import type { WholeBoardSession } from '../state/whole-board-session.ts'
import { takeUpTexts } from './generation.ts'

/**
 * Puts what was generated for a deleted node onto it when it comes back. The service does so only when it found no node
 * to save it on, and the deletion may have reached it a moment later. Returns the function that stops it.
 */
export function followLateOutputs(session: WholeBoardSession): () => void {
  /** The jobs whose node was gone while they ran. */
  const orphaned = new Set<string>()

  const check = () => {
    for (const [nodeId, job] of session.state.jobs) {
      const node = session.node(nodeId)
      if (!node && job.status === 'running') orphaned.add(job.id)
      if (!node || job.status === 'running' || !orphaned.delete(job.id)) continue
      const assetId = outputAssetId(job)
      if (assetId !== undefined && assetId !== nodeAssetId(node)) showOutput(session, nodeId, assetId)
    }
  }
  return session.store.subscribe((state, before) => {
    if (state.jobs !== before.jobs || state.nodes !== before.nodes) check()
    if (state.nodes !== before.nodes) takeUpTexts(session, before.nodes)
  })
}

function outputAssetId({ status, run }: CanvasGenerationJob) {
  return status === 'succeeded' ? run?.files[0]?.assetId : undefined
}

/** As a change of the service's, which undo leaves alone. */
function showOutput(session: WholeBoardSession, nodeId: string, assetId: string) {
  const board = session.board()
  const nodes = board.nodes.map((node) =>
    node.id === nodeId ? ({ ...node, data: { ...node.data, assetId } } as typeof node) : node,
  )
  session.mergeIn({ ...board, nodes })
}
