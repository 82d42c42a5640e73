import { once } from 'node:events'
import { realpath } from 'node:fs/promises'
import { relative } from 'node:path'
import { Worker } from 'node:worker_threads'
import type { BackendType } from '@parcel/watcher'

export interface FolderWatchListener {
  /** Paths from the folder, with the platform's separator. */
  changed(paths: string[]): void
  /** Those of them that were moved or deleted. */
  gone?(paths: string[]): void
  /** Events were dropped, or the watch ended. */
  lost(cause: Error): void
}

/** Left to choose, the library looks for Watchman first: in a shell that blocks the service and is never reaped. */
const BACKENDS: Partial<Record<NodeJS.Platform, BackendType>> = { linux: 'inotify', win32: 'windows' }

/**
 * Watches a folder with everything below it but the ignored names; returns the function that ends the watch. A name
 * that begins with "/" is ignored only at the top.
 */
export async function watchFolder(
  folder: string,
  ignoredNames: readonly string[],
  listener: FolderWatchListener,
): Promise<() => Promise<void>> {
  const { default: watcher } = await import('@parcel/watcher') // native code, loaded with the first watch
  const root = await realpath(folder)
  if (process.platform === 'linux') await holdInotify(watcher)
  const subscription = await watcher.subscribe(
    root,
    (error, events) => {
      if (error) return listener.lost(error)
      const pathsOf = (found: typeof events) => found.map(({ path }) => relative(root, path))
      listener.changed(pathsOf(events))
      listener.gone?.(pathsOf(events.filter(({ type }) => type === 'delete')))
    },
    {
      ignore: ignoredNames.map((name) => (name.startsWith('/') ? name.slice(1) : `**/${name}`)),
      backend: BACKENDS[process.platform],
    },
  )
  return () => subscription.unsubscribe()
}

let inotify: Promise<unknown> | undefined

/**
 * The library's watches share one inotify instance. It blocks the event loop for good when the computer has none left,
 * and loses a watch that begins while the last one ends. So the first watch makes sure of an instance, and one more
 * watch, of a folder that never changes, holds it from then on.
 */
function holdInotify(watcher: Pick<typeof import('@parcel/watcher'), 'subscribe'>): Promise<unknown> {
  return (inotify ??= hold().catch((error: unknown) => {
    inotify = undefined
    throw error
  }))

  async function hold() {
    // A thread's first watch takes an instance of its own, which its end gives back.
    const thread = new Worker(`require('node:fs').watch('/').close()`, { eval: true, execArgv: [] })
    await once(thread, 'exit')
    return await watcher.subscribe(import.meta.dirname, () => {}, { ignore: ['**'], backend: BACKENDS.linux })
  }
}
