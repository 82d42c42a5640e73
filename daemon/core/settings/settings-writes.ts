import { AsyncLocalStorage } from 'node:async_hooks'

interface Operation {
  activeStores: Set<object>
  nested: Set<Promise<unknown>>
  settled: boolean
}

/**
 * A re-entrant lock shared by several settings stores. A change that awaits another store's change runs that one at
 * once, inside the same lock.
 */
export class SettingsWrites {
  #running = new AsyncLocalStorage<Operation>()
  #tail: Promise<unknown> = Promise.resolve()

  run<T>(store: object, change: () => Promise<T> | T): Promise<T> {
    const operation = this.#running.getStore()
    if (operation && !operation.settled) return enter(operation, store, change)

    const next: Operation = { activeStores: new Set(), nested: new Set(), settled: false }
    const result = this.#tail.then(() => this.#running.run(next, () => enter(next, store, change)))
    this.#tail = result.then(ignore, ignore).then(async () => {
      // A change that failed early may have left another store's write running.
      while (next.nested.size > 0) await Promise.allSettled(next.nested)
      next.settled = true
    })
    return result
  }
}

async function enter<T>(operation: Operation, store: object, change: () => Promise<T> | T): Promise<T> {
  if (operation.activeStores.has(store)) throw new Error('Settings store is already active in this operation')
  operation.activeStores.add(store)
  const work = (async () => change())().finally(() => {
    operation.activeStores.delete(store)
    operation.nested.delete(work)
  })
  operation.nested.add(work)
  return await work
}

function ignore() {}
