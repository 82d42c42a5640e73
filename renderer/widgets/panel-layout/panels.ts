import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { supportsWebPreview } from '#shared/projects/project-runtime.ts'
import { desktopBridge } from '../../client/desktop-bridge.ts'
import { t } from '../../i18n/translate.ts'
import type { DockAreaName } from '../../ui/dock/panel-layout.ts'
import './texts.ts'

type Project = Pick<ProjectRecord, 'type' | 'pluginType' | 'webPreviewEnabled'>

export const FIXED_PANELS = [
  'chat',
  'game',
  'design',
  'code',
  'assets',
  'canvas',
  'plugin',
  'browser',
] as const
export type FixedPanel = (typeof FIXED_PANELS)[number]
/** A built-in panel, or a plugin's by its key. */
export type PanelId = FixedPanel | `plugin:${string}`

/** The built-in panels by project type, in tab order. */
const PROJECT_TYPE_PANELS: Record<string, readonly FixedPanel[]> = {
  'web-game': ['chat', 'game', 'design', 'canvas', 'code', 'assets'],
  general: ['chat', 'game', 'design', 'canvas', 'code', 'assets'],
  'godot-game': ['chat', 'game', 'design', 'canvas', 'code', 'assets'],
  'asset-canvas': ['chat', 'canvas', 'code', 'assets'],
  plugin: ['chat', 'plugin', 'code'],
}
const GAME_TYPES = ['web-game', 'general', 'godot-game']

/** The built-in panels that a project offers. `offerGame`: also where the web preview could still be turned on. */
export function availablePanels(project: Project, offerGame = false): FixedPanel[] {
  const game = supportsWebPreview(project) || (offerGame && canEnableWebPreview(project))
  const panels = (PROJECT_TYPE_PANELS[project.type] ?? []).filter((panel) => panel !== 'game' || game)
  return hasDesktopBrowser() ? [...panels, 'browser'] : panels
}

export function canEnableWebPreview(project: Project): boolean {
  return (
    project.type === 'general' && project.pluginType?.preview !== 'native' && !supportsWebPreview(project)
  )
}

export function initiallyClosedPanels(project: Project): FixedPanel[] {
  return GAME_TYPES.includes(project.type) ? ['design', 'code', 'assets'] : []
}

/** A panel's default area. `homes` holds the areas that plugins declare for theirs. */
export function defaultPanelArea(panel: string, homes?: ReadonlyMap<string, DockAreaName>): DockAreaName {
  return homes?.get(panel) ?? (panel === 'chat' ? 'left' : 'center')
}

/** Panels that only appear when something asks for them. */
export function isHeldBackPanel(panel: string, heldBack?: ReadonlySet<string>): boolean {
  return panel === 'browser' || heldBack?.has(panel) === true
}

export function hasDesktopBrowser(): boolean {
  return desktopBridge()?.browser !== undefined
}

export function panelLabel(panel: FixedPanel): string {
  return t(panel === 'code' || panel === 'assets' ? `workspace.tab.${panel}` : `panels.${panel}`)
}
