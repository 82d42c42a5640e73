import type { CSSProperties } from 'react'
import { DOCK_AREAS, DOCK_SIDE_AREAS, type DockAreaName, type PanelLayout } from './panel-layout.ts'

/** The least width of a column at the side, and the least height of the rows above the bottom area. */
export const DOCK_MIN_SIDE = 160
const DOCK_MIN_CENTER = 320
/** What the columns at the sides need before the areas are stacked. */
const STACKING_ALLOWANCE = 168

export interface ShownArea {
  name: DockAreaName
  panels: string[]
  active: string | undefined
}

/** The areas that have something to show. The center always does. */
export function shownAreas(layout: PanelLayout, available: ReadonlySet<string>): ShownArea[] {
  return DOCK_AREAS.flatMap((name) => {
    const panels = layout[name].panels.filter((panel) => available.has(panel))
    if (name !== 'center' && panels.length === 0) return []
    const { active } = layout[name]
    return { name, panels, active: active !== undefined && panels.includes(active) ? active : panels[0] }
  })
}

/** Whether the areas are stacked vertically. False until the width has been measured. */
export function isStacked(areas: readonly ShownArea[], width: number | undefined): boolean {
  const columns = areas.filter(({ name }) => name === 'left' || name === 'right').length
  return width !== undefined && width < DOCK_MIN_CENTER + STACKING_ALLOWANCE * columns
}

/** The grid of the dock. While an area is resized its live size comes from a variable. */
export function dockGrid(
  layout: PanelLayout,
  areas: readonly ShownArea[],
  maximized: DockAreaName | undefined,
  stacked: boolean,
): CSSProperties {
  const names = maximized ? [maximized] : areas.map(({ name }) => name)
  if (maximized) return template([[maximized]], ['minmax(0, 1fr)'], ['minmax(0, 1fr)'])
  if (stacked) {
    const rows = names.map((name) => (name === 'center' ? 'minmax(320px, 2fr)' : 'minmax(240px, 1fr)'))
    return template(
      names.map((name) => [name]),
      ['minmax(0, 1fr)'],
      rows,
    )
  }
  const columns = names.filter((name) => name !== 'bottom')
  const hasBottom = names.includes('bottom')
  const rows = hasBottom
    ? [`minmax(${DOCK_MIN_SIDE}px, 1fr)`, `minmax(120px, var(--drag-bottom, ${layout.bottom.size}px))`]
    : ['minmax(0, 1fr)']
  return template(
    hasBottom ? [columns, columns.map((name) => (name === 'center' ? 'bottom' : name))] : [columns],
    columns.map((name) =>
      name === 'center'
        ? `minmax(${DOCK_MIN_CENTER}px, 1fr)`
        : `minmax(${DOCK_MIN_SIDE}px, var(--drag-${name}, ${Math.max(DOCK_MIN_SIDE, layout[name].size)}px))`,
    ),
    rows,
  )
}

function template(areas: DockAreaName[][], columns: string[], rows: string[]): CSSProperties {
  return {
    gridTemplateAreas: areas.map((row) => `"${row.join(' ')}"`).join(' '),
    gridTemplateColumns: columns.join(' '),
    gridTemplateRows: rows.join(' '),
  }
}

/** The areas in which a dragged panel could be alone. */
export function emptySideAreas(areas: readonly ShownArea[]): DockAreaName[] {
  return DOCK_SIDE_AREAS.filter((side) => !areas.some(({ name }) => name === side))
}
