import { useEffect, useState } from 'react'

const kept = new Map<string, unknown>()

/** State that is there again when its component comes back, until the window closes. */
export function useKeptState<Value>(key: string, initial: Value) {
  const state = useState(() => keptValue(key, initial))
  const [value] = state
  useEffect(() => keep(key, value), [key, value])
  return state
}

/** For what changes too often for a state, such as how far something is scrolled. */
export function keptValue<Value>(key: string, initial: Value): Value {
  return kept.has(key) ? (kept.get(key) as Value) : initial
}

export function keep(key: string, value: unknown) {
  kept.set(key, value)
}
