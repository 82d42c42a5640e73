import { randomUUID } from 'node:crypto'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { unlessDiskFull } from '../../core/files/unless-disk-full.ts'
import { findProject } from '../../core/http/find-project.ts'
import { migrateProjectLayout } from '../../projects/legacy/layout-migration.ts'
import { CheckpointIncompleteError } from '../checkpoint-store/apply.ts'
import { ProjectWriteError } from '../project-writes.ts'
import { latestWorkspaceNotice, putWorkspaceNotice, writeWorkspaceNotice } from '../workspace-notice.ts'
import { workBusy } from './history-routes.ts'
import type { CheckpointRouteServices } from './services.ts'

export type ChangeContext =
  | { kind: 'undo' | 'reapply'; conversationId?: undefined }
  /** With the conversation that comes back together with the files. */
  | { kind: 'recovery'; conversationId?: string }
  | { kind: 'restore'; checkpointId: string; conversationId: string }

/** What a change of the workspace is given while it holds it. */
export interface ChangeRun {
  project: ProjectRecord
  /**
   * Stops the game until the operation is over, and tells whether it ran. To be called before anything is changed.
   */
  interrupt: () => Promise<boolean>
  /** Notes paths that were written or removed. */
  track: (paths: string[]) => void
  /** Queues a notification for after the lock is released, since listeners read the workspace at once. */
  afterwards: (notify: () => void) => void
}

const ACTIONS = {
  recovery: 'recovered an interrupted file restore',
  restore: 'restored the workspace and rewound one conversation',
  reapply: 'reapplied previously undone file changes',
  undo: 'undid file changes from an earlier turn',
}

/**
 * Runs a restore or undo with the workspace locked, then notifies editors and agents. The workspace notice on disk is
 * valid at every step, in case the service dies.
 */
export async function changeWorkspace<T>(
  projectId: string,
  context: ChangeContext,
  services: CheckpointRouteServices,
  operation: (run: ChangeRun) => Promise<T>,
): Promise<T> {
  // Before taking the lock: closing a turn needs it for the snapshot.
  await services.agents.turnsClosed(projectId)
  await services.writes.untilFree(projectId) // first, since a plugin's web build also makes the project busy
  // Checked again under the lock, which isn't taken in vain: saves are refused while it is held.
  const found = findProject(services.projects, { projectId })
  if (services.busy(found)) throw workBusy(services, found)
  const notifications: (() => void)[] = []
  const afterwards = (notify: () => void) => void notifications.push(notify)
  try {
    return await services.writes.exclusive(projectId, async () => {
      const project = await prepare(projectId, context, services)
      return await run(project, context, services, afterwards, operation)
    })
  } finally {
    for (const notify of notifications) notify()
  }
}

async function prepare(
  projectId: string,
  { kind }: ChangeContext,
  services: CheckpointRouteServices,
): Promise<ProjectRecord> {
  const { agents, busy, projects, settle, store } = services
  const project = findProject(projects, { projectId })
  if (agents.isProjectBusy(projectId) || busy(project)) throw workBusy(services, project)
  if (kind !== 'recovery') {
    if ((await store.unfinished(project)) !== undefined) {
      throw new ProjectWriteError('Recover the interrupted file restore first.', 'workspace_busy')
    }
    // Record pending plugin changes first, or they would include this operation's changes.
    await settle(project)
  }
  return project
}

async function run<T>(
  project: ProjectRecord,
  context: ChangeContext,
  services: CheckpointRouteServices,
  afterwards: ChangeRun['afterwards'],
  operation: (run: ChangeRun) => Promise<T>,
): Promise<T> {
  const { agents, previews, projects, writes } = services
  const changed = new Set<string>()
  let isAnnounced = false
  let wasInterrupted = false
  const announce = async () => {
    isAnnounced = true
    await announceChange(project, [...changed], context, wasInterrupted, services, afterwards)
  }

  const earlier = await latestWorkspaceNotice(project)
  const keepNotice = (text: string) =>
    putWorkspaceNotice(project, earlier ?? { id: randomUUID(), text }, writes.version(project.id))
  // A fresh version first: if the service dies now, whatever editors hold counts as stale.
  await writeWorkspaceNotice(
    project,
    `A workspace ${context.kind} was requested. Inspect current files before continuing.`,
    randomUUID(),
  )
  try {
    const track = (paths: string[]) => paths.forEach((path) => changed.add(path))
    const interrupt = async () => {
      const isRunning = project.preview.status !== 'stopped'
      afterwards(await previews.interrupt(project))
      return isRunning
    }
    const result = await operation({ project, interrupt, track, afterwards })
    // An old snapshot brings back the old data folder. Legacy: before beta.5.5.
    if (changed.size > 0) await migrateProjectLayout(project.workspacePath)
    if (changed.size > 0 || context.kind === 'restore' || context.kind === 'recovery') await announce()
    else await keepNotice('The workspace and conversation were preserved.')
    return result
  } catch (error) {
    wasInterrupted = error instanceof CheckpointIncompleteError
    if (!isAnnounced) {
      if (wasInterrupted || changed.size > 0) await announce()
      else await keepNotice('The workspace operation was refused or rolled back.')
    }
    throw error
  } finally {
    if (changed.size > 0 || wasInterrupted) {
      agents.invalidateProjectSessions(project.id)
      await projects.refreshPreviewReadiness(project.id)
      await projects.touch(project.id).catch(unlessDiskFull)
    }
  }
}

async function announceChange(
  project: ProjectRecord,
  changed: string[],
  context: ChangeContext,
  wasInterrupted: boolean,
  { events, writes }: CheckpointRouteServices,
  afterwards: ChangeRun['afterwards'],
): Promise<void> {
  const version = writes.changed(project.id)
  const restore = context.kind === 'restore' ? context : undefined
  const action = ACTIONS[wasInterrupted ? 'recovery' : context.kind]
  const kept = restore ? 'Other conversations were preserved.' : 'The conversation was preserved.'
  try {
    await writeWorkspaceNotice(
      project,
      `The user ${action}. ${kept} Inspect the current files before continuing. ` +
        `Changed workspace paths: ${JSON.stringify(changed)}.`,
      version,
    )
  } finally {
    // Also when the notice can't be written: every editor must learn that the files changed.
    const isRecovery = wasInterrupted || context.kind === 'recovery'
    const data = {
      version,
      changed,
      ...(isRecovery && { recovery: true as const }),
      ...(restore && { checkpointId: restore.checkpointId }),
    }
    const { conversationId } = context
    const scope = conversationId === undefined ? undefined : { conversationId }
    afterwards(() => events.publish(project.id, 'workspace.restored', data, scope))
  }
}
