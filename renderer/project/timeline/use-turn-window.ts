import { useEffect, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import type { ShownTurn } from '../conversation/conversation-state.ts'

export const TIMELINE_PAGE_SIZE = 40
const NEAR_TOP = 160

/** The part of the window that scrolls a timeline. */
export function scrollContainerOf(element: Element | null): HTMLElement | null {
  return element?.closest<HTMLElement>('.agent-body, .floating-chat-thread') ?? null
}

/** Shows the newest turns; older ones come as the reader nears the top. What is being read stays in its place. */
export function useTurnWindow(turns: readonly ShownTurn[], root: RefObject<HTMLElement | null>) {
  const [anchor, setAnchor] = useState<string>()
  const reading = useRef<{ element: Element; top: number }>(undefined)

  const newest = Math.max(0, turns.length - TIMELINE_PAGE_SIZE)
  const anchored = anchor === undefined ? -1 : turns.findIndex(({ id }) => id === anchor)
  const first = anchored === -1 ? newest : Math.min(anchored, newest)

  const showEarlier = () => {
    const element = root.current?.querySelector('.turn')
    if (first === 0 || !element) return
    reading.current = { element, top: element.getBoundingClientRect().top }
    setAnchor(turns[Math.max(0, first - TIMELINE_PAGE_SIZE)]!.id)
  }

  useLayoutEffect(() => {
    const container = scrollContainerOf(root.current)
    if (!reading.current || !container) return
    const { element, top } = reading.current
    reading.current = undefined
    container.scrollTop += element.getBoundingClientRect().top - top
  }, [first, root])

  const onScrollUp = useRef<(top: number) => void>(undefined)
  useEffect(() => {
    onScrollUp.current = (top) => {
      if (top < NEAR_TOP) showEarlier()
      else if (anchor === undefined) setAnchor(turns[first]!.id)
    }
  })
  const hasEarlier = first > 0
  useEffect(() => {
    const container = scrollContainerOf(root.current)
    if (!hasEarlier || !container) return
    let before = container.scrollTop
    const follow = () => {
      const top = container.scrollTop
      if (top < before) onScrollUp.current?.(top)
      before = top
    }
    container.addEventListener('scroll', follow, { passive: true })
    return () => container.removeEventListener('scroll', follow)
  }, [hasEarlier, root])

  return { first, showEarlier }
}
