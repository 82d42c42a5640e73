/** A stretch of code and what it is: "keyword", "string" and so on. */
export type CodePiece = [text: string, kind?: string]

export interface HighlightRequest {
  id: number
  code: string
  language: string
}
export interface HighlightAnswer {
  id: number
  pieces?: CodePiece[]
}

let worker: Worker | undefined
let lastId = 0
const waiting = new Map<number, (pieces: CodePiece[] | undefined) => void>()

/** The code in coloured pieces, or nothing for a language that we have no rules for. */
export function highlightCode(code: string, language: string): Promise<CodePiece[] | undefined> {
  worker ??= startWorker()
  const id = ++lastId
  worker.postMessage({ id, code, language } satisfies HighlightRequest)
  return new Promise((resolve) => waiting.set(id, resolve))
}

function startWorker() {
  const started = new Worker(new URL('./highlight-worker.ts', import.meta.url), { type: 'module' })
  started.onmessage = ({ data: { id, pieces } }: MessageEvent<HighlightAnswer>) => {
    waiting.get(id)?.(pieces)
    waiting.delete(id)
  }
  return started
}
