import { readStored, writeStored } from '../local-storage.ts'

// In a plain tab the page's own server lets "/api" through only with this key. It is no cookie: cookies know no
// ports, so every other server on this computer would receive it, a game's too.

const STORAGE_KEY = 'brivalto:browser-key'
const PREFIX = '#key='

/** For a browser that keeps no storage. */
let accepted: string | undefined

/** The stored one first: after a restart, a newer tab brings the new key for all. */
export function browserKey(): string | undefined {
  return readStored(STORAGE_KEY) ?? accepted
}

/** Takes the key out of the address at once, and trades it for the one that lasts until the application ends. A wrong key leaves the stored one. */
export async function acceptBrowserKey(): Promise<void> {
  // Pasting the printed address into an open tab changes only the fragment.
  window.addEventListener('hashchange', (event) => {
    if (!location.hash.startsWith(PREFIX)) return
    event.stopImmediatePropagation()
    location.reload()
  })
  if (!location.hash.startsWith(PREFIX)) return
  const headers = { authorization: `Bearer ${location.hash.slice(PREFIX.length)}` }
  history.replaceState(null, '', location.pathname)
  const response = await fetch('/browser-key', { method: 'POST', headers }).catch(() => undefined) // the next request tells
  if (!response?.ok) return
  accepted = await response.text()
  writeStored(STORAGE_KEY, accepted)
}
