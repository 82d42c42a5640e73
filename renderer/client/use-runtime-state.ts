import { useSyncExternalStore } from 'react'
import { getReadyGeneration, getRuntimeState, subscribeRuntimeState } from './runtime-state.ts'

export function useRuntimeState() {
  return useSyncExternalStore(subscribeRuntimeState, getRuntimeState)
}

/** A reload key for whatever shows data of the local service. */
export function useReadyGeneration() {
  return useSyncExternalStore(subscribeRuntimeState, getReadyGeneration)
}
