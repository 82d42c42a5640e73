import { t } from '../../i18n/translate.ts'
import { useCommandMenuItems } from '../../shell/command-menu/command-providers.ts'
import { hasLostFocus } from '../../ui/behavior/lost-focus.ts'
import { GridIcon } from '../../ui/icons/icon-set.tsx'
import { layoutPresets } from '../../widgets/panel-layout/layout-presets.ts'
import { usePluginCommands } from '../../widgets/plugins/plugin-commands.ts'
import '../texts.ts'
import { focusComposer } from '../commands/next-message.ts'
import { useProjectWindow } from '../window/use-project-window.ts'
import { describePanel } from './describe-panel.ts'
import type { PanelNodes } from './panel-nodes.ts'
import type { PanelLayoutControls } from './use-panel-layout.ts'
import '../../widgets/panel-layout/texts.ts'

/** Panels and layouts, by name in the command palette. */
export function usePanelCommands(layout: PanelLayoutControls | undefined, nodes: PanelNodes) {
  const projectWindow = useProjectWindow()
  const { commands, run } = usePluginCommands('project.layout')
  useCommandMenuItems(() => {
    if (!layout) return []
    const group = t('commandMenu.panels')
    const panels = layout.listed.map((panel) => {
      const { title, PanelIcon } = describePanel(panel, layout.pluginPanels)
      return {
        id: `panel-${panel}`,
        group,
        label: t('commandMenu.showPanel', { panel: title }),
        keywords: panel,
        icon: <PanelIcon size={16} />,
        run: () => {
          layout.show(panel)
          if (panel === 'chat') return focusComposer(projectWindow)
          // The panel may have taken the place of what had the focus, also of the panel whose tab had it.
          requestAnimationFrame(() => {
            if (hasLostFocus() || document.activeElement?.matches('[role="tab"]'))
              focusTab(nodes.of(panel).body)
          })
        },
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
    const pluginLayouts = commands.map((command) => ({
      id: `plugin-layout-${command.id}`,
      group,
      label: command.title,
      keywords: `layout ${command.plugin}`,
      icon: <GridIcon size={16} />,
      run: () => void run(command),
    }))
    return [...panels, ...presets, ...pluginLayouts]
  })
}

function focusTab(panel: HTMLElement) {
  const id = panel.closest('[role="tabpanel"]')?.id
  document.querySelector<HTMLElement>(`[role="tab"][aria-controls="${id}"]`)?.focus()
}
