import { watch, type FSWatcher } from 'node:fs'
import { PROJECT_FILE_NAME } from '#shared/projects/project-file.ts'

const QUIET_MS = 200

interface Watch {
  watcher: FSWatcher
  timer?: NodeJS.Timeout
  report?: Promise<void>
}

/** Reports edits of project files that were made by hand, by git or by an agent. */
export class ProjectFileEdits {
  #watches = new Map<string, Watch>()
  #changed: (folder: string) => Promise<void>

  constructor(changed: (folder: string) => Promise<void>) {
    this.#changed = changed
  }

  watch(folder: string) {
    if (this.#watches.has(folder)) return
    try {
      // The folder, not the file: an atomic save replaces the file, and a watch on it would be lost.
      const record: Watch = { watcher: watch(folder, { persistent: false }) }
      record.watcher.on('change', (_event, name) => {
        if (name && name !== PROJECT_FILE_NAME) return
        clearTimeout(record.timer)
        const report = () => (record.report = this.#changed(folder).catch(() => {}))
        record.timer = setTimeout(() => void report(), QUIET_MS).unref()
      })
      record.watcher.on('error', () => {
        record.watcher.close()
        if (this.#watches.get(folder) === record) this.#watches.delete(folder)
      })
      this.#watches.set(folder, record)
    } catch {
      // The plugins still work; edits show in the next session.
    }
  }

  /** A report that hasn't started is dropped; one under way is awaited. */
  async unwatch(folder: string): Promise<void> {
    const record = this.#watches.get(folder)
    this.#watches.delete(folder)
    clearTimeout(record?.timer)
    record?.watcher.close()
    await record?.report
  }

  async close(): Promise<void> {
    await Promise.all([...this.#watches.keys()].map((folder) => this.unwatch(folder)))
  }
}
