import type { ProjectWindow, WindowContext } from '../../window/project-window.ts'
import type { PluginPanel } from '../plugin-contributions.ts'
import { pluginPanelKey } from '../window-panels.ts'

const MAX_LABEL_LENGTH = 200

/** What a page says of itself for the person's next message. */
export interface PageContext {
  label: string
  text: string
}

/** Offers a panel's context with the next message, or withdraws it. */
export function publishPanelContext(
  projectWindow: ProjectWindow,
  panel: PluginPanel,
  context: PageContext | undefined,
) {
  const panelKey = pluginPanelKey(panel)
  const { panelContexts } = projectWindow.state
  const offered: WindowContext | undefined = context && {
    key: `panel:${panelKey}:${context.label}\n${context.text}`,
    context: {
      kind: 'plugin-panel',
      label: panelContextLabel(panel.title, context.label),
      text: context.text,
    },
  }
  if (offered?.key === panelContexts[panelKey]?.key) return
  projectWindow.set({ panelContexts: { ...panelContexts, [panelKey]: offered } })
}

/** "Title: label". Where both don't fit, the title gives way. */
function panelContextLabel(title: string, label: string): string {
  const room = MAX_LABEL_LENGTH - label.length - 2
  const fitted = title.length <= room ? title : `${title.slice(0, Math.max(1, room - 1))}…`
  return `${fitted}: ${label}`.slice(0, MAX_LABEL_LENGTH)
}
