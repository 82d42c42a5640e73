import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { Worker } from 'node:worker_threads'
import { errorMessage } from '#shared/core/error-message.ts'
import { untilAborted } from '../../../core/until-aborted.ts'
import type { FromThread, HostFetchAnswer, HostFetchRequest, ThreadCall, ToThread } from './messages.ts'

export type { HostFetchAnswer, HostFetchRequest } from './messages.ts'

export const MEDIA_SANDBOX_CPU_MS = 2000
/** Many vendors answer only with the result, and on a slow line a model takes minutes to send. */
export const MEDIA_SANDBOX_CALL_MS = 10 * 60_000

/** The engine stops a script by itself, unless it hangs where the engine doesn't look. Then its thread is ended. */
const INTERRUPT_GRACE_MS = 500
/** An idle thread may still hold the memory of its last machine. */
const IDLE_TIMEOUT_MS = 20_000
const IDLE_THREADS = 4

/** An adapter's failure, in a sentence that begins with its file. */
export class MediaSandboxError extends Error {}

export interface MediaAdapterCall extends Omit<ThreadCall, 'cpuMs'> {
  /** Carries out `host.fetch`. Its failures reach the adapter with their message. */
  fetch: (request: HostFetchRequest, signal: AbortSignal) => Promise<HostFetchAnswer>
  log?: (line: string) => void
  signal?: AbortSignal
  cpuMs?: number
  /** For the whole call, with its requests. */
  callMs?: number
}

/** Runs one step of an adapter in a thread and a virtual machine of its own. The result is plain JSON data. */
export async function runMediaAdapter(call: MediaAdapterCall): Promise<unknown> {
  const { file, callMs = MEDIA_SANDBOX_CALL_MS, signal } = call
  signal?.throwIfAborted()
  const ended = new AbortController()
  const end = (message: string) => ended.abort(new MediaSandboxError(`${file} ${message}`))
  const timer = setTimeout(() => end(`took longer than ${callMs / 1000} seconds`), callMs)
  const stopped = signal ? AbortSignal.any([signal, ended.signal]) : ended.signal
  try {
    const compiled = await loadEngine()
    stopped.throwIfAborted()
    const [idle] = idleThreads
    return await (idle ?? new AdapterThread(compiled)).run(call, stopped)
  } finally {
    clearTimeout(timer)
    end('finished') // cancels the requests that are still under way
  }
}

let engine: Promise<WebAssembly.Module> | undefined

/** Compiled once, for all threads. After a failure, the next call tries again. */
function loadEngine() {
  engine ??= readFile(createRequire(import.meta.url).resolve('quickjs-wasi/quickjs.wasm'))
    .then((bytes) => WebAssembly.compile(bytes))
    .catch((error: unknown) => {
      engine = undefined
      throw error
    })
  return engine
}

const idleThreads = new Set<AdapterThread>()

/** Runs one call at a time, so that ending a thread harms no other call. */
class AdapterThread {
  #worker: Worker
  #idle: NodeJS.Timeout | undefined

  constructor(compiled: WebAssembly.Module) {
    this.#worker = new Worker(new URL('thread.ts', import.meta.url), { workerData: compiled, env: {} })
    this.#worker.on('error', () => idleThreads.delete(this)) // unheard, it would end the service
  }

  async run(call: MediaAdapterCall, signal: AbortSignal): Promise<unknown> {
    const { source, file, kind, step, args, readOnly, cpuMs = MEDIA_SANDBOX_CPU_MS } = call
    const result = Promise.withResolvers<unknown>()
    const fail = (message: string) => result.reject(new MediaSandboxError(message))
    let isFinished = false
    let usedMs = 0
    let watchdog: NodeJS.Timeout | undefined

    const answer = async (id: string, request: string) => {
      const outcome = await call.fetch(JSON.parse(request) as HostFetchRequest, signal).then(
        (answer) => ({ answer }),
        (error: unknown) => ({ refusal: errorMessage(error) }),
      )
      if (!isFinished && !signal.aborted) this.#post({ type: 'answer', id, ...outcome })
    }
    const receive = (message: FromThread) => {
      if (message.type === 'fetch') return void answer(message.id, message.request)
      if (message.type === 'log') return call.log?.(message.line)
      clearTimeout(watchdog)
      if (message.type === 'entered') {
        const end = () => fail(`${file} ran for more than ${cpuMs / 1000} seconds`)
        watchdog = setTimeout(end, cpuMs - usedMs + INTERRUPT_GRACE_MS)
      } else if (message.type === 'left') usedMs = message.usedMs
      else {
        isFinished = true
        if (message.type === 'done') result.resolve(JSON.parse(message.value))
        else fail(message.message)
      }
    }
    const crash = (error: Error) => fail(`${file}: ${error.message}`)

    idleThreads.delete(this)
    clearTimeout(this.#idle)
    this.#worker.ref()
    this.#worker.on('message', receive).on('error', crash)
    this.#post({ type: 'call', call: { source, file, kind, step, args, readOnly, cpuMs } })
    try {
      return await untilAborted(result.promise, signal)
    } finally {
      clearTimeout(watchdog)
      this.#worker.off('message', receive).off('error', crash)
      if (isFinished) this.#rest()
      else this.#end()
    }
  }

  #rest() {
    if (idleThreads.size === IDLE_THREADS) return this.#end()
    idleThreads.add(this)
    this.#worker.unref() // an idle thread doesn't keep the process alive
    this.#idle = setTimeout(() => {
      idleThreads.delete(this)
      this.#end()
    }, IDLE_TIMEOUT_MS).unref()
  }

  #end() {
    void this.#worker.terminate()
  }

  #post(message: ToThread) {
    this.#worker.postMessage(message)
  }
}
