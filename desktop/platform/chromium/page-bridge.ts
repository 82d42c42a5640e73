/*
 * Gives the interface's page an object through which its scripts call the desktop side and hear
 * events from it. In the page, `connect` numbers a call and posts it through a DevTools binding;
 * `#answer` checks it, passes it to the endpoint and has `#deliver` run an expression that settles
 * the waiting promise. `send` uses the same way back for events. Both directions depend on
 * `#trustedContext`: calls from another context are dropped, and so are events while there is
 * none.
 */
import { errorMessage } from '#shared/core/error-message.ts'
import { parseJson } from '#shared/core/parse-json.ts'
import { isRecord } from '#shared/core/record.ts'
import { createBridge, type BridgeTransport } from '#shared/desktop/create-bridge.ts'
import { ignoreClosedTarget } from '../devtools.ts'
import { withoutFragment, type BridgeEndpoint } from '../window.ts'
import type { ChromiumPage } from './page.ts'

const BINDING = 'brivaltoBinding'
const RECEIVER = 'brivaltoReceiver'

type Delivery = { id: number; value?: unknown; error?: string } | { channel: string; data: unknown[] }

/** `brivaltoDesktop` over a DevTools binding. Calls travel as JSON, answers as an expression for the page to run. */
export class PageBridge {
  #page: ChromiumPage
  #endpoint: BridgeEndpoint
  /** The top frame's script context, while it shows the interface. */
  #trustedContext: number | undefined

  constructor(page: ChromiumPage, endpoint: BridgeEndpoint) {
    this.#page = page
    this.#endpoint = endpoint
  }

  /**
   * Await this before the interface loads, since the injected script runs only in documents
   * created afterwards. The context events need the Runtime domain, which the page enables in its
   * constructor.
   */
  async install() {
    const { devtools, targetId } = this.#page
    const { pageUrl, facts } = this.#endpoint
    devtools.on('Runtime.executionContextsCleared', () => (this.#trustedContext = undefined))
    devtools.on('Runtime.executionContextCreated', ({ context }) => {
      const { frameId, isDefault } = context.auxData as { frameId?: string; isDefault?: boolean }
      // A top frame has the id of its target. `isDefault` leaves out isolated worlds in the same
      // frame, whose creation must not replace the stored id.
      if (frameId === targetId && isDefault)
        this.#trustedContext = this.#showsInterface ? context.id : undefined
    })
    devtools.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING) void this.#answer(payload, executionContextId)
    })
    // The binding appears in every frame of the process; this script runs first in each and takes it away.
    const source = `{
      const post = globalThis.${BINDING}
      delete globalThis.${BINDING}
      if (window === top && location.href.split('#')[0] === ${JSON.stringify(pageUrl)}) {
        const { transport, receive } = (${String(connect)})(post)
        Object.defineProperties(globalThis, {
          ${RECEIVER}: { value: receive },
          brivaltoDesktop: { value: (${String(createBridge)})(${JSON.stringify(facts)}, transport) },
        })
      }
    }`
    await Promise.all([
      devtools.send('Runtime.addBinding', { name: BINDING }),
      devtools.send('Page.addScriptToEvaluateOnNewDocument', { source }),
    ])
  }

  send(channel: string, data: unknown[]) {
    if (this.#trustedContext !== undefined) this.#deliver(this.#trustedContext, { channel, data })
  }

  get #showsInterface() {
    return withoutFragment(this.#page.url) === this.#endpoint.pageUrl
  }

  async #answer(payload: string, context: number) {
    // Another frame has no receiver, so a refusal couldn't reach it.
    if (context !== this.#trustedContext) return
    const call = parseJson(payload)
    if (
      !isRecord(call) ||
      typeof call.id !== 'number' ||
      typeof call.channel !== 'string' ||
      !Array.isArray(call.args)
    )
      return
    // Undoes the boxing of `connect`: the arguments 1 and `undefined` travel as
    // `[{"value":1},{}]`, and the absent member reads as `undefined` again.
    const args = call.args.map((boxed: unknown) => (isRecord(boxed) ? boxed.value : undefined))
    const answer = await this.#endpoint.call(call.channel, args, this.#showsInterface).then(
      (value) => ({ value }),
      (error: unknown) => ({ error: errorMessage(error) }),
    )
    // The document may have gone while the endpoint worked. Its answer is dropped then, for the
    // promise that waited went with the context.
    if (context === this.#trustedContext) this.#deliver(context, { id: call.id, ...answer })
  }

  #deliver(contextId: number, delivery: Delivery) {
    const expression = `${RECEIVER}(${toExpression(delivery)})`
    this.#page.devtools.send('Runtime.evaluate', { expression, contextId }).catch(ignoreClosedTarget)
  }
}

/** Like JSON, but it keeps bytes and `undefined`. */
function toExpression(value: unknown): string {
  // Offset and length count, since an array may cover only a part of its buffer, as Node's pooled
  // buffers do.
  if (value instanceof Uint8Array) {
    return `Uint8Array.fromBase64("${Buffer.from(value.buffer, value.byteOffset, value.length).toString('base64')}")`
  }
  if (Array.isArray(value)) return `[${value.map(toExpression).join()}]`
  if (!isRecord(value)) return JSON.stringify(value) ?? 'undefined'
  // The keys are computed ones, since a plain `"__proto__"` in a literal would set the prototype
  // instead of a member. `{ a: [1, undefined] }` becomes `{["a"]:[1,undefined]}`.
  return `{${Object.entries(value)
    .map(([name, member]) => `[${JSON.stringify(name)}]:${toExpression(member)}`)
    .join()}}`
}

/** Runs in the page, so it must use nothing outside itself. */
function connect(post: (payload: string) => void) {
  const calls = new Map<number, PromiseWithResolvers<unknown>>()
  const listeners = new Set<{ channel: string; listener: (...data: unknown[]) => void }>()
  let lastId = 0
  const transport: BridgeTransport = {
    async invoke(channel, args) {
      const id = ++lastId
      // Boxed, since an array in JSON turns `undefined` into `null`.
      post(JSON.stringify({ id, channel, args: args.map((value) => ({ value })) }))
      // Registering after the post is early enough: the answer comes as an evaluation of its own,
      // which can't start before this synchronous stretch has ended.
      const call = Promise.withResolvers<unknown>()
      calls.set(id, call)
      return await call.promise
    },
    listen(channel, listener) {
      const entry = { channel, listener }
      listeners.add(entry)
      return () => void listeners.delete(entry)
    },
  }
  const receive = (delivery: Delivery) => {
    if ('channel' in delivery) {
      for (const { channel, listener } of listeners) {
        // In a microtask of its own, a listener that throws stops neither the others nor the
        // delivery. One that is removed meanwhile still gets this event.
        if (channel === delivery.channel) queueMicrotask(() => listener(...delivery.data))
      }
      return
    }
    const call = calls.get(delivery.id)
    // Removed before it is settled, so a second answer with this id finds nothing and is ignored.
    calls.delete(delivery.id)
    if (delivery.error === undefined) call?.resolve(delivery.value)
    else call?.reject(new Error(delivery.error))
  }
  return { transport, receive }
}
