/** Where `fetch` keeps the dispatcher that it uses by default: the proxy's, once one is set. */
const GLOBAL_DISPATCHER = Symbol.for('undici.globalDispatcher.1')

interface Dispatcher {
  dispatch(options: object, handler: unknown): boolean
}

const dispatcher: Dispatcher = {
  dispatch: (options, handler) =>
    (Reflect.get(globalThis, GLOBAL_DISPATCHER) as Dispatcher).dispatch(
      { ...options, headersTimeout: 0, bodyTimeout: 0 },
      handler,
    ),
}

/** For `fetch`, which gives up after five minutes without data. The request needs a signal that ends it. */
export const WITHOUT_TIMEOUTS = { dispatcher } as RequestInit
