import { useEffect, useEffectEvent, useImperativeHandle, useLayoutEffect, useState } from 'react'
import { useStore } from 'zustand'
import { useShallow } from 'zustand/shallow'
import { useWindowClosing } from '../../shell/window/close-guard.ts'
import { toBoardNode } from '../rules/board-form.ts'
import type { BoardProps } from './board-props.ts'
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
  const [session] = useState(() => new Session(project.id, boardId, inputs))
  useLayoutEffect(() => session.setInputs(inputs, settled))

  const isReady = useStore(session.store, ({ status }) => status === 'ready')
  const isLive = !useWindowClosing() && isReady

  useEffect(() => {
    const loading = new AbortController()
    void session.load(loading.signal)
    return () => loading.abort()
  }, [session])
  useEffect(() => () => session.state.folderQuestion?.answer(), [session])
  useEffect(() => {
    if (!isLive) return
    const stopJobs = followJobs(session)
    return () => {
      stopJobs()
      session.state.groupRun?.abort()
    }
  }, [session, isLive])
  useReports(session, props)
  return { session, isReady, isLive }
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
