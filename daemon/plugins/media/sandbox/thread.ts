import { readFileSync } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { EvalFlags, JSException, MAX_STACK_SIZE, QuickJS, type JSValueHandle } from 'quickjs-wasi'
import { errorMessage } from '#shared/core/error-message.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import {
  MEDIA_SANDBOX_FETCHES,
  MEDIA_SANDBOX_MEMORY_BYTES,
  type FromThread,
  type ThreadCall,
  type ToThread,
} from './messages.ts'

const RESULT_MAX_CHARACTERS = 48 * 1024 * 1024
const LOG_LINE_MAX_CHARACTERS = 2000
/** The most lines of one call. An adapter that logs in a loop would otherwise fill the service's memory and its log. */
const LOG_LINES_MAX = 200
/** The service parses what an adapter returns or sends in one go, and answers nobody else meanwhile. */
const MAX_VALUES = 500_000
const REQUEST_REFUSAL = 'host.fetch takes a URL and an object'

const prelude = readFileSync(new URL('prelude.js', import.meta.url), 'utf8')

/** A failure whose message is already worded for the caller. */
class StepFailure extends Error {}

/** One adapter step in a virtual machine of its own. The machine is dropped with this object. */
class AdapterStep {
  #call: ThreadCall
  #vm!: QuickJS
  #settle!: JSValueHandle
  #describe!: JSValueHandle
  /** Milliseconds that the script has run so far. */
  #used = 0
  /** When the script was entered, while it runs. */
  #entered: number | undefined
  #openRequests = 0
  #logLines = 0
  #failed = Promise.withResolvers<never>()

  constructor(call: ThreadCall) {
    this.#call = call
    this.#failed.promise.catch(() => {}) // an answer may fail after the step has ended
  }

  /** The JSON text of the step's result. */
  async run(): Promise<string> {
    const { file, cpuMs } = this.#call
    try {
      return await Promise.race([this.#result(), this.#failed.promise])
    } catch (error) {
      if (this.#used > cpuMs) throw new Error(`${file} ran for more than ${cpuMs / 1000} seconds`)
      throw error instanceof StepFailure ? error : new Error(`${file}: ${errorMessage(error)}`)
    }
  }

  /** Hands over the outcome of a request, and runs the code that waits for it. */
  answer({ id, answer, refusal }: Extract<ToThread, { type: 'answer' }>) {
    this.#openRequests--
    try {
      const { body = refusal!, ...head } = answer ?? {}
      const texts = [id, body, ...(answer ? [JSON.stringify(head)] : [])]
      this.#enter(() => this.#callWithTexts(this.#settle, texts).dispose())
    } catch (error) {
      this.#failed.reject(error)
    }
  }

  async #result(): Promise<string> {
    const { source, file, kind, step, args, cpuMs } = this.#call
    const vm = (this.#vm = await QuickJS.create({
      wasm: workerData as WebAssembly.Module,
      memoryLimit: MEDIA_SANDBOX_MEMORY_BYTES,
      maxStackSize: MAX_STACK_SIZE,
      interruptHandler: () =>
        this.#entered !== undefined && this.#used + performance.now() - this.#entered > cpuMs,
    }))
    vm.setProp(vm.global, '__brivaltoFetch', vm.newFunction('fetch', this.#fetch))
    vm.setProp(vm.global, '__brivaltoLog', vm.newFunction('log', this.#log))
    const parts = this.#enter(() => vm.evalCode(prelude, '<brivalto>'))
    const call = parts.getProp('0')
    this.#settle = parts.getProp('1')
    this.#describe = parts.getProp('2')

    const exports = await this.#settled(`${file} failed to load`, () =>
      vm.evalCode(source, file, EvalFlags.TYPE_MODULE),
    )
    const value = await this.#settled(`${file} ${kind}.${step} failed`, () =>
      this.#callWithTexts(call, [kind, step, JSON.stringify(args)], exports),
    )
    if (vm.typeof(value) !== 'string')
      throw new StepFailure(`${file} ${kind}.${step} returned what isn't data`)
    const text = value.toString()
    if (text.length > RESULT_MAX_CHARACTERS)
      throw new StepFailure(`${file} ${kind}.${step} returned more than 48 MB`)
    if (hasTooManyValues(text))
      throw new StepFailure(`${file} ${kind}.${step} returned more than ${MAX_VALUES} values`)
    return text
  }

  /** Frees the texts at once. They can be large, and the machine has little memory. */
  #callWithTexts(target: JSValueHandle, texts: string[], ...others: JSValueHandle[]): JSValueHandle {
    const vm = this.#vm
    return vm.withScope((scope) =>
      scope.escape(
        vm.callFunction(target, vm.undefined, ...others, ...texts.map((text) => vm.newString(text))),
      ),
    )
  }

  /** The one way into the machine: it measures the script's own time, and runs the jobs that became ready. */
  #enter<Result>(operation: () => Result): Result {
    post({ type: 'entered' })
    this.#entered = performance.now()
    let result: Result
    try {
      result = operation()
      this.#vm.executePendingJobs()
    } finally {
      this.#used += performance.now() - this.#entered
      this.#entered = undefined
      post({ type: 'left', usedMs: this.#used })
    }
    // An async function that the engine has interrupted never settles.
    if (this.#used > this.#call.cpuMs) throw new Error('interrupted')
    return result
  }

  /** Waits for a promise of the machine, which settles only while the machine is entered. */
  async #settled(failure: string, start: () => JSValueHandle): Promise<JSValueHandle> {
    const vm = this.#vm
    const outcome = await this.#started(failure, start)
    if ('value' in outcome) return outcome.value
    const description = this.#enter(() => vm.callFunction(this.#describe, vm.undefined, outcome.error))
    throw new StepFailure(`${failure}: ${description.toString()}`)
  }

  #started(failure: string, start: () => JSValueHandle) {
    try {
      return this.#vm.resolvePromise(this.#enter(start))
    } catch (error) {
      if (!(error instanceof JSException)) throw error
      throw new StepFailure(`${failure}: ${error.message.slice(0, 1000)}`) // a syntax error
    }
  }

  /** Returns `undefined`, or why the request isn't sent. */
  #fetch = (id?: JSValueHandle, text?: JSValueHandle): JSValueHandle => {
    const vm = this.#vm
    const json = text?.toString() ?? ''
    if (hasTooManyValues(json)) return vm.newString(`host.fetch takes up to ${MAX_VALUES} values`)
    const request = parseJson(json)
    if (!id || !isRecord(request)) return vm.newString(REQUEST_REFUSAL)
    const { readOnly } = this.#call
    if (readOnly && !isRead(request)) return vm.newString(readOnly)
    if (this.#openRequests === MEDIA_SANDBOX_FETCHES)
      return vm.newString(`host.fetch allows ${MEDIA_SANDBOX_FETCHES} requests at a time`)
    this.#openRequests++
    post({ type: 'fetch', id: id.toString(), request: json })
    return vm.undefined
  }

  #log = (line?: JSValueHandle): JSValueHandle => {
    if (line && this.#logLines++ < LOG_LINES_MAX)
      post({ type: 'log', line: line.toString().slice(0, LOG_LINE_MAX_CHARACTERS) })
    return this.#vm.undefined
  }
}

/** Counts the commas and brackets inside texts too: no honest step comes near the limit. */
function hasTooManyValues(json: string) {
  return json.split(/[,[{]/, MAX_VALUES + 1).length > MAX_VALUES
}

function isRead({ method = 'GET', ...request }: Record<string, unknown>) {
  const isPlain = !('submission' in request || 'reuse' in request || 'multipart' in request)
  return isPlain && typeof method === 'string' && ['GET', 'HEAD'].includes(method.toUpperCase())
}

function post(message: FromThread) {
  parentPort!.postMessage(message)
}

let running: AdapterStep | undefined

parentPort!.on('message', (message: ToThread) => {
  if (message.type === 'answer') return running?.answer(message)
  running = new AdapterStep(message.call)
  running
    .run()
    .then(
      (value) => post({ type: 'done', value }),
      (error: Error) => post({ type: 'failed', message: error.message }),
    )
    .finally(() => (running = undefined))
})
