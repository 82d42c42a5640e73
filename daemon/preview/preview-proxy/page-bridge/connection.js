const HIDDEN_KEYS = ['__brivalto_client', '__brivalto_view', 'brivaltoPlaytest']

/** The page's connection to the preview: messages go out in order, and changes come in on an event stream. */
export function connect({ endpoint, reload: revision, leftMessage }) {
  // Taken before the game can replace them.
  const fetch = window.fetch.bind(window)
  const { EventSource } = window
  let queue = Promise.resolve()
  let events
  let listener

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

  return {
    send,
    follow: (followed) => {
      listener = followed
    },
    open: () => {
      if (events && events.readyState !== EventSource.CLOSED) return
      events = new EventSource(`${endpoint}&events=1`)
      events.onopen = () => listener.opened()
      events.onmessage = ({ data }) => {
        const { reload, ...change } = JSON.parse(data)
        see(reload)
        listener.changed(change)
      }
      // Refused after the game was started again: the answer tells whether to reload.
      events.onerror = () => events.readyState === EventSource.CLOSED && void send({ type: 'heartbeat' })
    },
    leave: () => {
      announceLeaving()
      navigator.sendBeacon(endpoint, JSON.stringify({ type: 'close' }))
      events?.close()
    },
  }
}

function pagePath() {
  const query = location.search.slice(1).split('&')
  const shown = query.filter((part) => part && !HIDDEN_KEYS.includes(part.split('=')[0]))
  return location.pathname + (shown.length > 0 ? `?${shown.join('&')}` : '') + location.hash
}
