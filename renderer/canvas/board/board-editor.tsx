import { useEffect } from 'react'
import { createPortal } from 'react-dom'
import { useStore } from 'zustand'
import { startCanvasRefreshLoop } from '../client/canvas-stream.ts'
import type { FlowParts } from './board-flow.tsx'
import { BoardMenus } from './board-menus.tsx'
import { BoardNode, nodeTypesOf } from './board-node.tsx'
import { BoardNotices } from './board-notices.tsx'
import { BoardPane } from './board-pane.tsx'
import type { BoardProps } from './board-props.ts'
import { NodeDragging } from './commands/dragging.ts'
import { followLateOutputs } from './commands/late-outputs.ts'
import { followProjectCover } from './commands/project-cover.ts'
import { SelectionTools } from './selection-tools.tsx'
import { WholeBoardSession } from './state/whole-board-session.ts'
import { useBoardSession } from './use-board-session.ts'

const FLOW: FlowParts = { nodeTypes: nodeTypesOf(BoardNode), Dragging: NodeDragging, Tools: SelectionTools }

export function BoardEditor(props: BoardProps) {
  const { overlay, noticeTarget, expandedDocument } = props
  const { session, isReady } = useWholeBoardSession(props)
  return (
    <BoardPane session={session} flow={FLOW} overlay={overlay} expandedDocument={expandedDocument}>
      <BoardMenus session={session} />
      {isReady && noticeTarget && createPortal(<BoardNotices session={session} />, noticeTarget)}
    </BoardPane>
  )
}

/** Keeps the board in step with the service while it is shown, and saves it on the way out. */
function useWholeBoardSession(props: BoardProps) {
  const { session, isReady, isLive } = useBoardSession(WholeBoardSession, props)
  const isInConflict = useStore(session.store, ({ conflicted, resolving }) => conflicted || resolving)
  const keepsCover = isReady && props.project.type === 'asset-canvas'

  useEffect(() => {
    if (!isReady) return
    const keepDraft = () => session.sync.keepDraft()
    addEventListener('pagehide', keepDraft)
    document.addEventListener('visibilitychange', keepDraft)
    return () => {
      removeEventListener('pagehide', keepDraft)
      document.removeEventListener('visibilitychange', keepDraft)
      session.sync.leave()
    }
  }, [session, isReady])
  useEffect(() => {
    if (isLive && !isInConflict)
      return startCanvasRefreshLoop(session.projectId, 'board', () => session.sync.refresh())
  }, [session, isLive, isInConflict])
  useEffect(() => (isReady ? followLateOutputs(session) : undefined), [session, isReady])
  useEffect(() => (keepsCover ? followProjectCover(session) : undefined), [session, keepsCover])
  return { session, isReady }
}
