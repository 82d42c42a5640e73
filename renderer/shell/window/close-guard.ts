import { useEffectEvent, useLayoutEffect, useSyncExternalStore } from 'react'

type Saver = () => unknown

interface CloseGuardSnapshot {
  /** The window is being made ready to close. */
  closing: boolean
  /** Why the last attempt failed. */
  error?: string
}

const savers = new Set<Saver>()
const subscribers = new Set<() => void>()
let snapshot: CloseGuardSnapshot = { closing: false }
let preparing: Promise<void> | undefined

/** The open editors of this window, and whether it is closing. */
export const closeGuardRegistry = {
  register,
  prepare,
  /** Saves every open editor without blocking the window, for example before a build. */
  flush: saveAll,
  cancel,
  getSnapshot: () => snapshot,
  subscribe,
}

function register(saver: Saver): () => void {
  savers.add(saver)
  return () => savers.delete(saver)
}

/** Shows the window as closing and saves. A second call meanwhile returns the same promise. */
function prepare(): Promise<void> {
  if (snapshot.closing && preparing) return preparing
  publish({ closing: true })
  const before = preparing?.catch(() => {})
  const prepared = Promise.resolve(before)
    .then(saveAll)
    .finally(() => {
      if (preparing === prepared) preparing = undefined
    })
  return (preparing = prepared)
}

function cancel(error?: string) {
  publish({ closing: false, error })
}

function subscribe(listener: () => void): () => void {
  subscribers.add(listener)
  return () => subscribers.delete(listener)
}

async function saveAll() {
  const results = await Promise.allSettled([...savers].map(async (save) => save()))
  const failure = results.find((result) => result.status === 'rejected')
  if (failure) throw failure.reason
}

function publish(next: CloseGuardSnapshot) {
  snapshot = next
  for (const subscriber of subscribers) subscriber()
}

/** Saves the calling editor before the window closes. */
export function useCloseGuardSaver(saver: Saver) {
  const latest = useEffectEvent(saver)
  useLayoutEffect(() => closeGuardRegistry.register(() => latest()), [])
}

export function useCloseGuard(): CloseGuardSnapshot {
  return useSyncExternalStore(closeGuardRegistry.subscribe, closeGuardRegistry.getSnapshot)
}

export function useWindowClosing(): boolean {
  return useCloseGuard().closing
}

export function isWindowClosing(): boolean {
  return snapshot.closing
}
