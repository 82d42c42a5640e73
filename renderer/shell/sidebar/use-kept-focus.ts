import { useLayoutEffect, useRef } from 'react'

/** Whether the unmounting sidebar had the focus. */
let isLeavingFocused = false

/** Each page mounts its own sidebar. This moves the keyboard focus from the old one to the same item in the new one. */
export function useKeptFocus() {
  const nav = useRef<HTMLElement>(null)
  useLayoutEffect(() => {
    const sidebar = nav.current!
    if (isLeavingFocused) sidebar.querySelector<HTMLElement>('[aria-current="page"]')?.focus()
    return () => {
      isLeavingFocused = sidebar.contains(document.activeElement)
      // The next sidebar, if there is one, mounts in the same commit.
      queueMicrotask(() => (isLeavingFocused = false))
    }
  }, [])
  return nav
}
