// Lets the interface drop its own data of a removed project, such as draft prompts.
const listeners = new Set<(projectId: string) => void>()

/** Calls the listener after this window has removed a project. */
export function onProjectRemoved(listener: (projectId: string) => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function notifyProjectRemoved(projectId: string) {
  for (const listener of listeners) listener(projectId)
}
