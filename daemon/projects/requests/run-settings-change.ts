import type { RunSettings } from '#shared/projects/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { supportsWebPreview, webPreviewSettingsChanged } from '#shared/projects/project-runtime.ts'
import type { ProjectManager } from '../project-manager/index.ts'

export interface RunSettingsServices {
  projects: ProjectManager
  agents: { invalidateProjectSessions(projectId: string): void }
  previews: {
    start(project: ProjectRecord, reinstall: boolean, manual: boolean): Promise<unknown>
    stop(project: ProjectRecord, reason: 'settings'): Promise<unknown>
    /** Starts the preview if it may start automatically. */
    automatic(project: ProjectRecord): Promise<unknown>
  }
}

/** Sets how a project runs, and lets a running preview follow. */
export async function changeRunSettings(
  { projects, agents, previews }: RunSettingsServices,
  id: string,
  settings: RunSettings,
): Promise<ProjectRecord> {
  const before = structuredClone(projects.get(id)!)
  const project = await projects.setRunSettings(id, settings)
  if (webPreviewSettingsChanged(before, project)) {
    const wasRunning = ['ready', 'starting'].includes(project.preview.status)
    await previews.stop(project, 'settings')
    await projects.refreshPreviewReadiness(id)
    agents.invalidateProjectSessions(id)
    const canRun = supportsWebPreview(project) && project.preview.status !== 'waiting'
    if (wasRunning && canRun) inBackground(previews.start(project, false, false))
  }
  const starting = previews.automatic(project)
  // Where nothing can start, the answer says why: it replaces what the window has heard of the preview.
  if (project.preview.status === 'waiting') await starting
  else inBackground(starting)
  return project
}

/** The preview shows its own failures. */
function inBackground(work: Promise<unknown>) {
  work.catch(() => {})
}
