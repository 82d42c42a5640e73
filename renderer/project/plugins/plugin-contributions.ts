import type { PluginPanelEntry } from '#shared/plugins/pages/api.ts'
import type { PluginCommandView, PluginPreview } from '#shared/plugins/plugin-views.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

/** A panel whose page has an address. */
export type PluginPanel = PluginPanelEntry & { url: string }

/** What the project's plugins add to the window. */
export interface PluginContributions {
  /** Those whose `when` holds. */
  panels: readonly PluginPanel[]
  commands: readonly PluginCommandView[]
  preview: PluginPreview
}

/** Stands in until the contributions have been read. */
export const NO_CONTRIBUTIONS: PluginContributions = {
  panels: [],
  commands: [],
  preview: { devices: [], filters: [], inputMaps: [] },
}

/** Who a panel's page speaks for, where the person must know. A draft has no name of its own yet. */
export function pageSource({ plugin, title, draft }: PluginPanel): string {
  return draft ? t('pluginBuilder.previewPanel', { title }) : plugin
}
