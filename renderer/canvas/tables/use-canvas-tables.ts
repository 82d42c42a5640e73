import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { isWindowClosing, useWindowClosing } from '../../shell/window/close-guard.ts'
import { startCanvasRefreshLoop } from '../client/canvas-stream.ts'
import { keptStores } from '../client/kept-stores.ts'
import type { TableActions } from '../model/workspace-actions.ts'
import { isDirty } from './table-session.ts'
import { CanvasTableStore, type TableListing } from './table-store.ts'

const AUTOSAVE_DELAY = 600
const READ_RETRY_DELAY = 3000

/** What a board's table views get. They subscribe to the store themselves, so typing needn't change this. */
export type TablesContext = TableActions & { storage: CanvasTableStore }

const storeOf = keptStores((projectId) => new CanvasTableStore(projectId))

/** The project's table store, kept in step with the listing. The caller renders again on each of its changes. */
export function useCanvasTables(projectId: string, listing: TableListing | undefined): CanvasTableStore {
  const store = useMemo(() => storeOf(projectId), [projectId])
  const changes = useSyncExternalStore(store.subscribe, () => store.changes)
  const closing = useWindowClosing()
  const { tables, tableIssues } = listing ?? {}

  useEffect(() => store.show(), [store])
  useEffect(() => {
    if (tables && tableIssues && !closing) void store.sync({ tables, tableIssues })
  }, [store, tables, tableIssues, closing])
  useEffect(() => {
    if (!store.readFailed || !tables || !tableIssues || closing) return
    return later(READ_RETRY_DELAY, () => store.sync({ tables, tableIssues }))
  }, [store, changes, tables, tableIssues, closing])
  useEffect(() => {
    if (store.saving || store.error !== undefined || closing) return
    const sessions = [...store.sessions.values()]
    if (sessions.some((session) => !session.conflict && session.issue === undefined && isDirty(session)))
      return later(AUTOSAVE_DELAY, () => store.flush())
  }, [store, changes, closing])
  // Who leaves the project ends the wait above.
  useEffect(
    () => () => {
      if (!isWindowClosing()) store.flush().catch(() => {}) // the store keeps the failure
    },
    [store],
  )
  useEffect(() => {
    // The service may be back.
    if (store.error !== undefined && !closing)
      return startCanvasRefreshLoop(projectId, 'workspace', () => store.flush())
  }, [store, projectId, store.error, closing])
  useEffect(() => {
    // Also fired when the page is reloaded or closed.
    document.addEventListener('visibilitychange', store.writeDrafts)
    return () => document.removeEventListener('visibilitychange', store.writeDrafts)
  }, [store])
  return store
}

export function useTableSession(store: CanvasTableStore, tableId: string) {
  return useSyncExternalStore(store.subscribe, () => store.sessions.get(tableId))
}

/** A failure of `work` shows in the store. */
function later(delay: number, work: () => Promise<void>) {
  const timer = setTimeout(() => {
    if (!isWindowClosing()) work().catch(() => {})
  }, delay)
  return () => clearTimeout(timer)
}
