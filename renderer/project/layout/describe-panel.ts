import {
  BookIcon,
  ChatIcon,
  CodeIcon,
  GalleryIcon,
  GamepadIcon,
  GlobeIcon,
  LayersIcon,
  PlugIcon,
} from '../../ui/icons/icon-set.tsx'
import type { Icon } from '../../ui/icons/icon.tsx'
import { panelLabel, type FixedPanel } from '../../widgets/panel-layout/panels.ts'
import { pageSource, type PluginPanel } from '../plugins/plugin-contributions.ts'

const PANEL_ICONS: Record<FixedPanel, Icon> = {
  chat: ChatIcon,
  game: GamepadIcon,
  design: BookIcon,
  code: CodeIcon,
  assets: GalleryIcon,
  canvas: LayersIcon,
  plugin: PlugIcon,
  browser: GlobeIcon,
}

/** How a panel is named in its tab and in menus. */
export function describePanel(panel: string, pluginPanels: ReadonlyMap<string, PluginPanel> | undefined) {
  const contributed = pluginPanels?.get(panel)
  if (contributed?.draft) return { title: pageSource(contributed), source: undefined, PanelIcon: PlugIcon }
  if (contributed) return { title: contributed.title, source: contributed.plugin, PanelIcon: PlugIcon }
  const fixed = panel as FixedPanel
  return { title: panelLabel(fixed), source: undefined, PanelIcon: PANEL_ICONS[fixed] }
}
