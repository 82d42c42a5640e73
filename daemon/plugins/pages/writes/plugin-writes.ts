import { randomUUID } from 'node:crypto'
import { errorMessage } from '#shared/core/error-message.ts'
import type { ListedPluginChange, PluginAction, PluginChangeEntry } from '#shared/plugins/pages/files-api.ts'
import type { PluginWork } from '#shared/plugins/plugin-views.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { CheckpointStore } from '../../../history/checkpoint-store/index.ts'
import type { ProjectWrites } from '../../../history/project-writes.ts'
import { writeWorkspaceNotice } from '../../../history/workspace-notice.ts'
import { madeBefore, readHistory, writeHistory, type PendingNote } from './change-history.ts'

export const HISTORY_MAX_ENTRIES = 50

const BUSY = 'Wait for the agent, generation jobs and publishing to finish first.'
const NOT_NOTED =
  "This change can't be recorded for Undo, so nothing was changed. Check that the disk has free space, then try again."
const NOT_RECORDED =
  "The change was made, but it couldn't be recorded for Undo yet. Check that the disk has free space; it will then appear in Plugin changes."
const NOT_SETTLED =
  "An earlier plugin change still can't be recorded for Undo, so nothing was changed. Check that the disk has free space and that no other program has the project's files locked, then try again."

/** The message reaches plugin pages, so it never names a path on the computer. */
export class PluginChangeError extends Error {
  readonly statusCode: number

  constructor(message: string, statusCode = 409, options?: ErrorOptions) {
    super(message, options)
    this.name = 'PluginChangeError'
    this.statusCode = statusCode
  }
}

export interface PluginWritesOptions {
  writes: Pick<ProjectWrites, 'untilFree' | 'exclusive' | 'isMutating' | 'version'>
  checkpoints: Pick<CheckpointStore, 'diff' | 'lostSight' | 'cleared' | 'undo'>
  /** Takes a checkpoint of a workspace that the caller holds. */
  snapshot: (project: ProjectRecord) => Promise<string>
  /** Whether a turn, a generation job or publishing uses the project. */
  busy: (project: ProjectRecord) => boolean
  /** Resolves once the turns that have ended have taken their closing snapshots. */
  turnsClosed: (projectId: string) => Promise<void>
  announce: (project: ProjectRecord, version: string, changed: string[]) => void
}

/** Makes each change of a project's files outside a turn one entry that can be undone on its own. */
export class PluginWrites {
  #options: PluginWritesOptions

  constructor(options: PluginWritesOptions) {
    this.#options = options
  }

  /** Whether a plugin write would be refused now. */
  busy(project: ProjectRecord): boolean {
    return this.#options.busy(project)
  }

  /**
   * Runs `operation` with the workspace held. `change` is absent when no file changed. When the operation fails, what it
   * changed is recorded and its error rethrown. `titles` are for whoever is refused meanwhile.
   */
  run<T>(
    project: ProjectRecord,
    action: PluginAction,
    operation: () => Promise<T>,
    titles: PluginWork['titles'] = { en: action.title, 'zh-CN': action.title },
  ): Promise<{ result: T; change?: PluginChangeEntry }> {
    const record = async () => {
      const before = await this.#options.snapshot(project)
      const note: PendingNote = { id: randomUUID(), ...action, before, at: new Date().toISOString() }
      await writeNote(project, note).catch(failAs(NOT_NOTED, 500))

      let result: T
      try {
        result = await operation()
      } catch (error) {
        await this.#recordFailure(project, { ...note, failed: errorMessage(error) })
        throw error
      }
      const change = await this.#record(project, note).catch(failAs(NOT_RECORDED, 500))
      if (change) await this.#tell(project, change, change.changed, changeNotice(change))
      return { result, ...(change && { change }) }
    }
    return this.#hold(project, record, titles)
  }

  /**
   * Records a change that was left unrecorded. The caller holds the workspace and must not change it when this rejects,
   * since undoing the late entry would take back the caller's changes too.
   */
  async settle(project: ProjectRecord): Promise<void> {
    // A damaged history must not stop turns and restores.
    const note = (await readHistory(project).catch(() => undefined))?.pending
    if (!note) return
    const change = await this.#recordLate(project, note).catch(failAs(NOT_SETTLED, 409))
    if (change) await this.#tell(project, change, change.changed, changeNotice(change)).catch(() => {})
  }

  /** Newest first. */
  async history(project: ProjectRecord): Promise<ListedPluginChange[]> {
    const { writes, checkpoints } = this.#options
    // While the workspace is held, a note belongs to the write that is running.
    const leftNote = (pending?: PendingNote) => (writes.isMutating(project.id) ? undefined : pending)
    if (leftNote((await readHistory(project)).pending) && !this.busy(project))
      await writes.exclusive(project.id, () => this.settle(project)).catch(() => {})

    const cleared = await checkpoints.cleared(project)
    const { changes, pending } = await readHistory(project)
    const note = leftNote(pending)
    const listed = changes
      .toReversed()
      .map((entry) =>
        !entry.undone && madeBefore(entry, cleared) ? { ...entry, cleared: true as const } : entry,
      )
    return note ? [{ ...note, after: note.before, changed: [], unrecorded: true }, ...listed] : listed
  }

  /** Takes back one change and leaves everything else as it is. */
  undo(project: ProjectRecord, id: string): Promise<PluginChangeEntry> {
    const { checkpoints } = this.#options
    return this.#hold(project, async () => {
      const history = await readHistory(project)
      const entry = history.changes.find((change) => change.id === id)
      if (!entry) throw new PluginChangeError('No such plugin change', 404)
      if (entry.undone) throw new PluginChangeError('This change was already undone')
      if (madeBefore(entry, await checkpoints.cleared(project))) {
        const message = 'The file history of this change was cleared, so it can no longer be undone'
        throw new PluginChangeError(message, 404)
      }

      const { changed } = await checkpoints.undo(project, { before: entry.before, after: entry.after })
      const undone = { ...entry, undone: true as const }
      try {
        await writeHistory(project, {
          ...history,
          changes: history.changes.with(history.changes.indexOf(entry), undone),
        })
      } finally {
        // Also when the entry can't be stored: the files did change under the editors.
        if (changed.length > 0) await this.#tell(project, entry, changed, undoNotice(entry, changed))
      }
      return undone
    })
  }

  /** The snapshots that pruning must keep; with `since`, only those of changes from that time on. */
  async snapshots(project: ProjectRecord, since?: number): Promise<Set<string>> {
    const { changes, pending } = await readHistory(project)
    const kept = changes.filter((entry) => !madeBefore(entry, since))
    return new Set([
      ...kept.flatMap(({ before, after }) => [before, after]),
      ...(pending ? [pending.before] : []),
    ])
  }

  async #hold<T>(
    project: ProjectRecord,
    operation: () => Promise<T>,
    titles?: PluginWork['titles'],
  ): Promise<T> {
    const { writes, turnsClosed } = this.#options
    // A change made before a turn's closing snapshot would count as the turn's.
    await turnsClosed(project.id)
    await writes.untilFree(project.id) // first, since a command's own web build also makes the project busy
    // Checked again under the lock, which isn't taken in vain: saves are refused while it is held.
    if (this.busy(project)) throw new PluginChangeError(BUSY)
    const settled = async () => {
      if (this.busy(project)) throw new PluginChangeError(BUSY)
      await this.settle(project)
      return await operation()
    }
    return await writes.exclusive(project.id, settled, titles)
  }

  /** Never throws: the caller reports the operation's own error. */
  async #recordFailure(project: ProjectRecord, note: PendingNote) {
    const change = await this.#record(project, note).catch(() => writeNote(project, note).catch(() => {}))
    if (change) await this.#tell(project, change, change.changed, changeNotice(change)).catch(() => {})
  }

  async #record(project: ProjectRecord, note: PendingNote) {
    const { inPlace, ...fields } = note
    const after = await this.#options.snapshot(project)
    return await this.#append(project, {
      ...fields,
      ...(inPlace && { inPlace }),
      after,
      at: new Date().toISOString(),
    })
  }

  async #recordLate(project: ProjectRecord, note: PendingNote) {
    const { inPlace: _inPlace, ...fields } = note
    const after = await this.#options.snapshot(project)
    // This is the last chance to record the change, so it waits for a file that another program has locked.
    if (await this.#options.checkpoints.lostSight(project, note.before, after))
      throw new Error("A file that may be part of this change can't be read")
    return await this.#append(project, { ...fields, after, late: true })
  }

  /** Takes the note away and adds the entry in one write. */
  async #append(project: ProjectRecord, fields: Omit<PluginChangeEntry, 'changed'>) {
    const differences = await this.#options.checkpoints.diff(project, fields.before, fields.after)
    const entry =
      differences.length > 0 ? { ...fields, changed: differences.map(({ path }) => path) } : undefined
    const { changes } = await readHistory(project)
    await writeHistory(project, {
      changes: entry ? [...changes, entry].slice(-HISTORY_MAX_ENTRIES) : changes,
    })
    return entry
  }

  /**
   * Tells the project's agents, and its windows unless the change is followed in place. The workspace version stays, so
   * that editors merge the change with what was drawn meanwhile, as they do with an agent's.
   */
  async #tell(project: ProjectRecord, { inPlace }: PluginAction, changed: string[], notice: string) {
    const { writes, announce } = this.#options
    const version = writes.version(project.id)
    try {
      await writeWorkspaceNotice(project, notice, version)
    } finally {
      if (!inPlace) announce(project, version, changed)
    }
  }
}

async function writeNote(project: ProjectRecord, pending: PendingNote) {
  const { changes } = await readHistory(project)
  await writeHistory(project, { changes, pending })
}

function failAs(message: string, statusCode: number) {
  return (cause: unknown): never => {
    throw new PluginChangeError(message, statusCode, { cause })
  }
}

function changeNotice({ plugin, title, failed, late, changed }: PluginChangeEntry) {
  const did = failed === undefined ? 'changed' : 'failed after changing'
  const caveat = late ? ' It was recorded late, so these paths may include other changes.' : ''
  return (
    `The ${plugin} plugin's "${title}" ${did} workspace files outside a conversation.${caveat} ` +
    `Inspect them before continuing. Changed workspace paths: ${JSON.stringify(changed)}.`
  )
}

function undoNotice({ plugin, title }: PluginAction, changed: string[]) {
  return (
    `The user undid the ${plugin} plugin's "${title}". Inspect the current files before continuing. ` +
    `Changed workspace paths: ${JSON.stringify(changed)}.`
  )
}
