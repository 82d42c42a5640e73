import { isRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { readStored, writeStored } from '../../local-storage.ts'
import { DOCK_AREAS, eachArea, type PanelLayout } from '../../ui/dock/panel-layout.ts'
import { defaultDockLayout, type PanelHomes } from './layout-presets.ts'
import { availablePanels, defaultPanelArea, initiallyClosedPanels, isHeldBackPanel } from './panels.ts'

/** What is kept of a project's panels. A known panel that isn't in the layout was closed by the person. */
export interface WorkspaceLayout {
  layout: PanelLayout
  /** Every panel that was on offer when the layout was saved. */
  known: string[]
  /** The person hasn't chosen a panel yet, so the game comes forward when it first runs. */
  awaitsGame?: boolean
}

/** Holds the layout saved last in any project; with ":" and a project's id it holds that project's. */
const WORKSPACE_LAYOUT_KEY = 'brivalto-workspace-layout'
const WORKSPACE_LAYOUT_VERSION = 3
const CHAT_SIDE_KEY = 'brivalto:chat-layout'

/** The layout that a project opens with: its own, else the one saved last anywhere, else the default. */
export function loadDockLayout(
  projectId: string,
  offered: readonly string[],
  homes?: PanelHomes,
  heldBack?: ReadonlySet<string>,
): WorkspaceLayout {
  const own = readLayout(projectKey(projectId))
  if (own) return own

  const last = readLayout(WORKSPACE_LAYOUT_KEY)
  if (last) {
    const withoutActive = eachArea((area) => ({ ...last.layout[area], active: undefined }))
    return { layout: withoutActive, known: last.known }
  }
  const layout = defaultDockLayout('default', offered, homes, heldBack)
  return { layout: readStored(CHAT_SIDE_KEY) === 'right' ? withChatRight(layout) : layout, known: [] }
}

/** Fits a stored layout to the panels on offer: missing ones are removed, and new ones go to their default areas. */
export function reconcileDockLayout(
  { layout, known }: WorkspaceLayout,
  offered: readonly string[],
  defaults: PanelLayout,
  heldBack?: ReadonlySet<string>,
): PanelLayout {
  const placed = new Set<string>()
  const next = eachArea((area) => {
    const panels = layout[area].panels.filter((panel) => {
      if (!offered.includes(panel) || placed.has(panel)) return false
      placed.add(panel)
      return true
    })
    const active = [layout[area].active, defaults[area].active].find(
      (panel) => panel && panels.includes(panel),
    )
    return { ...layout[area], panels, active }
  })

  for (const panel of new Set([...DOCK_AREAS.flatMap((area) => defaults[area].panels), ...offered])) {
    const isNew = offered.includes(panel) && !placed.has(panel) && !known.includes(panel)
    if (!isNew || isHeldBackPanel(panel, heldBack)) continue
    const home = DOCK_AREAS.find((area) => defaults[area].panels.includes(panel)) ?? defaultPanelArea(panel)
    next[home].panels.push(panel)
  }
  for (const area of DOCK_AREAS) {
    const { panels, active } = next[area]
    const favourite = defaults[area].active
    next[area].active = active ?? (favourite && panels.includes(favourite) ? favourite : panels[0])
  }
  return next
}

/**
 * What to keep after a change. Panels that aren't on offer keep their places: those of a plugin that is off for a while,
 * and the game's, since the next project may take over this layout.
 */
export function keepMissingPanels(
  stored: WorkspaceLayout | undefined,
  layout: PanelLayout,
  offered: readonly string[],
): WorkspaceLayout {
  if (!stored) return { layout, known: [...offered] }

  const present = new Set([...offered, ...DOCK_AREAS.flatMap((area) => layout[area].panels)])
  const kept = eachArea((area) => {
    const panels = [...layout[area].panels]
    for (const [place, panel] of stored.layout[area].panels.entries()) {
      if (typeof panel !== 'string' || present.has(panel)) continue
      panels.splice(place, 0, panel)
      present.add(panel)
    }
    return { ...layout[area], panels }
  })
  return { layout: kept, known: [...new Set([...stored.known, ...offered])] }
}

export function saveWorkspaceLayout(projectId: string, layout: WorkspaceLayout) {
  const record = layoutRecord(layout)
  writeStored(projectKey(projectId), record)
  writeStored(WORKSPACE_LAYOUT_KEY, record)
}

/** Gives a new project its first layout. The panels that begin closed count as known, so they stay closed. */
export function seedWorkspaceLayout(project: ProjectRecord) {
  const closed = initiallyClosedPanels(project)
  if (closed.length === 0) return
  const known = availablePanels(project)
  const layout = defaultDockLayout('default', known, undefined, new Set(closed))
  const awaitsGame = project.type === 'general'
  if (awaitsGame) layout.center.active = 'canvas'
  writeStored(projectKey(project.id), layoutRecord({ layout, known, awaitsGame }))
}

function projectKey(projectId: string) {
  return `${WORKSPACE_LAYOUT_KEY}:${projectId}`
}

function layoutRecord({ layout, known, awaitsGame }: WorkspaceLayout) {
  const choice = awaitsGame && { awaitsGame }
  return JSON.stringify({ version: WORKSPACE_LAYOUT_VERSION, layout, known, ...choice })
}

function readLayout(key: string): WorkspaceLayout | undefined {
  try {
    const record: unknown = JSON.parse(readStored(key) ?? 'null')
    if (!isValidDockLayout(record)) return undefined
    const { layout, known, awaitsGame } = record
    return { layout, known, awaitsGame: awaitsGame === true }
  } catch {
    return undefined // not JSON: as if nothing had been stored
  }
}

function isValidDockLayout(record: unknown): record is WorkspaceLayout {
  if (!isRecord(record) || record.version !== WORKSPACE_LAYOUT_VERSION) return false
  const { layout, known } = record
  const isArea = (area: unknown) =>
    isRecord(area) && Array.isArray(area.panels) && typeof area.size === 'number'
  return Array.isArray(known) && isRecord(layout) && DOCK_AREAS.every((area) => isArea(layout[area]))
}

function withChatRight({ left, right, ...others }: PanelLayout): PanelLayout {
  if (!left.panels.includes('chat')) return { left, right, ...others }
  const rest = left.panels.filter((panel) => panel !== 'chat')
  return {
    ...others,
    left: { ...left, panels: rest, active: rest[0] },
    right: { panels: [...right.panels, 'chat'], active: 'chat', size: left.size },
  }
}
