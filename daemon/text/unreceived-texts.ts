import type { ServerResponse } from 'node:http'

/** Long enough for a reload. Later, the references of the same request may have changed. */
const KEPT_MS = 10 * 60_000

/** Texts whose page was reloaded or closed before they came. The same request gets them: their model is paid. */
export class UnreceivedTexts<Text> {
  #texts = new Map<string, Promise<Text>>()

  /** The answer to a request, which `write` gives unless it is being written already or waits for its page. */
  answer(request: object, response: ServerResponse, write: () => Promise<Text>): Promise<Text> {
    const key = JSON.stringify(request)
    const forget = () => void this.#texts.delete(key)
    let text = this.#texts.get(key)
    if (!text) {
      text = write()
      this.#texts.set(key, text)
      text.then(() => setTimeout(forget, KEPT_MS).unref(), forget)
    }
    response.once('finish', forget)
    return text
  }
}
