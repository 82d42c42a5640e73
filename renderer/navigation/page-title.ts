import { useEffect, useRef } from 'react'
import type { AppRoute } from './hash-routes.ts'

/**
 * Names the window after the heading of its page. A new page also gets the focus that the one before it has dropped, so
 * that a screen reader says where the person has come to; and so does a page whose focused row was deleted. Used once, by
 * the application's root.
 */
export function usePageTitle(route: AppRoute) {
  const isFirst = useRef(true)
  useEffect(() => {
    let isNew = !isFirst.current
    let frame = 0
    let focused: EventTarget | null = null
    const noteFocus = ({ target }: FocusEvent) => {
      focused = target
    }
    const isDeleted = () => hasRows(route) && focused instanceof Node && !focused.isConnected
    const look = () => {
      frame = 0
      const heading = document.querySelector('h1')
      const name = heading?.textContent.trim()
      if (!heading || !name) return // the page is still loading
      const title = `${name} · Brivalto`
      if (title !== document.title) {
        isNew = !isFirst.current
        document.title = title
      }
      isFirst.current = false
      if ((isNew || isDeleted()) && document.activeElement === document.body) {
        heading.tabIndex = -1
        heading.focus({ preventScroll: true })
      }
      isNew = false
    }
    const lookSoon = () => {
      frame ||= requestAnimationFrame(look)
    }
    const changes = new MutationObserver(lookSoon)
    changes.observe(document.body, { subtree: true, childList: true, characterData: true })
    document.addEventListener('focusin', noteFocus)
    lookSoon()
    return () => {
      document.removeEventListener('focusin', noteFocus)
      changes.disconnect()
      cancelAnimationFrame(frame)
    }
  }, [route])
}

/** Elsewhere a game takes the focus that its own controls have dropped. */
function hasRows({ page }: AppRoute) {
  return page === 'home' || page === 'projects' || page === 'settings'
}
