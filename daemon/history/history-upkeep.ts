import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { CheckpointStore } from './checkpoint-store/index.ts'
import type { FileHistorySettingsStore } from './file-history-settings.ts'
import type { ProjectWrites } from './project-writes.ts'
import { referencedSnapshots } from './referenced-snapshots.ts'

const DAY = 24 * 60 * 60 * 1000
/** The least time between two prunes of one project. */
export const CHECKPOINT_PRUNE_INTERVAL_MS = DAY

interface Surroundings {
  store: CheckpointStore
  writes: ProjectWrites
  settings: FileHistorySettingsStore
  events: Pick<RuntimeEventBus, 'publish'>
  projects: { get(id: string): ProjectRecord | undefined; list(): ProjectRecord[] }
  /** Where the project's conversations are kept. */
  conversationFolder: (project: ProjectRecord) => string
  isAgentWorking: (projectId: string) => boolean
  /** Whether the project is being published or generates something. */
  isWorking: (projectId: string) => boolean
  withCanvasLock: WithCanvasLock
  pluginChanges: PluginChanges
  warn: (message: string, error: unknown, projectId: string) => void
}

/** What plugins changed outside turns. */
export interface PluginChanges {
  /** Records a change that was left unrecorded; throws when it can't. */
  settle(project: ProjectRecord): Promise<void>
  /** Throws when their history can't be read, so that nothing is pruned. */
  snapshots(project: ProjectRecord, since?: number): Promise<Set<string>>
}

/** The agent's canvas tools don't pass the write gate; without this lock a snapshot could catch a change half made. */
export type WithCanvasLock = <T>(project: ProjectRecord, operation: () => Promise<T>) => Promise<T>

export interface NamedSnapshots {
  named: Set<string>
  /** Turns that would lose their undo. */
  turns: number
  checkpointIds: string[]
}

/** Takes snapshots through the write gate, and prunes unreferenced ones. */
export class HistoryUpkeep {
  #around: Surroundings

  constructor(surroundings: Surroundings) {
    this.#around = surroundings
  }

  /**
   * Records the project's files while nothing writes to them. Before a message, that one's signal ends the wait for
   * that. What is ignored by now is left out when a run begins, and not in the midst of one, which may have changed it.
   */
  snapshot(project: ProjectRecord, message?: AbortSignal, beginsRun = false): Promise<string> {
    const { writes, projects, pluginChanges } = this.#around
    const record = async () => {
      if (!projects.get(project.id)) throw new Error('Project not found')
      await this.#assertRestored(project)
      // Recorded any later, a plugin's change would include the turn that follows.
      await pluginChanges.settle(project)
      return await this.#record(project, beginsRun)
    }
    return writes.snapshot(project.id, record, message)
  }

  /**
   * Stores a project's files ahead of its first message, which would wait for them: for seconds in a large project, and
   * after each start of the computer until they are verified. Nobody waits for this, and no write does.
   */
  async prepare(project: ProjectRecord) {
    const { store } = this.#around
    if (!(await store.unfinished(project))) await store.snapshot(project)
  }

  /** For a caller that holds the workspace already. */
  async snapshotHeld(project: ProjectRecord): Promise<string> {
    await this.#assertRestored(project)
    return await this.#record(project)
  }

  async #assertRestored(project: ProjectRecord) {
    if (await this.#around.store.unfinished(project))
      throw new RequestError(409, 'Recover the interrupted file restore before continuing.')
  }

  #record(project: ProjectRecord, beginsRun = false) {
    const { store, withCanvasLock } = this.#around
    return withCanvasLock(project, () =>
      beginsRun ? store.snapshotForTurn(project) : store.snapshot(project),
    )
  }

  /** The snapshots that conversations and plugin changes still reference; with `before`, only from that time on. */
  async named(project: ProjectRecord, before?: number): Promise<NamedSnapshots> {
    const byTurns = await this.#namedByTurns(project, before)
    const byPlugins = await this.#around.pluginChanges.snapshots(project, before)
    return { ...byTurns, named: byTurns.named.union(byPlugins) }
  }

  async #namedByTurns(project: ProjectRecord, before?: number): Promise<NamedSnapshots> {
    const folder = this.#around.conversationFolder(project)
    if (before === undefined) return { named: await referencedSnapshots(folder), turns: 0, checkpointIds: [] }
    const cleared = (await this.#around.store.cleared(project)) ?? 0
    const checkpointIds: string[] = []
    const turns = (taken: number, checkpointId: string) => {
      if (taken >= cleared) checkpointIds.push(checkpointId)
    }
    const named = await referencedSnapshots(folder, { before, turns })
    return { named, turns: checkpointIds.length, checkpointIds }
  }

  /** Prunes every project, one after the other; those at work are left for later. */
  async pruneAll(interval?: number): Promise<void> {
    for (const project of this.#around.projects.list()) await this.prune(project, interval)
  }

  /** Runs in the background and only logs failures. */
  async prune(project: ProjectRecord, interval = CHECKPOINT_PRUNE_INTERVAL_MS): Promise<void> {
    const { store, settings, events, isWorking, warn } = this.#around
    try {
      if (!this.#isIdle(project.id)) return
      const { autoClearDays } = await settings.get()
      const before = autoClearDays > 0 ? Date.now() - autoClearDays * DAY : undefined
      const cleared = await store.cleared(project)
      // Turns from before the last clear can't be undone, so their snapshots aren't kept.
      const boundary = Math.max(before ?? 0, cleared ?? 0) || undefined
      const pruned = await store.prune(project, async () => (await this.named(project, boundary)).named, {
        interval,
        before,
        proceed: () => this.#isIdle(project.id) && (before === undefined || !isWorking(project.id)),
      })
      const clearedNow = await store.cleared(project)
      if (pruned && clearedNow !== undefined && clearedNow !== cleared)
        events.publish(project.id, 'history.cleared', { before: clearedNow })
    } catch (error) {
      warn('Could not prune checkpoints', error, project.id)
    }
  }

  #isIdle(projectId: string) {
    const { projects, isAgentWorking, writes } = this.#around
    return (
      projects.get(projectId) !== undefined && !isAgentWorking(projectId) && !writes.isMutating(projectId)
    )
  }
}
