import type { BridgeAnswers, RequestChannel } from '#shared/desktop/channels.ts'

type Handler<Answer> = (...args: unknown[]) => Answer | Promise<Answer>

/** The handlers of the bridge's channels. Each takes calls only from the main window's top frame while it shows the interface. */
export class BridgeHost {
  #handlers = new Map<string, { invalidSource: string; handler: Handler<unknown> }>()

  get channels(): RequestChannel[] {
    return [...this.#handlers.keys()] as RequestChannel[]
  }

  /** `invalidSource` is the refusal for any other sender. Register before the main window opens. */
  handle<Channel extends RequestChannel>(
    channel: Channel,
    invalidSource: string,
    handler: Handler<BridgeAnswers[Channel]>,
  ) {
    this.#handlers.set(channel, { invalidSource, handler })
  }

  async call(channel: string, args: unknown[], isTrusted: boolean): Promise<unknown> {
    const entry = this.#handlers.get(channel)
    if (!entry) throw new Error(`No handler registered for '${channel}'`)
    if (!isTrusted) throw new Error(entry.invalidSource)
    return await entry.handler(...args)
  }
}

/** A text of 1 to `maxLength` characters. */
export function isText(value: unknown, maxLength: number): value is string {
  return typeof value === 'string' && value.length > 0 && value.length <= maxLength
}

/** One segment of a route. "." and ".." survive encoding and would name another route. */
export function validRouteId(value: unknown): value is string {
  return isText(value, 200) && !value.includes('/') && value !== '.' && value !== '..'
}

/** "publisher/name". */
export function validPluginId(value: unknown): value is string {
  const parts = typeof value === 'string' ? value.split('/') : []
  return parts.length === 2 && parts.every(validRouteId)
}
