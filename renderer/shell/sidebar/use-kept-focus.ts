import { useLayoutEffect, useRef } from 'react'

/** Whether a sidebar that leaves the window takes the focus with it. */
let isLeavingFocused = false

/** Each page draws a sidebar of its own. The keyboard goes on from the page that was chosen in the last one. */
export function useKeptFocus() {
  const nav = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    const sidebar = nav.current!
    if (isLeavingFocused) sidebar.querySelector<HTMLElement>('[aria-current="page"]')?.focus()
    return () => {
      isLeavingFocused = sidebar.contains(document.activeElement)
      // The next sidebar, if there is one, comes in the same step.
      queueMicrotask(() => (isLeavingFocused = false))
    }
  }, [])
  return nav
}
