// A browser opens six connections to one address, over all its windows. Streams that never end would soon hold them all,
// and no window could ask for anything any more. So they share four places, which are locks that all windows see.
const PLACES = ['event-stream-1', 'event-stream-2', 'event-stream-3', 'event-stream-4']
const PATIENCE = 2000

type Connect<Result> = (signal: AbortSignal) => Promise<Result>

/**
 * Runs a connection in a free place. Where none is free for two seconds, a window that can be seen takes another's place.
 * Gives nothing when that happened to this one, or when the signal fired before it had a place.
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

/** Nothing when the place wasn't free. */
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
      await connection.catch(() => {}) // told below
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
