/**
 * Puts a global bridge on pages whose query has `brivaltoPlaytest=1`, where calling `snapshot`
 * gives the game's own state with the client's added under `multiplayer`.
 */
type Bridge = Record<string | symbol, unknown>

const BRIDGE = '__BRIVALTO_PLAYTEST__'

let describe: (() => unknown) | undefined

/** On a playtest page, adds `multiplayer` to the bridge's snapshot. The game may set its own bridge before or after. */
export function addPlaytestSnapshot(snapshot: () => unknown): void {
  if (typeof location === 'undefined' || new URLSearchParams(location.search).get('brivaltoPlaytest') !== '1')
    return
  // A later client only swaps the function: the property is defined once, and `add` reads
  // `describe` at each call.
  const isInstalled = describe !== undefined
  describe = snapshot
  if (isInstalled) return

  let bridge = withSnapshot(Reflect.get(globalThis, BRIDGE))
  Reflect.defineProperty(globalThis, BRIDGE, {
    configurable: true,
    get: () => bridge,
    set(own: Bridge | undefined) {
      bridge = withSnapshot(own)
    },
  })
}

function withSnapshot(own: Bridge | undefined) {
  const add = (state: unknown) => ({
    ...(typeof state === 'object' && !Array.isArray(state) ? state : { game: state }),
    multiplayer: describe!(),
  })
  return new Proxy(own ?? {}, {
    get(target, name) {
      const member = target[name]
      if (name !== 'snapshot') return member
      return () => {
        // Without a `snapshot` of the game's own the state is `{}`. A bare 7 becomes `{ game: 7,
        // multiplayer }`.
        const state: unknown = typeof member === 'function' ? member.call(target) : {}
        return state instanceof Promise ? state.then(add) : add(state)
      }
    },
  })
}
