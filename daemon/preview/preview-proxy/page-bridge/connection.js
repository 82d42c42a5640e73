const HIDDEN_KEYS = ['__brivalto_client', '__brivalto_view', 'brivaltoPlaytest']

const HEARTBEAT_MS = 20_000
/** Where the bridges of a page's frames find its connection. */
const CONNECTION = Symbol.for('brivalto.connection')

/**
 * The page's connection to the preview: messages go out in order, and changes come in on an event stream. Its frames share
 * it, since a browser opens only six connections to a host, and the stream holds one.
 */
export function connect(page) {
  const connection = outerConnection() ?? openConnection(page)
  Object.defineProperty(window, CONNECTION, { value: connection })
  return connection
}

function openConnection({ endpoint, reload: revision, leftMessage }) {
  // Taken before the game can replace them.
  const fetch = window.fetch.bind(window)
  const { EventSource } = window
  const listeners = new Set()
  /** All that the preview has told. */
  let told = {}
  let queue = Promise.resolve()
  let events

  /** Lets the window around the game prepare for its next page. */
  const announceLeaving = () => {
    if (parent !== window) parent.postMessage(leftMessage, '*')
  }

  /** Any message with a new revision is a request to reload. */
  const see = (reload) => {
    if (revision !== undefined && reload !== revision) {
      announceLeaving() // "pagehide" comes only once the next page is about to be painted
      location.reload()
    }
    revision = reload
  }

  const post = async (message) => {
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ ...message, path: pagePath() }),
    })
    if (response.ok) see((await response.json()).reload)
  }

  const send = (message) => {
    queue = queue.then(() => post(message)).catch(() => {}) // the next heartbeat carries on
    return queue
  }

  const open = () => {
    if (events?.readyState === EventSource.OPEN) return
    events?.close()
    events = new EventSource(`${endpoint}&events=1`)
    events.onopen = () => listeners.forEach((listener) => listener.opened())
    events.onmessage = ({ data }) => {
      const { reload, ...change } = JSON.parse(data)
      see(reload)
      tell(change)
    }
    // Refused after the game was started again: the answer tells whether to reload.
    events.onerror = () => events.readyState === EventSource.CLOSED && void send({ type: 'heartbeat' })
  }

  const tell = (change) => {
    told = { ...told, ...change }
    listeners.forEach((listener) => listener.changed(change))
  }

  /** The proxy counts only the page that loaded last, which may be a frame of this one. This makes it count again. */
  const resume = () => void send({ type: 'resume' }).then(open)

  addEventListener('pageshow', resume)
  addEventListener('pagehide', () => {
    announceLeaving()
    navigator.sendBeacon(endpoint, JSON.stringify({ type: 'close' }))
    events?.close()
  })
  void send({ type: 'heartbeat' })
  setInterval(() => void send({ type: 'heartbeat' }), HEARTBEAT_MS)
  open()

  return {
    send: (message) => {
      if (message.type === 'pick') tell({ pick: false }) // in the other frames
      return send(message)
    },
    /** For the page itself and for each of its frames, as long as they are shown. */
    follow: (listener, frame) => {
      const join = () => {
        listeners.add(listener)
        listener.changed(told)
        if (frame !== window) resume()
      }
      frame.addEventListener('pageshow', join)
      frame.addEventListener('pagehide', () => listeners.delete(listener))
      join()
    },
  }
}

/** `undefined` unless this is a frame within a page of the game. */
function outerConnection() {
  try {
    return parent === window ? undefined : parent[CONNECTION]
  } catch {
    return undefined // the interface's, or another site's
  }
}

function pagePath() {
  const query = location.search.slice(1).split('&')
  const shown = query.filter((part) => part && !HIDDEN_KEYS.includes(part.split('=')[0]))
  return location.pathname + (shown.length > 0 ? `?${shown.join('&')}` : '') + location.hash
}
