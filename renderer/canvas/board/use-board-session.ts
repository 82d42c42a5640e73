import { useEffect, useEffectEvent, useImperativeHandle, useLayoutEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/shallow'
import { isWindowClosing, useWindowClosing } from '../../shell/window/close-guard.ts'
import { startCanvasRefreshLoop } from '../client/canvas-stream.ts'
import { toBoardNode } from '../rules/board-form.ts'
import type { BoardProps } from './board-props.ts'
import { resumeTexts } from './commands/generation.ts'
import { followJobs } from './commands/jobs.ts'
import type { BoardInputs, BoardSession } from './state/board-session.ts'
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
    if (session.state.status === 'ready') return // it was left during a group run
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
  useEffect(() => {
    if (!isLive) return
    leftSessions.delete(sessionKey(session))
    const stopJobs = followJobs(session)
    resumeTexts(session)
    return () => {
      if (isWindowClosing()) session.state.groupRun?.stop()
      if (session.state.groupRun) void keepRunning(session).then(stopJobs)
      else stopJobs()
    }
  }, [session, isLive])
  useReports(session, props)
  return { session, isReady, isLive }
}

/** Boards that were left while a group runs, until they are shown again or have nothing more to tell. */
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

/** Resolves when the group run has ended. Its failures wait for the person's return. */
async function keepRunning(session: BoardSession) {
  const key = sessionKey(session)
  leftSessions.set(key, session)
  await new Promise<void>((resolve) => {
    const unsubscribe = session.store.subscribe(({ groupRun }) => {
      if (groupRun) return
      unsubscribe()
      resolve()
    })
  })
  if (session.state.actionError === undefined && leftSessions.get(key) === session) leftSessions.delete(key)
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
