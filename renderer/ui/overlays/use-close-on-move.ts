import { useEffect, useEffectEvent, type RefObject } from 'react'

/**
 * Closes a panel when the person turns the wheel elsewhere, or changes the size of the window. Not when something
 * scrolls by itself, as a conversation does while the agent writes: the panel follows its anchor.
 */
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
    return () => stop.abort()
  }, [])
}
