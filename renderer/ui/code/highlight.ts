/** A stretch of code and what it is: "keyword", "string" and so on. */
export type CodePiece = [text: string, kind?: string]

export interface HighlightRequest {
  code: string
  language: string
}
export type HighlightAnswer = 'started' | { pieces?: CodePiece[] }

/** Some inputs take highlight.js quadratic time: 40,000 letters in a row need two seconds. */
const JOB_TIMEOUT = 3000

/** Colours code in a worker, one job at a time. A job that runs too long ends its worker; the next job gets a new one. */
export class Highlighter {
  #worker: Worker | undefined
  #queue: Promise<unknown> = Promise.resolve()
  #abandon: (() => void) | undefined

  /** Resolves to `undefined` when the code stays plain: an unknown language, a timeout, or an aborted signal. */
  highlight(code: string, language: string, signal?: AbortSignal): Promise<CodePiece[] | undefined> {
    const job = this.#queue.then(() => (signal?.aborted ? undefined : this.#run({ code, language })))
    this.#queue = job
    return job
  }

  /** Ends the worker and its running job. */
  close() {
    this.#worker?.terminate()
    this.#worker = undefined
    this.#abandon?.()
  }

  #run(request: HighlightRequest) {
    const { promise, resolve } = Promise.withResolvers<CodePiece[] | undefined>()
    let timer: ReturnType<typeof setTimeout> | undefined
    this.#worker ??= new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' })
    this.#abandon = () => resolve(undefined)
    this.#worker.onerror = () => this.close()
    this.#worker.onmessage = ({ data }: MessageEvent<HighlightAnswer>) => {
      // The time that the worker takes to load doesn't count against the job.
      if (data === 'started') timer = setTimeout(() => this.close(), JOB_TIMEOUT)
      else resolve(data.pieces)
    }
    this.#worker.postMessage(request)
    return promise.finally(() => clearTimeout(timer))
  }
}
