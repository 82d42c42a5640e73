import { t } from '../../i18n/translate.ts'
import { useCommandMenuItems } from '../../shell/command-menu/command-providers.ts'
import { GridIcon } from '../../ui/icons/icon-set.tsx'
import { layoutPresets } from '../../widgets/panel-layout/layout-presets.ts'
import { panelLabel } from '../../widgets/panel-layout/panels.ts'
import '../texts.ts'
import { PANEL_ICONS } from './panel-icons.tsx'
import type { FixedPanel } from './panel-nodes.ts'
import type { PanelLayoutControls } from './use-panel-layout.ts'
import '../../widgets/panel-layout/texts.ts'

/** Panels and layouts, by name in the command palette. */
export function usePanelCommands(layout: PanelLayoutControls | undefined) {
  useCommandMenuItems(() => {
    if (!layout) return []
    const group = t('commandMenu.panels')
    const panels = layout.listed.map((panel) => {
      const PanelIcon = PANEL_ICONS[panel as FixedPanel]
      return {
        id: `panel-${panel}`,
        group,
        label: t('commandMenu.showPanel', { panel: panelLabel(panel) }),
        keywords: panel,
        icon: <PanelIcon size={16} />,
        run: () => layout.show(panel),
      }
    })
    const presets = layoutPresets(layout.offered).map((preset) => ({
      id: `layout-${preset}`,
      group,
      label: t('commandMenu.layout', { name: t(`panels.preset.${preset}`) }),
      keywords: `layout ${preset}`,
      icon: <GridIcon size={16} />,
      run: () => layout.applyPreset(preset),
    }))
    return [...panels, ...presets]
  })
}
