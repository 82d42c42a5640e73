import { useEffect, useLayoutEffect, useState, type RefObject } from 'react'
import { toolbarOverflow, toolbarScopeFor, type DockToolbarScope } from './toolbar-scope.ts'

type ElementRef = RefObject<HTMLElement | null>

/** Class names that say whether the tabs fit, and which ends of the list are scrolled out of view. */
export function useTabCrowding(tabList: ElementRef, tabs: string): string {
  const [crowding, setCrowding] = useState('')
  useLayoutEffect(() => {
    const list = tabList.current!
    const measure = () => {
      const { scrollLeft, scrollWidth, clientWidth } = list
      const beyond = scrollWidth - clientWidth
      const states = [
        beyond > 1 && 'is-crowded',
        scrollLeft > 1 && 'is-scrolled-start',
        beyond - scrollLeft > 1 && 'is-scrolled-end',
      ]
      setCrowding(states.filter(Boolean).join(' '))
    }
    const resized = new ResizeObserver(measure)
    for (const element of list.children) resized.observe(element)
    // The list gets narrower when the active panel's buttons appear beside it.
    const listResized = new ResizeObserver(() => {
      showActiveTab(list)
      measure()
    })
    listResized.observe(list)
    list.addEventListener('scroll', measure)
    return () => {
      resized.disconnect()
      listResized.disconnect()
      list.removeEventListener('scroll', measure)
    }
  }, [tabList, tabs])
  return crowding
}

function showActiveTab(list: HTMLElement) {
  const tab = list.querySelector('.dock-tab.is-active')?.getBoundingClientRect()
  if (!tab) return
  const { left, right } = list.getBoundingClientRect()
  if (tab.left < left) list.scrollLeft -= left - tab.left
  else if (tab.right > right) list.scrollLeft += tab.right - right
}

/** Folds the active panel's toolbar until the header has room for it. Returns the toolbar's scope. */
export function useToolbarFit(header: ElementRef, tabList: ElementRef, slot: HTMLElement | undefined) {
  const [scope, setScope] = useState<DockToolbarScope>()
  useEffect(() => {
    if (!slot) return
    // Read now: React clears the ref before it runs the cleanup, and a frame can come in between.
    const row = header.current!
    let followed: DockToolbarScope | undefined
    let stopFollowing: (() => void) | undefined
    let frame = 0

    const check = () => {
      const next = toolbarScopeFor(slot.querySelector('.dock-view-toolbar') ?? slot)
      if (next !== followed) {
        stopFollowing?.()
        followed = next
        stopFollowing = next.subscribe(checkSoon)
        setScope(next)
      }
      next.fit(slot.clientWidth, Math.max(toolbarOverflow(row), toolbarOverflow(slot)))
    }
    // One item per frame, so that each check measures the new layout.
    const checkSoon = () => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(check)
    }
    const resized = new ResizeObserver(checkSoon)
    for (const element of [row, tabList.current!, slot]) resized.observe(element)
    const changed = new MutationObserver(checkSoon)
    changed.observe(slot, { childList: true, subtree: true })
    checkSoon()
    return () => {
      cancelAnimationFrame(frame)
      resized.disconnect()
      changed.disconnect()
      stopFollowing?.()
    }
  }, [header, tabList, slot])
  return slot && scope
}
