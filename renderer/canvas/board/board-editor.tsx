import { useEffect, useEffectEvent, useImperativeHandle, useLayoutEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/shallow'
import { t } from '../../i18n/translate.ts'
import { useWindowClosing } from '../../shell/window/close-guard.ts'
import { AlertIcon, CursorIcon, ImportIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { EmptyState } from '../../ui/kit/messages.tsx'
import { LoadingState, Spinner } from '../../ui/kit/waiting.tsx'
import { startCanvasRefreshLoop } from '../client/canvas-stream.ts'
import { viewTransition } from '../flow/viewport.ts'
import { toBoardNode } from '../rules/board-form.ts'
import { BoardDialogs } from './board-dialogs.tsx'
import './board-editor.css'
import { BoardFlow } from './board-flow.tsx'
import { BoardMenus } from './board-menus.tsx'
import { BoardNotices } from './board-notices.tsx'
import type { BoardProps } from './board-props.ts'
import { canPickReferences, endPicking } from './commands/connections.ts'
import { followJobs } from './commands/jobs.ts'
import { followProjectCover } from './commands/project-cover.ts'
import { drawnReferences } from './drawn-board.ts'
import { BoardSession, type BoardInputs } from './state/board-session.ts'
import './texts.ts'
import { useBoardInput } from './use-board-input.ts'
import { useCanvasCatalogs } from './use-canvas-catalogs.ts'

export function BoardEditor(props: BoardProps) {
  const { overlay, noticeTarget, expandedDocument } = props
  const session = useBoardSession(props)
  useReports(session, props)
  const [status, loadError, resolving, importing, pickingFor, isSingleSelection] = useStore(
    session.store,
    useShallow(
      (state) =>
        [
          state.status,
          state.loadError,
          state.resolving,
          state.importing,
          state.picking?.nodeId,
          state.nodes.filter(({ selected }) => selected).length === 1,
        ] as const,
    ),
  )
  const [surface, setSurface] = useState<HTMLElement | null>(null)
  useLayoutEffect(() => session.attach({ surface: surface ?? undefined }), [session, surface])
  const dropping = useBoardInput(session, surface)

  return (
    <div className="canvas-pane">
      <div
        ref={setSurface}
        className={classes(
          'canvas-surface',
          isSingleSelection && 'has-single-selection',
          dropping && 'is-file-drop-active',
        )}
        role="group"
        aria-label={t('canvas.boardSurface')}
        aria-busy={resolving}
        inert={resolving}
        // The board's shortcuts act while it has the focus.
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex
        tabIndex={0}
      >
        {overlay}
        {pickingFor !== undefined && <ReferenceBanner session={session} targetId={pickingFor} />}
        {dropping && (
          <div className="canvas-drop-overlay">
            <span className="canvas-banner">
              <ImportIcon />
              {t('assetCanvas.dropFiles')}
            </span>
          </div>
        )}
        {importing && !dropping && (
          <div className="canvas-banner" role="status">
            <Spinner />
            {t('assetCanvas.importing')}
          </div>
        )}
        {status === 'loading' && <LoadingState label={t('assetCanvas.loading')} />}
        {status === 'error' && (
          <EmptyState
            fill
            tone="error"
            icon={<AlertIcon />}
            title={t('assetCanvas.loadFailed')}
            description={loadError}
            action={
              <Button variant="primary" onClick={() => session.load()}>
                {t('assetCanvas.reload')}
              </Button>
            }
          />
        )}
        {status === 'ready' && <BoardFlow session={session} />}
      </div>
      <BoardMenus session={session} />
      <BoardDialogs session={session} expandedDocument={expandedDocument} />
      {status === 'ready' && noticeTarget && createPortal(<BoardNotices session={session} />, noticeTarget)}
    </div>
  )
}

/** Loads the board, keeps it in step with the service while it is shown, and saves it on the way out. */
function useBoardSession(props: BoardProps) {
  const { project, boardId, documents, tables, assets, onAssetsAdded, flushContent, onSaveStyleSkill } = props
  const { catalogs, settled } = useCanvasCatalogs(project)
  const inputs: BoardInputs = {
    documents,
    tables,
    assets,
    catalogs,
    onAssetsAdded,
    flushContent,
    onSaveStyleSkill,
    listedDocuments: useStore(documents.store.state, ({ workspace }) => workspace!.documents),
    documentGenerations: useStore(documents.store.state, ({ generations }) => generations),
  }
  const [session] = useState(() => new BoardSession(project.id, boardId, inputs))
  useLayoutEffect(() => session.setInputs(inputs, settled))

  const isReady = useStore(session.store, ({ status }) => status === 'ready')
  const isLive = !useWindowClosing() && isReady
  const isInConflict = useStore(session.store, ({ conflicted, resolving }) => conflicted || resolving)
  const keepsCover = isReady && project.type === 'asset-canvas'

  useEffect(() => {
    const loading = new AbortController()
    void session.load(loading.signal)
    return () => loading.abort()
  }, [session])
  useEffect(() => {
    if (!isReady) return
    const keepDraft = () => session.sync.keepDraft()
    addEventListener('pagehide', keepDraft)
    document.addEventListener('visibilitychange', keepDraft)
    return () => {
      removeEventListener('pagehide', keepDraft)
      document.removeEventListener('visibilitychange', keepDraft)
      session.state.folderQuestion?.answer()
      session.sync.leave()
    }
  }, [session, isReady])
  useEffect(() => {
    if (!isLive) return
    const stopJobs = followJobs(session)
    return () => {
      stopJobs()
      session.state.groupRun?.abort()
    }
  }, [session, isLive])
  useEffect(() => {
    if (isLive && !isInConflict)
      return startCanvasRefreshLoop(session.projectId, 'board', () => session.sync.refresh())
  }, [session, isLive, isInConflict])
  useEffect(() => (keepsCover ? followProjectCover(session) : undefined), [session, keepsCover])
  return session
}

/** What the workspace view is told, and can ask for. */
function useReports(session: BoardSession, { ref, onStatusChange, onSelectionChange }: BoardProps) {
  useImperativeHandle(ref, () => ({ flush: () => session.flush(), refresh: () => session.sync.refresh() }), [
    session,
  ])

  const status = useStore(
    session.store,
    useShallow(({ syncFailed, saveError }) => ({ syncFailed, saveFailed: saveError !== undefined })),
  )
  useEffect(() => onStatusChange(status), [status, onStatusChange])

  // Positions are left out: a drag must not report on every frame.
  const selection = useStore(
    session.store,
    useShallow(({ nodes }) => nodes.flatMap(({ selected, data, title }) => (selected ? [data, title] : []))),
  )
  const report = useEffectEvent(() =>
    onSelectionChange(
      session.state.nodes.filter(({ selected }) => selected).map((node) => toBoardNode(node)),
    ),
  )
  useEffect(() => report(), [selection])
}

function ReferenceBanner({ session, targetId }: { session: BoardSession; targetId: string }) {
  const count = useStore(session.store, () => {
    const target = session.node(targetId)
    return new Set(target && drawnReferences(target).map(({ source }) => source)).size
  })
  const canGoOn = useStore(session.store, () => canPickReferences(session, targetId))
  useEffect(() => {
    if (!canGoOn) session.set({ picking: undefined })
  }, [session, canGoOn])

  const showTarget = () =>
    session.flow?.fitView({ nodes: [{ id: targetId }], maxZoom: 1, padding: '17%', ...viewTransition() })
  return (
    <section
      className="canvas-banner canvas-reference-banner"
      aria-label={t('canvasInteraction.referenceMode')}
    >
      <CursorIcon />
      <strong role="status">{t('canvasInteraction.referenceMode')}</strong>
      <span>{t('canvasInteraction.referenceModeHint', { count })}</span>
      <Button size="sm" variant="ghost" onClick={showTarget}>
        {t('canvasInteraction.returnToNode')}
      </Button>
      <Button size="sm" variant="primary" onClick={() => endPicking(session)}>
        {t('common.done')}
      </Button>
    </section>
  )
}
