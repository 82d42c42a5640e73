import { useEffect, useEffectEvent, useImperativeHandle, useLayoutEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/shallow'
import { t } from '../../i18n/translate.ts'
import { isWindowClosing, useWindowClosing } from '../../shell/window/close-guard.ts'
import { useToast } from '../../ui/overlays/toast.tsx'
import { startCanvasRefreshLoop } from '../client/canvas-stream.ts'
import { toBoardNode } from '../rules/board-form.ts'
import type { BoardProps } from './board-props.ts'
import { resumeTexts } from './commands/generation.ts'
import { followJobs } from './commands/jobs.ts'
import type { BoardInputs, BoardSession } from './state/board-session.ts'
import './texts.ts'
import { useCanvasCatalogs } from './use-canvas-catalogs.ts'

/** Opens an editor's session: loads its board, follows its jobs and reports to the workspace view. */
export function useBoardSession<Session extends BoardSession>(
  Session: new (projectId: string, boardId: string, inputs: BoardInputs) => Session,
  props: BoardProps,
) {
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
  const [session] = useState(
    () => leftSession(Session, project.id, boardId) ?? new Session(project.id, boardId, inputs),
  )
  useLayoutEffect(() => session.setInputs(inputs, settled))

  const isReady = useStore(session.store, ({ status }) => status === 'ready')
  const hasFailed = useStore(session.store, ({ status }) => status === 'error')
  const isLive = !useWindowClosing() && isReady

  useEffect(() => {
    if (session.state.status === 'ready') return // it was left at work
    const loading = new AbortController()
    void session.load(loading.signal)
    return () => loading.abort()
  }, [session])
  useEffect(() => {
    if (!hasFailed) return
    let isFirst = true // the loop also runs at its start
    return startCanvasRefreshLoop(session.projectId, 'board', async () => {
      if (!isFirst) await session.load()
      isFirst = false
    })
  }, [session, hasFailed])
  useEffect(
    () => () => {
      session.state.folderQuestion?.answer()
      session.attach({ flow: undefined }) // it would answer with another viewport from now on
    },
    [session],
  )
  const toast = useToast()
  useEffect(() => {
    if (!isLive) return
    leftSessions.delete(sessionKey(session))
    const stopJobs = followJobs(session)
    resumeTexts(session)
    return () => {
      if (isWindowClosing()) session.state.groupRun?.stop()
      if (session.state.groupRun || session.currentImport) void keepRunning(session, toast).then(stopJobs)
      else stopJobs()
    }
  }, [session, isLive, toast])
  useReports(session, props)
  return { session, isReady, isLive }
}

/** Boards that were left during a group run or an import, until they are shown again or have nothing more to tell. */
const leftSessions = new Map<string, BoardSession>()

const sessionKey = ({ projectId, boardId }: Pick<BoardSession, 'projectId' | 'boardId'>) =>
  `${projectId} ${boardId}`

function leftSession<Session extends BoardSession>(
  Session: new (projectId: string, boardId: string, inputs: BoardInputs) => Session,
  projectId: string,
  boardId: string,
) {
  const left = leftSessions.get(sessionKey({ projectId, boardId }))
  return left instanceof Session ? left : undefined
}

/**
 * Resolves when the group run and the import have ended. Their failures wait for the person's return, and files that an
 * import refuses are named at once: they may still be at hand.
 */
async function keepRunning(session: BoardSession, toast: ReturnType<typeof useToast>) {
  const key = sessionKey(session)
  leftSessions.set(key, session)
  const isLeft = () => leftSessions.get(key) === session
  if (session.currentImport) {
    await session.currentImport
    const { transferError: description } = session.state
    const title = t('assetCanvas.transferFailed')
    if (description && isLeft()) toast({ title, description, tone: 'warning', stays: true })
  }
  if (session.state.groupRun) await groupRunEnd(session)
  const { actionError, transferError } = session.state
  if (actionError === undefined && transferError === undefined && isLeft()) leftSessions.delete(key)
}

function groupRunEnd({ store }: BoardSession) {
  return new Promise<void>((resolve) => {
    const unsubscribe = store.subscribe(({ groupRun }) => {
      if (groupRun) return
      unsubscribe()
      resolve()
    })
  })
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
