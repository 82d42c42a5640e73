import { hash } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import type { ResumeQuery, Unfinished, Written } from '#shared/canvas/text-api.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { RequestError } from '../core/http/error-reply.ts'

/** Long enough for a reload. Later, the references of the same request may have changed. */
const KEPT_MS = 10 * 60_000
/** How long a request waits for the model. */
const ANSWER_MS = 200

interface TextRequest {
  routeOptions: { url?: string }
  params: unknown
  body: unknown
  query: ResumeQuery
}

interface OrderedText {
  text: Promise<Written>
  writing: AbortController
  /** The same request writes a new one, unless it resumes. */
  isReceived: boolean
  /** Ends it when no page has asked for it for a while. */
  limit?: NodeJS.Timeout
}

/** Texts that models write, or that wait for a page that was reloaded or closed: their model is paid. */
export class UnreceivedTexts {
  #texts = new Map<string, OrderedText>()

  /** Has the text written, unless the same request has ordered it before. */
  order<Text extends Written>(
    { routeOptions, params, body, query }: TextRequest,
    write: (signal: AbortSignal) => Promise<Text>,
  ): Promise<Text | Unfinished> {
    const id = hash('sha256', JSON.stringify([routeOptions.url, params, body]))
    const isNew = this.#texts.get(id)?.isReceived ?? true
    if (isNew && !query.resume) this.#write(id, write)
    return this.receive(id) as Promise<Text | Unfinished>
  }

  async receive(id: string): Promise<Written | Unfinished> {
    const ordered = this.#texts.get(id)
    if (!ordered) throw interruption()
    clearTimeout(ordered.limit)
    ordered.limit = setTimeout(() => this.stop(id), KEPT_MS).unref()
    const text = await Promise.race([ordered.text, pause(ANSWER_MS)])
    if (!text) return { status: 'writing', id }
    ordered.isReceived = true
    return text
  }

  /** Ends the request to the model, whoever else waits for the text. */
  stop(id: string) {
    const ordered = this.#texts.get(id)
    this.#texts.delete(id)
    clearTimeout(ordered?.limit)
    ordered?.writing.abort(interruption())
  }

  #write(id: string, write: (signal: AbortSignal) => Promise<Written>) {
    this.stop(id)
    const writing = new AbortController()
    const text = write(writing.signal).finally(() => writing.signal.throwIfAborted())
    const ordered = { text, writing, isReceived: false }
    text.catch(() => (ordered.isReceived = true)) // a failure is no answer to a new request
    this.#texts.set(id, ordered)
  }
}

function interruption() {
  return withCode('text_interrupted', new RequestError(410, 'Writing was interrupted. Try again.'))
}
