/** Keeps our client parameter in the URL while the game navigates, and reports the current path. */
export function followHistory(page, send) {
  const keep = (address) => {
    if (page.client === 'default') return address
    try {
      const url = new URL(address ?? location.href, document.baseURI)
      if (url.origin !== location.origin) return address
      url.searchParams.set('__brivalto_client', page.client)
      url.searchParams.set('__brivalto_view', page.source)
      return url.href
    } catch {
      return address // the browser refuses it with its own error
    }
  }
  const replaceQuietly = history.replaceState.bind(history)
  const navigated = () => void send({ type: 'navigation' })

  for (const name of ['pushState', 'replaceState']) {
    const change = history[name].bind(history)
    history[name] = (state, title, address) => {
      change(state, title, keep(address))
      navigated()
    }
  }
  history.replaceState(history.state, '', page.client === 'default' ? addressWithoutClient() : location.href)
  addEventListener('popstate', navigated)
  addEventListener('hashchange', navigated)

  addEventListener('brivalto:preview-source', ({ detail }) => {
    if ((detail !== 'editor' && detail !== 'player') || detail === page.source) return
    page.source = detail
    replaceQuietly(history.state, '', keep(location.href))
    void send({ type: 'source', source: detail })
  })
}

/** Another player's page may have a copy of the editor's address, and isn't the editor's client. */
function addressWithoutClient() {
  const url = new URL(location.href)
  if (url.searchParams.has('__brivalto_client')) {
    url.searchParams.delete('__brivalto_client')
    url.searchParams.delete('__brivalto_view')
  }
  return url.href
}
