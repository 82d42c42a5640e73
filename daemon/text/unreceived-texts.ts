import type { ServerResponse } from 'node:http'
import type { ResumeQuery } from '#shared/canvas/text-api.ts'
import { withCode } from '#shared/core/known-errors.ts'
import { RequestError } from '../core/http/error-reply.ts'

/** Long enough for a reload. Later, the references of the same request may have changed. */
const KEPT_MS = 10 * 60_000

interface TextOrder {
  params: unknown
  body: unknown
  query: ResumeQuery
}

/** Texts whose page was reloaded or closed before they came. The same request gets them: their model is paid. */
export class UnreceivedTexts<Text> {
  #texts = new Map<string, Promise<Text>>()

  /** The answer to a request, which `write` gives unless it is being written already or waits for its page. */
  async answer(
    { params, body, query }: TextOrder,
    response: ServerResponse,
    write: () => Promise<Text>,
  ): Promise<Text> {
    const key = JSON.stringify([params, body])
    let text = this.#texts.get(key)
    // By now, the same request may have ordered another one.
    const forget = () => this.#texts.get(key) === text && this.#texts.delete(key)
    if (!text) {
      if (query.resume)
        throw withCode('text_interrupted', new RequestError(410, 'Writing was interrupted. Try again.'))
      text = write()
      this.#texts.set(key, text)
      text.then(() => setTimeout(forget, KEPT_MS).unref(), forget)
    }
    response.once('finish', forget)
    return text
  }
}
