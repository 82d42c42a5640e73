import { startTransition, useEffect, useRef, useState, type RefObject } from 'react'
import type { ShownTurn } from '../conversation/conversation-state.ts'
import { scrollContainerOf } from './scroll-container.ts'

export const TIMELINE_PAGE_SIZE = 40
const NEAR_TOP = 160

/** Shows the newest turns; older ones come as the reader nears the top. */
export function useTurnWindow(turns: readonly ShownTurn[], root: RefObject<HTMLElement | null>) {
  const [anchor, setAnchor] = useState<string>()
  const newest = Math.max(0, turns.length - TIMELINE_PAGE_SIZE)
  const anchored = anchor === undefined ? -1 : turns.findIndex(({ id }) => id === anchor)
  const first = anchored === -1 ? newest : Math.min(anchored, newest)

  const showEarlier = () => {
    const { id } = turns[Math.max(0, first - TIMELINE_PAGE_SIZE)]!
    // In small steps between the frames, so that scrolling stays smooth.
    startTransition(() => setAnchor(id))
  }

  const onScrollUp = useRef<(top: number) => void>(undefined)
  useEffect(() => {
    onScrollUp.current = (top) => {
      if (top < NEAR_TOP) showEarlier()
      // Anchor the window, so that new turns don't push out the one being read.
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
