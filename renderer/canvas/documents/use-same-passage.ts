import { useLayoutEffect, useRef, type RefObject, type UIEvent } from 'react'

/** Lets a document's source and page show the same passage after a change of `view`. Returns the panes' `onScroll`. */
export function useSamePassage(panes: RefObject<HTMLElement | null>, view: unknown) {
  const scrolled = useRef(0) // from 0 to 1
  useLayoutEffect(() => {
    if (scrolled.current === 0) return // spares a layout for every node of a board that opens
    for (const pane of panes.current!.children)
      pane.scrollTo(0, scrolled.current * (pane.scrollHeight - pane.clientHeight))
  }, [panes, view])
  return ({ currentTarget: pane }: UIEvent) => {
    scrolled.current = pane.scrollTop / Math.max(1, pane.scrollHeight - pane.clientHeight)
  }
}
