import { useEffect, useRef } from 'react'
import type { CommandItem } from '../../ui/overlays/command-list.tsx'

type CommandProvider = () => CommandItem[]

const providers = new Set<CommandProvider>()
const listeners = new Set<() => void>()
let version = 0

/** Adds a page's commands to the palette while the page is shown. */
export function useCommandMenuItems(provider: CommandProvider) {
  // Not an effect event: the palette calls providers while it renders, which React forbids for those.
  const latest = useRef(provider)
  useEffect(() => {
    latest.current = provider
  })
  useEffect(() => {
    const registered = () => latest.current()
    providers.add(registered)
    notify()
    return () => {
      providers.delete(registered)
      notify()
    }
  }, [])
}

export function providedCommands(): CommandItem[] {
  return [...providers].flatMap((provide) => provide())
}

/** Changes whenever a provider is added or removed. */
export function providersVersion(): number {
  return version
}

export function onProvidersChanged(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

function notify() {
  version += 1
  for (const listener of listeners) listener()
}
