/*
 * Keeps the sidebar's layout in one store that starts from local storage, and gives it to
 * components through hooks. Changes go through `setSidebarLayout`, which updates the store first
 * and then writes it back. The window's narrowness is merged in on reading, so it never reaches
 * storage.
 */
import { useSyncExternalStore, type CSSProperties } from 'react'
import { create } from 'zustand'
import { readStored, writeStored } from '../../local-storage.ts'

export const SIDEBAR_WIDTH = { min: 200, max: 360, default: 232 }

interface SidebarLayout {
  collapsed: boolean
  width: number
  quickAccessOpen: boolean
}

const KEYS = {
  collapsed: 'brivalto-sidebar-collapsed',
  width: 'brivalto-sidebar-width',
  quickAccessOpen: 'brivalto-sidebar-recent-open',
}

/**
 * The initializer runs at once, so `SIDEBAR_WIDTH` and `KEYS` must stand above it. A missing or
 * non-numeric width gives NaN and falls back to 232; a stored 500 becomes 360.
 */
const useStoredLayout = create((): SidebarLayout => ({
  collapsed: readStored(KEYS.collapsed) === 'true',
  width: clampSidebarWidth(Number(readStored(KEYS.width)) || SIDEBAR_WIDTH.default),
  quickAccessOpen: readStored(KEYS.quickAccessOpen) !== 'false',
}))

export function clampSidebarWidth(width: number): number {
  return Math.min(Math.max(Math.round(width), SIDEBAR_WIDTH.min), SIDEBAR_WIDTH.max)
}

/** Without `persist` the change isn't stored: for the width during a drag. */
export function setSidebarLayout(changes: Partial<SidebarLayout>, persist = true) {
  useStoredLayout.setState(changes)
  if (!persist) return
  // The whole state is read back, so an empty change still stores what earlier unpersisted changes
  // left.
  const { collapsed, width, quickAccessOpen } = useStoredLayout.getState()
  writeStored(KEYS.collapsed, String(collapsed))
  writeStored(KEYS.width, String(width))
  writeStored(KEYS.quickAccessOpen, String(quickAccessOpen))
}

/**
 * Undefined where there is no `window`; the sidebar then never counts as narrow.
 */
const narrowWindow = globalThis.window?.matchMedia('(max-width: 720px)')

function onNarrowChange(listener: () => void) {
  narrowWindow?.addEventListener('change', listener)
  return () => narrowWindow?.removeEventListener('change', listener)
}

/** A narrow window collapses the sidebar without changing what the person chose. */
export function useSidebarLayout(): SidebarLayout & { narrow: boolean } {
  const layout = useStoredLayout()
  const narrow = useSyncExternalStore(onNarrowChange, () => narrowWindow?.matches ?? false)
  return { ...layout, collapsed: layout.collapsed || narrow, narrow }
}

/** What a page's frame takes from the sidebar: its class suffix and its column's width. */
export function useSidebarFrameStyle(): { className: string; style: CSSProperties | undefined } {
  const { collapsed, width } = useSidebarLayout()
  return {
    className: collapsed ? ' is-sidebar-collapsed' : '',
    style: collapsed ? undefined : ({ '--sidebar-width': `${width}px` } as CSSProperties),
  }
}
