/*
 * Runs the tool calls that reach a plugin's page and reports on each through the one `send`
 * function: accepted, then progress, then a result or an error. `receive` starts a run or aborts a
 * running one by its call number. A call may come before its handler, so `handle` fires an event
 * named after the tool, and a waiting run looks in the map again.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import type { PluginUiToolCall, PluginUiToolMessage } from '#shared/plugins/pages/protocol.ts'
import type { ToolHandler } from '../../index.js'

/** A call can open the panel, and so arrive before the page's script has registered its handlers. */
const HANDLER_WAIT = 5000

/** The tools that this page answers. */
export class PageTools {
  #send: (message: PluginUiToolMessage) => void
  #handlers = new Map<string, ToolHandler<never>>()
  #registered = new EventTarget()
  #running = new Map<number, AbortController>()

  constructor(send: (message: PluginUiToolMessage) => void) {
    this.#send = send
  }

  handle(name: string, handler: ToolHandler<never>): () => void {
    this.#handlers.set(name, handler)
    this.#registered.dispatchEvent(new Event(name))
    return () => {
      // A handler set later under the same name stays when the older one's remover is called.
      if (this.#handlers.get(name) === handler) this.#handlers.delete(name)
    }
  }

  receive(message: PluginUiToolCall) {
    if ('cancel' in message) this.#running.get(message.toolCall)?.abort()
    else void this.#run(message.toolCall, message.name, message.input)
  }

  async #run(toolCall: number, name: string, input: unknown) {
    const stop = new AbortController()
    this.#running.set(toolCall, stop)
    try {
      const handler = this.#handlers.get(name) ?? (await this.#awaitHandler(name))
      // A cancel that came during the wait takes effect here, before the handler starts.
      stop.signal.throwIfAborted()
      this.#send({ toolCall, accepted: true })
      const progress = (text: string) => this.#send({ toolCall, progress: text })
      const result = await handler(input as never, { signal: stop.signal, progress })
      this.#send({ toolCall, result: result ?? null }) // throws for what can't be cloned
    } catch (error) {
      this.#send({ toolCall, error: errorMessage(error) })
    } finally {
      this.#running.delete(toolCall)
    }
  }

  async #awaitHandler(name: string) {
    const signal = AbortSignal.timeout(HANDLER_WAIT)
    await new Promise((resolve) => {
      // The timeout resolves the promise too, so the lookup below decides between success and the
      // error.
      this.#registered.addEventListener(name, resolve, { signal })
      signal.addEventListener('abort', resolve)
    })
    const handler = this.#handlers.get(name)
    if (handler) return handler
    throw new Error(`The panel's page has no handler for the tool ${name}`)
  }
}
