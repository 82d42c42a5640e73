import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { buildsWebPreview, supportsWebPreview } from '#shared/projects/project-runtime.ts'

/** What plays a game for the agent: the desktop shell's windows, or a plugin's engine. */
export interface GameDriver {
  runtime: 'web' | 'plugin'
  projectTypes: readonly string[]
}

/** Whether the agent can play this project's game with the driver. */
export function offersGameUse(
  project: Pick<ProjectRecord, 'type' | 'pluginType' | 'webPreviewEnabled'>,
  { runtime, projectTypes }: GameDriver,
): boolean {
  if (runtime === 'plugin') return true
  if (!projectTypes.includes(project.type) && !buildsWebPreview(project)) return false
  return project.type !== 'general' || supportsWebPreview(project)
}
