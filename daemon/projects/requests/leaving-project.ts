import { withCode } from '#shared/core/known-errors.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../core/http/error-reply.ts'
import type { ProjectManager } from '../project-manager/index.ts'

export interface LeavingServices {
  projects: ProjectManager
  agents: {
    turnsClosed(projectId: string): Promise<void>
    isProjectBusy(projectId: string): boolean
  }
  writes: { exclusive<T>(projectId: string, operation: () => Promise<T>): Promise<T> }
  /** Drops what other subsystems hold of a project; what its files need when they are opened again only with those. */
  release: (project: ProjectRecord, files: 'kept' | 'deleted') => Promise<void>
  /**
   * Throws while an engine's editor has unsaved work. Otherwise blocks new editors until the returned function is
   * called.
   */
  guardRemoval: (folder: string) => Promise<() => void>
}

/** Takes a project out of the application, once nothing works in it any more, and keeps or deletes its files. */
export async function leaveProject(
  services: LeavingServices,
  project: ProjectRecord,
  { keepFiles }: { keepFiles: boolean },
): Promise<{ movedTo?: string }> {
  const { projects, agents, writes, release, guardRemoval } = services
  const refuseWhileWorking = () => {
    if (!agents.isProjectBusy(project.id)) return
    throw withCode(
      'agent_busy',
      new RequestError(409, 'Wait for the agent to finish before deleting this project'),
    )
  }
  await agents.turnsClosed(project.id)
  refuseWhileWorking()

  return writes.exclusive(project.id, async () => {
    refuseWhileWorking() // a message may have arrived while we waited for the workspace lock
    const liftGuard = await guardRemoval(project.workspacePath)
    try {
      await release(project, keepFiles || project.workspaceLocation === 'external' ? 'kept' : 'deleted')
      if (keepFiles) {
        const movedTo = await projects.remove(project.id)
        return movedTo === undefined ? {} : { movedTo }
      }
      await projects.delete(project.id)
      return {}
    } finally {
      liftGuard()
    }
  })
}
