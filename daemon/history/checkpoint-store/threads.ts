import { availableParallelism } from 'node:os'
import { Worker } from 'node:worker_threads'
import type { ThreadReply, ThreadWork } from './thread.ts'

type Work = keyof ThreadWork
type Input<Name extends Work> = Parameters<ThreadWork[Name]>[0]
type Output<Name extends Work> = Awaited<ReturnType<ThreadWork[Name]>>

interface Thread {
  worker: Worker
  waiting: Map<number, PromiseWithResolvers<unknown>>
}

/** Starting a thread takes as long as this many requests of a small project. */
const STARTING_AT = 8

/**
 * Threads for the work that touches every file of a workspace. On the event loop it takes several times as long as git
 * does (`bench/history.ts`) and holds up everything else. They start with the first work and then stay.
 */
export class Threads {
  readonly count = Math.max(1, Math.min(4, availableParallelism() - 1))
  #threads: Thread[] = []
  #lastId = 0

  async run<Name extends Work>(name: Name, input: Input<Name>): Promise<Output<Name>> {
    const { worker, waiting } = this.#leastBusy()
    const id = ++this.#lastId
    const answer = Promise.withResolvers<unknown>()
    waiting.set(id, answer)
    worker.ref()
    worker.postMessage({ id, name, input })
    try {
      return (await answer.promise) as Output<Name>
    } finally {
      waiting.delete(id)
      if (waiting.size === 0) worker.unref() // an idle thread doesn't keep the process alive
    }
  }

  #leastBusy(): Thread {
    const least = this.#threads.toSorted((a, b) => a.waiting.size - b.waiting.size)[0]
    const isEnough = least && (least.waiting.size < STARTING_AT || this.#threads.length === this.count)
    return isEnough ? least : this.#start()
  }

  #start(): Thread {
    const thread: Thread = { worker: new Worker(new URL('thread.ts', import.meta.url)), waiting: new Map() }
    thread.worker.on('message', ({ id, result, error }: ThreadReply) => {
      if (error) thread.waiting.get(id)?.reject(Object.assign(new Error(error.message), error))
      else thread.waiting.get(id)?.resolve(result)
    })
    thread.worker.on('error', (error) => {
      this.#threads = this.#threads.filter((other) => other !== thread)
      for (const { reject } of thread.waiting.values()) reject(error)
    })
    this.#threads.push(thread)
    return thread
  }
}
