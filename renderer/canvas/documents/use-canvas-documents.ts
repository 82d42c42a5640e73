import { useEffect, useMemo } from 'react'
import { useStore } from 'zustand'
import { isWindowClosing, useWindowClosing } from '../../shell/window/close-guard.ts'
import { startCanvasRefreshLoop } from '../client/canvas-stream.ts'
import { keptStores } from '../client/kept-stores.ts'
import type { DocumentActions } from '../model/workspace-actions.ts'
import { CanvasDocumentStore, type DocumentState } from './document-store.ts'

const AUTOSAVE_DELAY = 600
const SAVE_RETRY_INTERVAL = 3000

/** The store's state and operations in one object, which changes with the state. */
export type CanvasDocuments = DocumentState &
  Omit<CanvasDocumentStore, 'state'> & { store: CanvasDocumentStore }

/** What a board's document views get. They subscribe to the store themselves, so typing needn't change this. */
export type DocumentsContext = DocumentActions & { store: CanvasDocumentStore }

const storeOf = keptStores((projectId) => new CanvasDocumentStore(projectId))

/** Without `follow` nothing is loaded until `refresh` asks for it, and a failed save isn't retried. */
export function useCanvasDocuments(projectId: string, follow = true): CanvasDocuments {
  const store = useMemo(() => storeOf(projectId), [projectId])
  const documents = useDocuments(store)
  const { workspace, conflict, error } = documents
  const canSave = !useWindowClosing() && workspace !== undefined && !conflict
  const shouldRetry = canSave && follow && error !== undefined

  useEffect(() => store.show(), [store])
  useEffect(
    () => (follow ? startCanvasRefreshLoop(projectId, 'workspace', store.follow) : undefined),
    [projectId, store, follow],
  )
  useEffect(() => {
    if (!canSave || !workspace) return
    const timer = setTimeout(() => saveQuietly(store), AUTOSAVE_DELAY)
    return () => clearTimeout(timer)
  }, [store, canSave, workspace])
  // Who leaves the project ends the wait above.
  useEffect(
    () => () => {
      if (!store.state.getState().conflict) saveQuietly(store)
    },
    [store],
  )
  useEffect(() => {
    if (!shouldRetry) return
    const timer = setInterval(() => {
      if (!document.hidden && !store.state.getState().saving) saveQuietly(store)
    }, SAVE_RETRY_INTERVAL)
    return () => clearInterval(timer)
  }, [store, shouldRetry])

  return documents
}

export function useDocuments(store: CanvasDocumentStore): CanvasDocuments {
  const state = useStore(store.state)
  // The store's operations are its own, bound members.
  // oxlint-disable-next-line typescript/no-misused-spread
  return useMemo(() => ({ ...store, ...state, store }), [store, state])
}

export function useListedDocument(store: CanvasDocumentStore, documentId: string) {
  return useStore(store.state, ({ workspace }) => workspace?.documents.find(({ id }) => id === documentId))
}

/** A failure shows as the store's `error`. */
function saveQuietly(store: CanvasDocumentStore) {
  if (!isWindowClosing()) store.flush().catch(() => {})
}
