import { once } from 'node:events'
import { availableParallelism } from 'node:os'
import { parentPort, Worker } from 'node:worker_threads'
import type { KnownError } from '#shared/core/known-errors.ts'

// Worker threads for work that touches thousands of files, which is several times slower on the event loop and blocks
// it.

/** What a thread does, by name. Inputs and results are copied between threads, but an `ArrayBuffer` result is moved. */
type ThreadWork = Record<string, (input: never) => unknown>
type Input<Work extends ThreadWork, Name extends keyof Work> = Parameters<Work[Name]>[0]
type Output<Work extends ThreadWork, Name extends keyof Work> = Awaited<ReturnType<Work[Name]>>

interface ThreadRequest {
  id: number
  name: string
  input: never
}

interface ThreadReply {
  id: number
  result?: unknown
  /** An error as it crosses the thread boundary. */
  error?: { name: string; message: string } & Partial<KnownError>
}

interface Thread {
  worker: Worker
  waiting: Map<number, PromiseWithResolvers<unknown>>
  idle?: NodeJS.Timeout
}

/** An idle thread holds several megabytes, so it ends after this time. */
const IDLE_TIMEOUT = 60_000

interface ThreadsOptions {
  /** Requests per thread before another thread starts; small ones finish before a new thread would be ready. */
  requestsEach?: number
  /** Threads to keep alive when idle, for work that shouldn't wait for a thread to start. */
  kept?: number
}

/** A pool of threads that run one module's work. It grows when all are busy and shrinks when idle. */
export class Threads<Work extends ThreadWork> {
  readonly count = Math.max(1, Math.min(4, availableParallelism() - 1))
  #module: URL
  #options: Required<ThreadsOptions>
  #threads: Thread[] = []
  #lastId = 0

  /** The module calls `serveThread`. */
  constructor(module: URL, { requestsEach = 1, kept = 0 }: ThreadsOptions = {}) {
    this.#module = module
    this.#options = { requestsEach, kept }
  }

  /** The buffers in `transfer` are moved to the thread, and are empty here afterwards. */
  async run<Name extends keyof Work & string>(
    name: Name,
    input: Input<Work, Name>,
    transfer: ArrayBuffer[] = [],
  ): Promise<Output<Work, Name>> {
    const thread = this.#leastBusy()
    const { worker, waiting } = thread
    clearTimeout(thread.idle)
    const id = ++this.#lastId
    const answer = Promise.withResolvers<unknown>()
    waiting.set(id, answer)
    worker.ref()
    worker.postMessage({ id, name, input }, transfer)
    try {
      return (await answer.promise) as Output<Work, Name>
    } finally {
      waiting.delete(id)
      if (waiting.size === 0) {
        worker.unref() // an idle thread doesn't keep the process alive
        thread.idle = setTimeout(() => {
          if (this.#threads.length > this.#options.kept) this.#end(thread)
        }, IDLE_TIMEOUT).unref()
      }
    }
  }

  /** Runs work on a stranger's input in a thread of its own, which the signal ends, and so does too much memory. */
  async runAlone<Name extends keyof Work & string>(
    name: Name,
    input: Input<Work, Name>,
    { signal, maxMegabytes }: { signal: AbortSignal; maxMegabytes: number },
  ): Promise<Output<Work, Name>> {
    signal.throwIfAborted()
    const worker = new Worker(this.#module, { resourceLimits: { maxOldGenerationSizeMb: maxMegabytes } })
    try {
      worker.postMessage({ id: 0, name, input })
      const [{ result, error }] = (await once(worker, 'message', { signal })) as [ThreadReply]
      if (error) throw Object.assign(new Error(error.message), error)
      return result as Output<Work, Name>
    } catch (error) {
      signal.throwIfAborted() // with its own reason
      throw error
    } finally {
      void worker.terminate()
    }
  }

  #leastBusy(): Thread {
    const least = this.#threads.toSorted((a, b) => a.waiting.size - b.waiting.size)[0]
    const isEnough =
      least && (least.waiting.size < this.#options.requestsEach || this.#threads.length === this.count)
    return isEnough ? least : this.#start()
  }

  #start(): Thread {
    const thread: Thread = { worker: new Worker(this.#module), waiting: new Map() }
    thread.worker.on('message', ({ id, result, error }: ThreadReply) => {
      if (error) thread.waiting.get(id)?.reject(Object.assign(new Error(error.message), error))
      else thread.waiting.get(id)?.resolve(result)
    })
    thread.worker.on('error', (error) => {
      this.#end(thread)
      for (const { reject } of thread.waiting.values()) reject(error)
    })
    this.#threads.push(thread)
    return thread
  }

  #end(thread: Thread) {
    clearTimeout(thread.idle)
    this.#threads = this.#threads.filter((other) => other !== thread)
    void thread.worker.terminate()
  }
}

/** Answers the requests of the `Threads` that started this thread. */
export function serveThread(work: ThreadWork) {
  const answer = async ({ id, name, input }: ThreadRequest): Promise<ThreadReply> => {
    try {
      return { id, result: await work[name]!(input) }
    } catch (error) {
      const { name: kind, message, code, values } = error as Error & Partial<KnownError>
      return { id, error: { name: kind, message, code, values } }
    }
  }
  parentPort?.on('message', (request: ThreadRequest) => {
    void answer(request).then((reply) =>
      parentPort!.postMessage(reply, reply.result instanceof ArrayBuffer ? [reply.result] : []),
    )
  })
}

/** What a thread polls with `isStopped`: while it is busy, it receives no messages. */
export type StopFlag = Int32Array<SharedArrayBuffer>

export function stopFlag(signal?: AbortSignal): StopFlag {
  const flag = new Int32Array(new SharedArrayBuffer(4))
  const stop = () => void Atomics.store(flag, 0, 1)
  if (signal?.aborted) stop()
  signal?.addEventListener('abort', stop)
  return flag
}

export function isStopped(flag: StopFlag): boolean {
  return Atomics.load(flag, 0) !== 0
}
