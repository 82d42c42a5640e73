import type { PluginUiEvent, PluginUiReply, PluginUiToolCall } from '#shared/plugins/pages/protocol.ts'
import type { HostEvent, HostEvents } from '../../index.js'
import { PageTools } from './page-tools.ts'

/** The page's end of the port: requests with their replies, the window's events, and its tool calls. */
export class Channel {
  readonly tools: PageTools
  #port: MessagePort
  #nextId = 0
  #waiting = new Map<number, PromiseWithResolvers<unknown>>()
  #events = new EventTarget() // a listener that throws is reported, and the others still run

  constructor(port: MessagePort) {
    this.#port = port
    this.tools = new PageTools((message) => port.postMessage(message))
    port.addEventListener('message', ({ data }) => this.#receive(data))
    port.start()
  }

  async request<Result>(method: string, params?: object): Promise<Result> {
    const id = this.#nextId++
    this.#port.postMessage({ id, method, ...(params && { params }) }) // throws for what can't be cloned
    const reply = Promise.withResolvers<unknown>()
    this.#waiting.set(id, reply)
    return reply.promise as Promise<Result>
  }

  on<Name extends keyof HostEvents>(event: Name, listener: (message: HostEvent<Name>) => void): () => void {
    const hear = (heard: Event) => listener((heard as CustomEvent).detail)
    this.#events.addEventListener(event, hear)
    return () => this.#events.removeEventListener(event, hear)
  }

  #receive(message: PluginUiReply | PluginUiEvent | PluginUiToolCall) {
    if ('toolCall' in message) this.tools.receive(message)
    else if ('event' in message)
      this.#events.dispatchEvent(new CustomEvent(message.event, { detail: message }))
    else this.#settle(message)
  }

  #settle(reply: PluginUiReply) {
    const waiting = this.#waiting.get(reply.id)
    this.#waiting.delete(reply.id)
    if ('error' in reply) waiting?.reject(new Error(reply.error))
    else waiting?.resolve(reply.result)
  }
}
