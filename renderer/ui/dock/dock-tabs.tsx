import { useRef, type DragEvent, type KeyboardEvent, type Ref, type WheelEvent } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../i18n/translate.ts'
import { indexAfterKey } from '../behavior/arrow-keys.ts'
import { CloseIcon } from '../icons/icon-set.tsx'
import { classes } from '../kit/classes.ts'
import { useContextMenu, type MenuItem } from '../overlays/menu.tsx'
import type { DockActions, DockPanel } from './dock-layout.tsx'
import { DOCK_AREAS, type DockAreaName } from './panel-layout.ts'
import './texts.ts'

/** A dragged tab near the edge of a list scrolls it. */
const TAB_SCROLL_EDGE = 32
const TAB_SCROLL_STEP = 12

interface DockTabsProps {
  ref: Ref<HTMLDivElement>
  area: DockAreaName
  panels: readonly DockPanel[]
  active: string | undefined
  idPrefix: string
  actions: DockActions
}

export function DockTabs({ ref, area, panels, active, idPrefix, actions }: DockTabsProps) {
  const moveByKey = (event: KeyboardEvent<HTMLElement>) => {
    if (!(event.target as Element).matches('[role="tab"]')) return
    const at = panels.findIndex(({ id }) => id === active)
    const next = indexAfterKey(event, at, panels.length, { axis: 'horizontal', wrap: true, homeAndEnd: true })
    if (next === undefined) return
    const panel = panels[next]!
    const list = event.currentTarget
    flushSync(() => actions.activate(area, panel.id))
    list.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]')?.focus()
  }
  const scrollByWheel = ({ currentTarget, deltaX, deltaY }: WheelEvent<HTMLElement>) => {
    if (deltaX === 0 && currentTarget.scrollWidth > currentTarget.clientWidth)
      currentTarget.scrollLeft += deltaY
  }
  const scrollByDrag = ({ currentTarget, clientX }: DragEvent<HTMLElement>) => {
    if (actions.dragged === undefined) return
    const { left, right } = currentTarget.getBoundingClientRect()
    if (clientX - left < TAB_SCROLL_EDGE) currentTarget.scrollLeft -= TAB_SCROLL_STEP
    else if (right - clientX < TAB_SCROLL_EDGE) currentTarget.scrollLeft += TAB_SCROLL_STEP
  }
  return (
    <div
      ref={ref}
      role="tablist"
      tabIndex={-1}
      className="dock-tab-list"
      aria-label={t('panels.areaPanels', { area: t(`panels.area.${area}`) })}
      onKeyDown={moveByKey}
      onWheel={scrollByWheel}
      onDragOverCapture={scrollByDrag}
    >
      {panels.map((panel) => (
        <DockTab
          key={panel.id}
          panel={panel}
          area={area}
          active={panel.id === active}
          others={panels.filter(({ id }) => id !== panel.id).map(({ id }) => id)}
          controls={`${idPrefix}-panel-${panel.id}`}
          actions={actions}
        />
      ))}
    </div>
  )
}

interface DockTabProps {
  panel: DockPanel
  area: DockAreaName
  active: boolean
  /** The other panels of the area. */
  others: readonly string[]
  controls: string
  actions: DockActions
}

function DockTab({ panel, area, active, others, controls, actions }: DockTabProps) {
  const { id, title, heading = title, icon, source } = panel
  const { dragged, target, toggleMaximize } = actions
  const { onContextMenu, menu } = useContextMenu(tabMenu(panel, area, others, actions))
  const tab = useRef<HTMLDivElement>(null)
  return (
    <>
      <div
        ref={tab}
        role="presentation"
        draggable
        className={classes(
          'dock-tab',
          active && 'is-active',
          dragged === id && 'is-dragged',
          target?.before === id && 'is-drop-before',
        )}
        title={source === undefined ? heading : t('panels.fromPlugin', { title, plugin: source })}
        onContextMenu={onContextMenu}
        onMouseDown={(event) => event.button === 1 && event.preventDefault()} // no scrolling by the middle button
        onAuxClick={(event) => event.button === 1 && actions.close(id)}
        onDragStart={({ dataTransfer }) => {
          dataTransfer.setData('text/plain', title)
          dataTransfer.effectAllowed = 'move'
          actions.startDrag(id)
        }}
        onDragEnd={actions.endDrag}
        onDragOver={(event) => actions.dragOver(event, { area, before: id })}
        onDrop={(event) => actions.drop(event, { area, before: id })}
      >
        <button
          type="button"
          role="tab"
          className="dock-tab-button"
          aria-selected={active}
          aria-controls={controls}
          aria-label={heading === title ? title : `${title}: ${heading}`}
          tabIndex={active ? 0 : -1}
          onClick={() => actions.activate(area, id)}
          onDoubleClick={() => toggleMaximize?.(area)}
        >
          <span className="dock-tab-icon">{icon}</span>
          <span className="dock-tab-label">{heading}</span>
        </button>
        <button
          type="button"
          className="dock-tab-close"
          // A tab list may contain only tabs. The keyboard closes a tab through its menu.
          aria-hidden
          title={t('panels.close', { title })}
          tabIndex={-1}
          onMouseDown={(event) => event.preventDefault()} // the focus stays in what is being written
          onClick={() => actions.close(id)}
        >
          <CloseIcon size="xs" />
        </button>
      </div>
      {menu}
    </>
  )
}

function tabMenu(
  { id }: DockPanel,
  area: DockAreaName,
  others: readonly string[],
  { move, close, maximized, toggleMaximize, reset }: DockActions,
): MenuItem[] {
  const groups: MenuItem[][] = [
    DOCK_AREAS.filter((other) => other !== area).map((other) => ({
      label: t('panels.moveTo', { area: t(`panels.area.${other}`) }),
      onSelect: () => move(id, other),
    })),
    [
      ...(toggleMaximize
        ? [
            {
              label: maximized === area ? t('panels.restore') : t('panels.maximize'),
              onSelect: () => toggleMaximize(area),
            },
          ]
        : []),
      ...(reset ? [{ label: t('panels.reset'), onSelect: reset }] : []),
    ],
    [
      { label: t('common.close'), onSelect: () => close(id) },
      ...(others.length > 0 ? [{ label: t('panels.closeOthers'), onSelect: () => close(...others) }] : []),
    ],
  ]
  return groups
    .filter((group) => group.length > 0)
    .flatMap((group, at) => (at === 0 ? group : ['separator' as const, ...group]))
}
