// A browser allows six connections per host, across all its windows. Endless streams would use them all and block every
// other request, so they share four slots, held as Web Locks.
const PLACES = ['event-stream-1', 'event-stream-2', 'event-stream-3', 'event-stream-4']
const PATIENCE = 2000

type Connect<Result> = (signal: AbortSignal) => Promise<Result>

/**
 * Runs a connection in a free slot. After two seconds without one, a visible window steals another's. Returns
 * `undefined` when this slot was stolen, or when the signal aborted before it got one.
 */
export async function inStreamPlace<Result>(
  signal: AbortSignal,
  connect: Connect<Result>,
): Promise<Result | undefined> {
  while (!signal.aborted) {
    for (const place of PLACES) {
      const held = await holdPlace(place, { ifAvailable: true }, signal, connect)
      if (held) return held.result
    }
    await patience(signal)
    if (signal.aborted || document.hidden) continue
    const place = PLACES[Math.floor(Math.random() * PLACES.length)]!
    return (await holdPlace(place, { steal: true }, signal, connect))?.result
  }
  return undefined
}

/** How many of the slots are in use, in all windows. */
export async function countOpenStreams(): Promise<number> {
  const { held = [] } = await navigator.locks.query()
  return held.filter(({ name = '' }) => PLACES.includes(name)).length
}

/** `undefined` when the slot wasn't free. */
async function holdPlace<Result>(
  place: string,
  options: LockOptions,
  signal: AbortSignal,
  connect: Connect<Result>,
): Promise<{ result?: Result } | undefined> {
  const taken = new AbortController()
  let connection: Promise<Result> | undefined
  await navigator.locks
    .request(place, options, async (lock) => {
      if (!lock) return
      connection = connect(AbortSignal.any([signal, taken.signal]))
      await connection.catch(() => {}) // reported below
    })
    .catch(() => taken.abort())
  if (!connection) return undefined
  try {
    return { result: await connection }
  } catch (error) {
    if (taken.signal.aborted) return {}
    throw error
  }
}

function patience(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, PATIENCE)
    signal.addEventListener('abort', () => (clearTimeout(timer), resolve()), { once: true })
  })
}
