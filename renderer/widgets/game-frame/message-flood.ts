import { useEffect, useState } from 'react'
import { flushSync } from 'react-dom'

/** In a second: far more than a page in a frame has reason to post, and too few to hold up the window. */
const FLOOD = 2000

/** Whether a game has posted messages without end. Its frame must not be drawn any more. */
export function useMessageFlood(url: string | undefined): boolean {
  const [flooding, setFlooding] = useState<string>()
  useEffect(() => {
    if (url === undefined) return
    const { origin } = new URL(url)
    // By origin, since a frame of the game's own may post them too. Those of a stopped game still arrive without a source
    // while the next one starts.
    const isFromGame = (message: MessageEvent) => message.origin === origin && message.source !== null
    // At once, or many more would be on their way.
    const stop = () => flushSync(() => setFlooding(url))
    return watchFlood(window, isFromGame, stop)
  }, [url])
  return url !== undefined && flooding === url
}

/** Calls back when a page in a frame posts messages without end: each takes some of the window's time, heard or not. */
export function watchFlood(
  target: Window,
  isFromPage: (message: MessageEvent) => boolean,
  onFlood: () => void,
): () => void {
  let start = 0
  let count = 0
  const listen = (message: MessageEvent) => {
    if (!isFromPage(message)) return
    const now = performance.now()
    if (now - start > 1000) {
      start = now
      count = 0
    }
    if (++count === FLOOD) onFlood()
  }
  target.addEventListener('message', listen)
  return () => target.removeEventListener('message', listen)
}
