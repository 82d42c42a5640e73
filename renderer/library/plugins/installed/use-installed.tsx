import { useMemo, useState } from 'react'
import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import { draftPlugin } from '#shared/plugins/builder/plugin-setup.ts'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { deletePluginSetupSession } from '../../../client/requests/plugin-builder.ts'
import { setPluginEveryProject, uninstallPlugin } from '../../../client/requests/plugin-store.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginRoute } from '../../../navigation/hash-routes.ts'
import { PluginLogDialog } from '../../../project/plugins/plugin-log-dialog.tsx'
import type { MenuItem } from '../../../ui/overlays/menu.tsx'
import { DeleteWorkspaceDialog } from '../builder/confirmation.tsx'
import { sessionTitle, useSetupSessions } from '../builder/workspaces.ts'
import { PLUGINS_SEARCH_ID } from '../page-header.tsx'
import type { PluginsPageState } from '../use-plugins-page.ts'
import { PluginExportDialog } from './export-dialog.tsx'
import { groupPluginVersions, removableVersion, type PluginVersionGroup } from './installed-plugins.ts'
import { PublishToGitHubDialog } from './publish-dialog.tsx'
import { PluginUninstallDialog } from './uninstall-dialog.tsx'
import { updateTarget } from './update-rules.ts'
import { usePluginUpdates } from './use-plugin-updates.ts'
import '../../../project/plugins/commands/texts.ts'
import './texts.ts'

export type Installed = ReturnType<typeof useInstalled>

/** The page's state, with the installed plugins and the actions that the rows and a plugin's page share. The caller draws `dialogs` once. */
export function useInstalled(page: PluginsPageState) {
  const { installed: plugins, market, updates, refreshInstalled, action } = page
  const groups = useMemo(() => groupPluginVersions(plugins), [plugins])
  const targets = useMemo(
    () => new Map(groups.map(({ plugin }) => [plugin.id, updateTarget(plugin, market, updates)])),
    [groups, market, updates],
  )
  const updating = usePluginUpdates(page, targets)
  const [logOf, setLogOf] = useState<InstalledPluginView>()
  const [toUninstall, setToUninstall] = useState<InstalledPluginView>()
  const [toExport, setToExport] = useState<InstalledPluginView>()
  const [toPublish, setToPublish] = useState<InstalledPluginView>()
  const workspaces = useSetupSessions()
  const [toDelete, setToDelete] = useState<PluginSetupSummary>()
  const busy = page.busy || action.busy

  const setEveryProject = ({ id, capabilities }: InstalledPluginView, on: boolean) =>
    void action.run(() => setPluginEveryProject(id, on, capabilities).then(refreshInstalled))
  const leavePageOf = (id: string) => {
    document.getElementById(PLUGINS_SEARCH_ID)?.focus({ preventScroll: true }) // the focused control is about to go
    // The person may have moved on during the request.
    if (location.hash.split('?')[0] === pluginRoute(id)) page.backToList()
  }
  const uninstall = ({ id, version }: InstalledPluginView, keepData: boolean) => {
    setToUninstall(undefined)
    void action.run(async () => {
      await uninstallPlugin(id, version, { keepData })
      if (!plugins.some((other) => other.id === id && other.version !== version)) leavePageOf(id)
      await refreshInstalled()
    })
  }
  const deleteWorkspace = ({ id }: PluginSetupSummary) =>
    void action.run(async () => {
      await deletePluginSetupSession(id)
      leavePageOf(draftPlugin(id))
      workspaces.update((before) => before.filter((workspace) => workspace.id !== id))
    })
  /** `own` are the items that only this menu has. */
  const moreActions = (group: PluginVersionGroup, own: MenuItem[] = []): MenuItem[] => {
    const { plugin } = group
    const bridge = desktopBridge()
    const removable = removableVersion(group)
    const items: MenuItem[] = [{ label: t('pluginLog.viewLog'), onSelect: () => setLogOf(plugin) }, ...own]
    if (bridge?.browsePluginDirectory && !plugin.bundled) {
      const onSelect = () =>
        void bridge.browsePluginDirectory!(plugin.id).then(action.clearError, action.fail)
      items.push({ label: t('plugins.openFolder'), onSelect })
    }
    if (removable) {
      const onSelect = () => setToUninstall(removable)
      items.push('separator', { label: t('pluginStore.uninstall'), danger: true, disabled: busy, onSelect })
    }
    return items
  }
  const dialogs = (
    <>
      {logOf && (
        <PluginLogDialog
          plugin={logOf.id}
          displayName={logOf.displayName}
          onClose={() => setLogOf(undefined)}
          onChanged={() => void refreshInstalled()}
        />
      )}
      {toUninstall && (
        <PluginUninstallDialog
          plugin={toUninstall}
          onCancel={() => setToUninstall(undefined)}
          onUninstall={(keepData) => uninstall(toUninstall, keepData)}
        />
      )}
      {toExport && <PluginExportDialog plugin={toExport} onClose={() => setToExport(undefined)} />}
      {toPublish && <PublishToGitHubDialog plugin={toPublish} onClose={() => setToPublish(undefined)} />}
      {toDelete && (
        <DeleteWorkspaceDialog
          title={sessionTitle(toDelete)}
          onClose={() => setToDelete(undefined)}
          onDelete={() => deleteWorkspace(toDelete)}
        />
      )}
    </>
  )
  return {
    ...page,
    groups,
    /** By plugin id. */
    targets,
    updatable: groups.map(({ plugin }) => plugin).filter(({ id }) => targets.get(id)),
    updating,
    busy,
    setEveryProject,
    showLog: setLogOf,
    askToUninstall: setToUninstall,
    showExport: setToExport,
    showPublish: setToPublish,
    /** The workspaces of the Plugin Builder. */
    workspaces,
    askToDeleteWorkspace: setToDelete,
    moreActions,
    dialogs,
  }
}
