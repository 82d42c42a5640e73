const LOCK_PREFIX = 'canvas-window:'

/** This window's id, held as a Web Lock: the browser frees it however the window ends. */
export const OWN_WINDOW = crypto.randomUUID()
void webLocks()?.request(LOCK_PREFIX + OWN_WINDOW, () => new Promise(() => {}))

/** The ids of the other windows that have shown a canvas and are still open. */
export async function otherWindows(): Promise<ReadonlySet<string>> {
  const { held = [] } = (await webLocks()?.query()) ?? {}
  const names = held.map(({ name = '' }) => name).filter((name) => name.startsWith(LOCK_PREFIX))
  const ids = new Set(names.map((name) => name.slice(LOCK_PREFIX.length)))
  ids.delete(OWN_WINDOW)
  return ids
}

/** `undefined` in Node, where the stores are tested. */
function webLocks() {
  return typeof navigator === 'undefined' ? undefined : navigator.locks
}
