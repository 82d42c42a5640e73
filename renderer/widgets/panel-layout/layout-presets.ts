import { eachArea, type DockAreaName, type PanelLayout } from '../../ui/dock/panel-layout.ts'
import { defaultPanelArea, isHeldBackPanel } from './panels.ts'

export type LayoutPreset = 'default' | 'art' | 'code'
export type PanelHomes = ReadonlyMap<string, DockAreaName>

const SIZES: Record<DockAreaName, number> = { left: 380, center: 0, right: 280, bottom: 240 }
const LEAD_PANELS = { default: undefined, art: 'canvas', code: 'code' }

export function layoutPresets(panels: readonly string[]): LayoutPreset[] {
  if (!panels.includes('code')) return ['default']
  return panels.includes('canvas') ? ['default', 'art', 'code'] : ['default', 'code']
}

export function defaultDockLayout(
  preset: LayoutPreset,
  panels: readonly string[],
  homes?: PanelHomes,
  heldBack?: ReadonlySet<string>,
): PanelLayout {
  const lead = LEAD_PANELS[preset]
  const shown = panels.filter((panel) => panel === lead || !isHeldBackPanel(panel, heldBack))
  return eachArea((area) => {
    const inArea = shown.filter((panel) => defaultPanelArea(panel, homes) === area)
    if (area === 'center') inArea.sort((a, b) => Number(b === lead) - Number(a === lead))
    return { panels: inArea, active: inArea[0], size: SIZES[area] }
  })
}

/** While a project is still loading. */
export function chatOnlyLayout(): PanelLayout {
  return defaultDockLayout('default', ['chat'])
}
