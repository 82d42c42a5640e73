import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import { NEW_PLUGIN_TITLE } from '#shared/plugins/builder/plugin-setup.ts'
import { waitForService } from '../../../client/api-request.ts'
import { listPluginSetupSessions } from '../../../client/requests/plugin-builder.ts'
import { reloadReads, useRead } from '../../../client/use-read.ts'
import { currentLanguage } from '../../../i18n/language.ts'
import { t } from '../../../i18n/translate.ts'
import './texts.ts'

const SESSIONS_KEY = ['plugin-setup-sessions']
/** Agents also work in workspaces that aren't open, and nothing tells when they are done. */
const SESSIONS_INTERVAL = 10_000

/** The workspaces of the Plugin Builder, the last changed first. */
export function useSetupSessions() {
  return useRead(SESSIONS_KEY, () => waitForService().then(listPluginSetupSessions), {
    interval: SESSIONS_INTERVAL,
  })
}

export function reloadSetupSessions() {
  void reloadReads(SESSIONS_KEY)
}

export function sessionTitle({ title }: Pick<PluginSetupSummary, 'title'>): string {
  return title === NEW_PLUGIN_TITLE ? t('pluginBuilder.newPlugin') : title
}

/** Says how far the draft is, and when it was last changed. */
export function sessionMetaText({ status, updatedAt }: PluginSetupSummary): string {
  const state = status === 'working' || status === 'idle' ? status : 'draft'
  const date = new Date(updatedAt).toLocaleDateString(currentLanguage, { month: 'short', day: 'numeric' })
  return `${t(`pluginMine.status.${state}`)} · ${t('pluginMine.edited', { date })}`
}

/** One workspace per plugin. An installed plugin stands for its own. `query` is in lower case. */
export function filterDraftSessions(
  sessions: readonly PluginSetupSummary[],
  installed: ReadonlySet<string>,
  query: string,
): PluginSetupSummary[] {
  const newest = Map.groupBy(sessions, ({ id, pluginId }) => pluginId ?? id)
  return [...newest.values()]
    .map(([session]) => session!)
    .filter(({ pluginId }) => !pluginId || !installed.has(pluginId))
    .filter((session) => sessionTitle(session).toLowerCase().includes(query))
}
