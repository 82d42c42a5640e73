import type { ProjectRecord } from '#shared/projects/project-record.ts'

// What the interface itself keeps of a project, such as its panels and half-written prompts, comes and goes with it.
const created = new Set<(project: ProjectRecord) => void>()
const removed = new Set<(projectId: string) => void>()

/** Calls the listener for each project that this window creates, before anybody shows it. */
export function onProjectCreated(listener: (project: ProjectRecord) => void): () => void {
  created.add(listener)
  return () => created.delete(listener)
}

export function onProjectRemoved(listener: (projectId: string) => void): () => void {
  removed.add(listener)
  return () => removed.delete(listener)
}

export function notifyProjectCreated(project: ProjectRecord) {
  for (const listener of created) listener(project)
}

export function notifyProjectRemoved(projectId: string) {
  for (const listener of removed) listener(projectId)
}
