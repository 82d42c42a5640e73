const RETRY_MS = 500

/** Passes tuning values to the object that the game exposes, whenever it appears. */
export function createTuning(send, report) {
  let wanted = {}
  let given = new Map()
  let known
  let knownSet
  let isReported = false
  let timer

  const apply = () => {
    const target = window.__BRIVALTO_TUNING__
    const set = target?.set
    if (typeof set !== 'function') return
    if (target !== known || set !== knownSet) {
      // The game started again and knows nothing of earlier values.
      known = target
      knownSet = set
      given = new Map()
    }
    if (!isReported) {
      isReported = true
      void send({ type: 'tuning' })
    }
    for (const [id, value] of Object.entries(wanted)) {
      if (given.has(id) && given.get(id) === value) continue
      given.set(id, value)
      try {
        target.set(id, value)
      } catch (error) {
        void report('runtime', error)
      }
    }
  }

  return {
    want: (values) => {
      wanted = values
      apply()
      if (Object.keys(values).length > 0) timer ??= setInterval(apply, RETRY_MS)
    },
    /** The preview forgets a page whose stream broke, so the page reports again. */
    forgetConnection: () => {
      isReported = false
    },
  }
}
