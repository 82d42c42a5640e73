import { useEffect, useEffectEvent, type RefObject } from 'react'

/** Closes a panel when the page under it scrolls, zooms or changes its size: it would no longer stand at its place. */
export function useCloseOnMove(panel: RefObject<HTMLElement | null>, onClose: () => void) {
  const close = useEffectEvent(({ target }: Event) => {
    if (!(target instanceof Node && panel.current?.contains(target))) onClose()
  })
  useEffect(() => {
    const moved = (event: Event) => close(event)
    const stop = new AbortController()
    const options = { capture: true, passive: true, signal: stop.signal }
    window.addEventListener('resize', moved, options)
    document.addEventListener('wheel', moved, options)
    document.addEventListener('scroll', moved, options)
    return () => stop.abort()
  }, [])
}
