import { useLayoutEffect, useRef, type RefObject, type UIEvent } from 'react'
import { keep, keptValue } from '../../ui/behavior/use-kept-state.ts'

/**
 * Lets a document's source and page show the same passage after a change of `view`. With a `place`, the passage is there
 * again when the document comes back. Returns the panes' `onScroll`.
 */
export function useSamePassage(panes: RefObject<HTMLElement | null>, view: unknown, place?: string) {
  const scrolled = useRef(place === undefined ? 0 : keptValue(place, 0)) // from 0 to 1
  useLayoutEffect(() => {
    if (scrolled.current === 0) return // spares a layout for every node of a board that opens
    for (const pane of panes.current!.children)
      pane.scrollTo(0, scrolled.current * (pane.scrollHeight - pane.clientHeight))
  }, [panes, view])
  return ({ currentTarget: pane }: UIEvent) => {
    scrolled.current = pane.scrollTop / Math.max(1, pane.scrollHeight - pane.clientHeight)
    if (place !== undefined) keep(place, scrolled.current)
  }
}
