import { useEffect, useRef, useState, type DragEvent, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { classes } from '../kit/classes.ts'
import { DockAreaView } from './dock-area.tsx'
import { dockGrid, emptySideAreas, isStacked, shownAreas } from './dock-grid.ts'
import { closePanel, movePanel, type DockAreaName, type PanelLayout } from './panel-layout.ts'
import './dock.css'
import './texts.ts'

/** A panel that the dock may show. */
export interface DockPanel {
  id: string
  title: string
  /** In the tab, in place of the title. */
  heading?: string
  icon: ReactNode
  /** The plugin that brings it. */
  source?: string
  /** Normally a `DockMount`. */
  content: ReactNode
}

interface DockLayoutProps {
  layout: PanelLayout
  panels: readonly DockPanel[]
  onChange: (layout: PanelLayout) => void
  onReset?: () => void
  /** Floats over the center. */
  overlay?: ReactNode
  /** Below the panel that fills the dock, which hides the other areas. */
  maximizedFooter?: (area: DockAreaName) => ReactNode
  /** The center while it has no panel. */
  empty: ReactNode
}

interface DropTarget {
  area: DockAreaName
  /** The panel before which the dragged one goes. */
  before?: string
}

/** What the areas can do with each other's panels. */
export interface DockActions {
  dragged: string | undefined
  target: DropTarget | undefined
  startDrag: (panel: string) => void
  endDrag: () => void
  dragOver: (event: DragEvent, target: DropTarget) => void
  drop: (event: DragEvent, target: DropTarget) => void
  activate: (area: DockAreaName, panel: string) => void
  move: (panel: string, area: DockAreaName) => void
  close: (...panels: string[]) => void
  resize: (area: DockAreaName, size: number) => void
  maximized: DockAreaName | undefined
  /** Absent while there is no other area to hide. */
  toggleMaximize: ((area: DockAreaName) => void) | undefined
  reset: (() => void) | undefined
}

export function DockLayout({
  layout,
  panels,
  onChange,
  onReset,
  overlay,
  maximizedFooter,
  empty,
}: DockLayoutProps) {
  const dock = useRef<HTMLDivElement>(null)
  const width = useWidth(dock)
  const [dragged, setDragged] = useState<string>()
  const [target, setTarget] = useState<DropTarget>()
  const [maximizedArea, setMaximizedArea] = useState<DockAreaName>()

  const areas = shownAreas(layout, new Set(panels.map(({ id }) => id)))
  const hasSides = areas.length > 1
  const maximized = hasSides && areas.some(({ name }) => name === maximizedArea) ? maximizedArea : undefined
  const stacked = !maximized && isStacked(areas, width)

  const endDrag = () => {
    setDragged(undefined)
    setTarget(undefined)
  }
  const actions: DockActions = {
    dragged,
    target,
    startDrag: (panel) => {
      setMaximizedArea(undefined)
      setDragged(panel)
    },
    endDrag,
    dragOver: (event, next) => {
      if (dragged === undefined) return
      event.preventDefault()
      event.stopPropagation()
      event.dataTransfer.dropEffect = 'move'
      if (next.area !== target?.area || next.before !== target.before) setTarget(next)
    },
    // The state's target may be out of date: React doesn't draw right after a `dragover`.
    drop: (event, { area, before }) => {
      if (dragged === undefined) return
      event.preventDefault()
      event.stopPropagation()
      if (before !== dragged) onChange(movePanel(layout, dragged, area, before))
      endDrag()
    },
    activate: (area, panel) => onChange({ ...layout, [area]: { ...layout[area], active: panel } }),
    move: (panel, area) => onChange(movePanel(layout, panel, area)),
    close: (...closed) => onChange(closed.reduce(closePanel, layout)),
    resize: (area, size) => {
      if (size !== layout[area].size) onChange({ ...layout, [area]: { ...layout[area], size } })
    },
    maximized,
    toggleMaximize: hasSides ? (area) => setMaximizedArea(maximized === area ? undefined : area) : undefined,
    reset: onReset,
  }
  const openPanels = new Set(areas.flatMap((area) => area.panels))
  const closedPanels = panels.filter(({ id }) => !openPanels.has(id))
  return (
    <div
      ref={dock}
      className={classes('dock', dragged !== undefined && 'is-dragging', stacked && 'is-stacked')}
      style={dockGrid(layout, areas, maximized, stacked)}
    >
      {areas.map((area) => (
        <DockAreaView
          key={area.name}
          area={area}
          panels={area.panels.map((id) => panels.find((panel) => panel.id === id)!)}
          closedPanels={closedPanels}
          size={layout[area.name].size}
          hidden={maximized !== undefined && maximized !== area.name}
          resizable={!stacked && !maximized}
          overlay={area.name === 'center' ? overlay : undefined}
          footer={maximized === area.name && maximizedFooter?.(area.name)}
          empty={empty}
          actions={actions}
        />
      ))}
      {dragged !== undefined &&
        emptySideAreas(areas).map((area) => (
          <div
            key={area}
            className={classes('dock-zone', `dock-zone-${area}`, target?.area === area && 'is-drop')}
            onDragOver={(event) => actions.dragOver(event, { area })}
            onDrop={(event) => actions.drop(event, { area })}
          >
            {t('panels.moveTo', { area: t(`panels.area.${area}`) })}
          </div>
        ))}
    </div>
  )
}

function useWidth(element: { current: HTMLElement | null }) {
  const [width, setWidth] = useState<number>()
  useEffect(() => {
    const resized = new ResizeObserver(([entry]) => setWidth(entry!.contentRect.width))
    resized.observe(element.current!)
    return () => resized.disconnect()
  }, [element])
  return width
}
