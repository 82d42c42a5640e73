import { AsyncLocalStorage } from 'node:async_hooks'

/** Learns of each file or folder that is created, replaced, moved or removed. */
export interface WriteWatcher {
  /** The change waits for it. */
  before(path: string): Promise<void>
  after(path: string): void
}

const watchers = new AsyncLocalStorage<WriteWatcher | undefined>()

/** Runs an operation, with all that it starts, so that this watcher alone learns of its writes. */
export function withWriteWatcher<T>(watcher: WriteWatcher | undefined, operation: () => T): T {
  return watchers.run(watcher, operation)
}

/** Makes a change at an absolute path, and tells the watcher that it runs with. */
export async function watchedWrite<T>(path: string, change: () => Promise<T>): Promise<T> {
  const watcher = watchers.getStore()
  if (!watcher) return change()
  await watcher.before(path)
  try {
    return await change()
  } finally {
    watcher.after(path)
  }
}
