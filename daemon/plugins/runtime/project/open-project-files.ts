import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { ProjectFileWatches, type FileChanges } from '../../../projects/project-file-watch.ts'

interface Collaborators {
  events: Pick<RuntimeEventBus, 'publish'>
  hooks: {
    wantsFiles(folder: string): Promise<boolean>
    notify(folder: string, event: 'files.changed', changes: FileChanges): Promise<void>
  }
  /** How many windows show a project. */
  windows: (projectId: string) => number
}

/** Watches a project's files while a window shows it and one of its plugins wants to hear of changes. */
export class OpenProjectFiles {
  #collaborators: Collaborators
  #watches = new ProjectFileWatches((folder, changes) => this.#report(folder, changes))
  /** By workspace path. */
  #projectIds = new Map<string, string>()
  #queue = new KeyedQueue()
  #isClosed = false

  constructor(collaborators: Collaborators) {
    this.#collaborators = collaborators
  }

  /** Call when a window opens or closes, and when the project's plugins change. */
  sync({ id, workspacePath: folder }: ProjectRecord): Promise<void> {
    const { hooks, windows } = this.#collaborators
    return this.#queue.run(folder, async () => {
      const isWanted = !this.#isClosed && windows(id) > 0 && (await hooks.wantsFiles(folder))
      if (isWanted) this.#projectIds.set(folder, id)
      else this.#projectIds.delete(folder)
      await this.#watches.set(folder, isWanted).catch(() => {}) // ending a watch fails when its folder is gone
    })
  }

  release({ workspacePath: folder }: ProjectRecord): Promise<void> {
    return this.#queue.run(folder, () => {
      this.#projectIds.delete(folder)
      return this.#watches.close(folder)
    })
  }

  async close(): Promise<void> {
    this.#isClosed = true
    await this.#queue.idle()
    await this.#watches.dispose()
  }

  #report(folder: string, changes: FileChanges) {
    const projectId = this.#projectIds.get(folder)
    if (!projectId) return
    this.#collaborators.events.publish(projectId, 'project.files.changed', changes)
    void this.#collaborators.hooks.notify(folder, 'files.changed', changes)
  }
}
