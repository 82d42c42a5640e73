import { use } from 'react'
import { useStore } from 'zustand'
import type { CanvasNodeVersion } from '#shared/canvas/api.ts'
import { isResizableCanvasNodeType, RESIZABLE_CANVAS_NODE_SIZES } from '#shared/canvas/canvas-node-layout.ts'
import { definedOnly, ownEntry } from '#shared/core/record.ts'
import { jobErrorText } from '../../client/api-error.ts'
import { t } from '../../i18n/translate.ts'
import { BoardNode, BoardSessionContext, type BoardNodeProps } from '../board/board-node.tsx'
import { finishRename } from '../board/commands/nodes.ts'
import { nodeAssetId, type EditorNode } from '../model/editor-node.ts'
import { nodesById } from '../model/node-tree.ts'
import type { NodeDetails } from '../model/node-views.ts'
import type { OpBoardSession } from './op-board-session.ts'
import { withStoredData } from './op-connection-rules.ts'
import './texts.ts'

/** A node whose header also shows its versions, who made the current one, and how its run stands. */
export function OpBoardNode({ id, selected }: BoardNodeProps) {
  const session = use(BoardSessionContext) as OpBoardSession
  const versions = useStore(session.versions, (all) => ownEntry(all, id))
  const adapt: BoardNodeProps['adapt'] = (node, { nodeDetails, resizeRuntime }) => ({
    panelOpen: selected,
    nodeDetails: {
      ...nodeDetails,
      ...versionDetails(session, node, versions),
      status: runStatus(session, node),
      stale: nodeDetails.stale && {},
      rename: nodeDetails.rename && ((title) => setTitle(session, id, title)),
    },
    resizeRuntime: { ...resizeRuntime, reset: () => resetSize(session, node) },
  })
  return <BoardNode id={id} selected={selected} adapt={adapt} />
}

function versionDetails(
  session: OpBoardSession,
  node: EditorNode,
  versions: CanvasNodeVersion[] = [],
): NodeDetails {
  const existing = versions.filter(({ assetId }) => nodesById(session.state.assets).has(assetId))
  const index = existing.findIndex(({ assetId }) => assetId === nodeAssetId(node))
  if (index < 0) return {}
  const show = (at: number) => showAsset(session, node.id, existing[at]!.assetId)
  return {
    byAgent: existing[index]!.by === 'agent',
    versions: existing.length > 1 ? { index, count: existing.length, show } : undefined,
  }
}

/** Changes the stored node, so that no setting that was only fitted for showing is saved with it. */
function showAsset(session: OpBoardSession, id: string, assetId: string) {
  session.changeNode(id, (node) => withStoredData(node, session.state, () => ({ assetId })))
}

function runStatus({ state }: OpBoardSession, { id, type }: EditorNode): NodeDetails['status'] {
  if (type === 'text') return undefined
  if (state.requesting.has(id)) return { label: t('assetCanvas.queued') }
  const job = state.jobs.get(id)
  return job?.status === 'failed'
    ? {
        label: t('assetCanvas.failed'),
        tone: 'danger',
        detail: jobErrorText(job),
      }
    : undefined
}

function setTitle(session: OpBoardSession, id: string, title: string | undefined) {
  finishRename(session, id)
  if (title !== undefined)
    session.changeNode(id, (node) => definedOnly({ ...node, title: title || undefined }))
}

function resetSize(session: OpBoardSession, { id, type }: EditorNode) {
  if (isResizableCanvasNodeType(type))
    session.changeNode(id, (node) => ({ ...node, ...RESIZABLE_CANVAS_NODE_SIZES[type] }))
}
