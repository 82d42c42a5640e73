import { useEffect } from 'react'
import { createPortal } from 'react-dom'
import { t } from '../../i18n/translate.ts'
import { useToast } from '../../ui/overlays/toast.tsx'
import type { FlowParts } from '../board/board-flow.tsx'
import { BoardMenus } from '../board/board-menus.tsx'
import { nodeTypesOf } from '../board/board-node.tsx'
import { SaveFailedNotice } from '../board/board-notices.tsx'
import { BoardPane } from '../board/board-pane.tsx'
import type { BoardProps } from '../board/board-props.ts'
import { duplicateNodes } from '../board/commands/clipboard.ts'
import '../board/texts.ts'
import { COPY_OFFSET } from '../board/use-board-input.ts'
import { useBoardSession } from '../board/use-board-session.ts'
import { startCanvasRefreshLoop } from '../client/canvas-stream.ts'
import { ADD_NODE_CATALOG, isCatalogAction } from '../menus/add-node-catalog.tsx'
import type { EditorNode } from '../model/editor-node.ts'
import '../texts.ts'
import { OpBoardNode } from './op-board-node.tsx'
import { OpBoardSession } from './op-board-session.ts'
import { OpBoardTools } from './op-board-tools.tsx'
import { OpNodeDragging } from './op-dragging.ts'

const FLOW: FlowParts = { nodeTypes: nodeTypesOf(OpBoardNode), Dragging: OpNodeDragging, Tools: OpBoardTools }
const PORT_ITEMS = ADD_NODE_CATALOG.flatMap((item) => (isCatalogAction(item) ? [item] : item.children))

export function OpBoardHost(props: BoardProps) {
  const { overlay, noticeTarget, expandedDocument } = props
  const { session, isReady, isLive } = useBoardSession(OpBoardSession, props)
  useEffect(() => (isReady ? session.follow() : undefined), [session, isReady])
  useEffect(() => {
    if (isLive) return startCanvasRefreshLoop(session.projectId, 'board', session.sync.refresh)
  }, [session, isLive])
  useSettleOnBlur(session)
  useFailureToasts(session)

  const entries = ({ id }: EditorNode) => ({
    canView: false,
    canDownload: false,
    canSendToProject: false,
    onRegenerate: undefined,
    onBatch: undefined,
    onSaveStyleSkill: undefined,
    onDuplicate: () => duplicateNodes(session, [id], COPY_OFFSET),
  })
  return (
    <BoardPane session={session} flow={FLOW} overlay={overlay} expandedDocument={expandedDocument}>
      <BoardMenus session={session} portItems={PORT_ITEMS} entries={entries} />
      {noticeTarget && createPortal(<SaveFailedNotice session={session} />, noticeTarget)}
    </BoardPane>
  )
}

/** Leaving a field sends what was typed into it, and ends its undo step. */
function useSettleOnBlur(session: OpBoardSession) {
  useEffect(() => {
    const settle = () => session.history.commit()
    document.addEventListener('focusout', settle)
    return () => document.removeEventListener('focusout', settle)
  }, [session])
}

function useFailureToasts(session: OpBoardSession) {
  const toast = useToast()
  useEffect(
    () =>
      session.store.subscribe(({ actionError, transferError }) => {
        const description = actionError ?? transferError
        if (description === undefined) return
        session.set({ actionError: undefined, transferError: undefined })
        const title = t(actionError === undefined ? 'assetCanvas.transferFailed' : 'canvas.actionFailed')
        toast({ title, description, tone: 'danger' })
      }),
    [session, toast],
  )
}
