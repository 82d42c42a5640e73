/** Calls back when the pressed pointer is up or the browser has taken it away, after everyone else has heard of it. */
export function afterPointer(act: () => void) {
  const listening = new AbortController()
  const end = () => {
    listening.abort()
    setTimeout(act)
  }
  const options = { capture: true, signal: listening.signal }
  window.addEventListener('pointerup', end, options)
  window.addEventListener('pointercancel', end, options)
}
