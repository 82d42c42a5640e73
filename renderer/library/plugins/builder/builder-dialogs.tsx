/*
 * Maps the name of an opened dialog to its component and connects it to the builder's actions.
 * Deleting and choosing an icon work on the draft; the other dialogs need an installed plugin and
 * vanish without one. The parent owns which dialog is open and closes it through `onClose`.
 */
import { t } from '../../../i18n/translate.ts'
import { PluginLogDialog } from '../../../project/plugins/plugin-log-dialog.tsx'
import { FullAccessWarning, PluginCapabilityList } from '../../../widgets/plugins/capabilities.tsx'
import { PluginExportDialog } from '../installed/export-dialog.tsx'
import { PublishToGitHubDialog } from '../installed/publish-dialog.tsx'
import { Confirmation, DeleteWorkspaceDialog } from './confirmation.tsx'
import { PluginIconPicker } from './icon-picker.tsx'
import '../installed/texts.ts'
import './texts.ts'
import type { Builder } from './use-builder.ts'

export type BuilderDialogName = 'icon' | 'asks-more' | 'delete' | 'uninstall' | 'publish' | 'export' | 'log'

interface BuilderDialogProps {
  name: BuilderDialogName
  builder: Builder
  onClose: () => void
}

/** The dialog that the person opened. It closes by itself when its subject goes, such as the installed plugin. */
export function BuilderDialog({ name, builder, onClose }: BuilderDialogProps) {
  const { title, installed, state } = builder
  // The builder's state must have loaded before this is drawn.
  const { plugin, files, update } = state!.draft
  // Handled before the check for an installed plugin, because a draft that was never installed can
  // be deleted too. The same holds for the icon, which only needs the draft to have a plugin.
  if (name === 'delete')
    return <DeleteWorkspaceDialog title={title} onClose={onClose} onDelete={builder.deleteWorkspace} />
  if (name === 'icon') {
    return (
      plugin && (
        <PluginIconPicker
          plugin={plugin}
          setupId={builder.sessionId}
          files={files}
          onSave={builder.saveIcon}
          onClose={onClose}
        />
      )
    )
  }
  if (!installed) return null

  switch (name) {
    case 'asks-more':
      // Shows nothing once the draft has no pending update. The added rights are passed both as
      // the list and as the new ones, so each row counts as new and rights granted earlier are
      // left out. Confirming starts the installation.
      return (
        update && (
          <Confirmation
            title={t('pluginBuilder.updateAsksMoreTitle')}
            description={t('pluginBuilder.updateAsksMoreDescription')}
            action={t('pluginStore.update')}
            onClose={onClose}
            onConfirm={builder.install}
          >
            <PluginCapabilityList capabilities={update.asks.added} newAsks={update.asks.added} />
            <FullAccessWarning asks={update.asks.added} />
          </Confirmation>
        )
      )
    case 'uninstall':
      return (
        <Confirmation
          title={t('pluginStore.uninstall')}
          description={t('pluginBuilder.confirmUninstall', { name: installed.displayName })}
          action={t('pluginStore.uninstall')}
          onClose={onClose}
          onConfirm={builder.uninstall}
        />
      )
    case 'publish':
      return <PublishToGitHubDialog plugin={installed} onClose={onClose} />
    case 'export':
      return <PluginExportDialog plugin={installed} onClose={onClose} />
    case 'log':
      // `onFix` closes the log first and then hands its prompt to the builder, so the person isn't
      // left with the dialog over the conversation. `onChanged` reloads the builder without
      // waiting for the result.
      return (
        <PluginLogDialog
          plugin={installed.id}
          displayName={installed.displayName}
          onClose={onClose}
          onChanged={() => void builder.reload()}
          onFix={(prompt) => {
            onClose()
            builder.ask(prompt)
          }}
        />
      )
  }
}
