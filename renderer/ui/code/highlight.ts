/** A stretch of code and what it is: "keyword", "string" and so on. */
export type CodePiece = [text: string, kind?: string]

/** The pieces of a whole text. Typed arrays, since receiving 80,000 small arrays from the worker blocks the page for 50 ms. */
export interface Highlighting {
  /** Where each piece ends in the text. */
  ends: Uint32Array
  /** Each piece's index in `names`. */
  kinds: Uint8Array
  names: (string | undefined)[]
}

export interface HighlightRequest {
  code: string
  language: string
}
export type HighlightAnswer = 'started' | { highlighting?: Highlighting }

/** Some inputs take highlight.js quadratic time: 40,000 letters in a row need two seconds. */
const JOB_TIMEOUT = 3000

/** Colours code in a worker, one job at a time. A job that runs too long ends its worker; the next job gets a new one. */
export class Highlighter {
  #worker: Worker | undefined
  #queue: Promise<unknown> = Promise.resolve()
  #abandon: (() => void) | undefined

  /** Resolves to `undefined` when the code stays plain: an unknown language, a timeout, or an aborted signal. */
  highlight(code: string, language: string, signal?: AbortSignal): Promise<Highlighting | undefined> {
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
    const { promise, resolve } = Promise.withResolvers<Highlighting | undefined>()
    let timer: ReturnType<typeof setTimeout> | undefined
    this.#worker ??= new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' })
    this.#abandon = () => resolve(undefined)
    this.#worker.onerror = () => this.close()
    this.#worker.onmessage = ({ data }: MessageEvent<HighlightAnswer>) => {
      // The time that the worker takes to load doesn't count against the job.
      if (data === 'started') timer = setTimeout(() => this.close(), JOB_TIMEOUT)
      else resolve(data.highlighting)
    }
    this.#worker.postMessage(request)
    return promise.finally(() => clearTimeout(timer))
  }
}

/** The pieces of `text`, which begins at `offset` of the highlighted code. */
export function codePieces({ ends, kinds, names }: Highlighting, text: string, offset = 0): CodePiece[] {
  const pieces: CodePiece[] = []
  let at = ends.findIndex((end) => end > offset)
  for (let start = 0; start < text.length; at++) {
    const end = (ends[at] ?? Infinity) - offset
    pieces.push([text.slice(start, end), names[kinds[at] ?? 0]])
    start = end
  }
  return pieces
}
