const listeners = new Set<(removedPlugin?: string) => void>()

/** Calls the listener after this window has added, updated, switched or removed a plugin, or heard that its project's plugins changed. */
export function onPluginsChanged(listener: (removedPlugin?: string) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function notifyPluginsChanged(removedPlugin?: string) {
  for (const listener of listeners) listener(removedPlugin)
}
