import { useEffect, useState, type RefObject } from 'react'
import { flushSync } from 'react-dom'
import { isFromFrame } from './frame-messages.ts'

/** In a second: far more than a page in a frame has reason to post, and too few to hold up the window. */
const FLOOD = 2000

/** Whether the game in a frame has posted messages without end. The frame must not be drawn any more. */
export function useMessageFlood(
  url: string | undefined,
  frame: RefObject<HTMLIFrameElement | null>,
): boolean {
  const [flooding, setFlooding] = useState<string>()
  useEffect(() => {
    // At once, or many more would be on their way.
    const stop = () => flushSync(() => setFlooding(url))
    return watchFlood(window, (message) => isFromFrame(frame.current, message), stop)
  }, [url, frame])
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
    if (!isFromPage(message) && !isSenderGone(message)) return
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

/** A page can post from a frame of its own and remove it at once: nothing tells then whose message it is. */
function isSenderGone({ source }: MessageEvent) {
  return !source || ('closed' in source && source.closed)
}
