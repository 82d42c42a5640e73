export const DOCK_AREAS = ['left', 'center', 'right', 'bottom'] as const
export const DOCK_SIDE_AREAS = ['left', 'right', 'bottom'] as const
export type DockAreaName = (typeof DOCK_AREAS)[number]

export interface DockArea {
  /** In tab order. */
  panels: string[]
  active?: string
  /** The width at the sides, the height at the bottom; the center takes what is left. */
  size: number
}

/** Immutable: every operation returns a new layout. */
export type PanelLayout = Record<DockAreaName, DockArea>

export function findPanelArea(layout: PanelLayout, panel: string): DockAreaName | undefined {
  return areaNames(layout).find((area) => layout[area].panels.includes(panel))
}

export function closePanel(layout: PanelLayout, panel: string): PanelLayout {
  const area = findPanelArea(layout, panel)
  if (!area) return layout
  const { panels, active, size } = layout[area]
  const rest = panels.filter((other) => other !== panel)
  const neighbour = rest[panels.indexOf(panel)] ?? rest.at(-1)
  return { ...layout, [area]: { panels: rest, active: active === panel ? neighbour : active, size } }
}

/** Opens a panel in an area or moves it there, before another panel or at the end. */
export function movePanel(
  layout: PanelLayout,
  panel: string,
  area: DockAreaName,
  before?: string,
): PanelLayout {
  if (before === panel) return layout
  const closed = closePanel(layout, panel)
  const { panels, size } = closed[area]
  const place = before === undefined ? -1 : panels.indexOf(before)
  const moved = panels.toSpliced(place === -1 ? panels.length : place, 0, panel)
  return { ...closed, [area]: { panels: moved, active: panel, size } }
}

/** Brings a panel to the front, wherever it is. A closed one opens in the given area. */
export function showPanel(layout: PanelLayout, panel: string, area: DockAreaName): PanelLayout {
  const found = findPanelArea(layout, panel)
  return found ? { ...layout, [found]: { ...layout[found], active: panel } } : movePanel(layout, panel, area)
}

/** The panels on screen: one per area. */
export function visiblePanels(layout: PanelLayout, available: ReadonlySet<string>): string[] {
  return areaNames(layout).flatMap((area) => {
    const { panels, active } = layout[area]
    const shown =
      active !== undefined && available.has(active) ? active : panels.find((panel) => available.has(panel))
    return shown === undefined ? [] : [shown]
  })
}

export function eachArea(make: (area: DockAreaName) => DockArea): PanelLayout {
  return { left: make('left'), center: make('center'), right: make('right'), bottom: make('bottom') }
}

function areaNames(layout: PanelLayout) {
  return Object.keys(layout) as DockAreaName[]
}
