import { useState } from 'react'
import type { InstalledPluginView } from '#shared/plugins/plugin-views.ts'
import { getPluginUninstallPlan } from '../../../client/requests/plugin-store.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Checkbox } from '../../../ui/kit/choices.tsx'
import { Alert } from '../../../ui/kit/messages.tsx'
import { Skeleton } from '../../../ui/kit/waiting.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { formatFileSize } from '../../../widgets/media/assets/asset.ts'
import { pluginName } from '../../../widgets/plugins/plain-text.ts'
import { isAddedByHand, isPersonalPlugin } from './installed-plugins.ts'
import './texts.ts'
import './uninstall-dialog.css'

interface PluginUninstallDialogProps {
  /** The version to remove. */
  plugin: InstalledPluginView
  onCancel: () => void
  onUninstall: (keepData: boolean) => void
}

/** Says what goes with a version before anything is removed. */
export function PluginUninstallDialog({ plugin, onCancel, onUninstall }: PluginUninstallDialogProps) {
  const { id, version } = plugin
  const { data: plan, error } = useRead(['plugin-uninstall-plan', id, version], () =>
    getPluginUninstallPlan(id, version),
  )
  const [isTicked, setTicked] = useState(false)
  // Kept data only returns to a package from the same source, and a plugin added by hand has none.
  const canKeep = plan?.last === true && plan.settings + plan.dataBytes > 0 && !isAddedByHand(plugin)
  const keepsData = canKeep && isTicked
  return (
    <Dialog
      open
      className="plugin-uninstall"
      title={t('pluginStore.uninstallTitle', { name: pluginName(plugin), version })}
      onClose={onCancel}
      footer={
        <>
          <Button onClick={onCancel}>{t('common.cancel')}</Button>
          <Button variant="primary" disabled={!plan && !error} onClick={() => onUninstall(keepsData)}>
            {t('pluginStore.uninstall')}
          </Button>
        </>
      }
    >
      {error && (
        <Alert tone="danger" title={error}>
          {!plan && t('pluginStore.uninstallWithoutPlan')}
        </Alert>
      )}
      {!plan && !error && <Skeleton height={64} />}
      {plan && (
        <>
          <section>
            <h3>{t('pluginStore.uninstallRemoves')}</h3>
            <ul className="plugin-uninstall-removes">
              <li>{t('pluginStore.uninstallFiles', { version })}</li>
              {plan.last && <li>{t('pluginStore.uninstallPermissions')}</li>}
              {plan.settings > 0 && !keepsData && (
                <li>{t('pluginStore.uninstallSettings', { count: plan.settings })}</li>
              )}
              {plan.dataBytes > 0 && !keepsData && (
                <li>{t('pluginStore.uninstallData', { size: formatFileSize(plan.dataBytes) })}</li>
              )}
            </ul>
          </section>
          {canKeep && (
            <Checkbox
              checked={isTicked}
              onChange={setTicked}
              label={t('pluginStore.uninstallKeepData')}
              description={t(
                isPersonalPlugin(plugin)
                  ? 'pluginStore.uninstallKeepOwnDataHint'
                  : 'pluginStore.uninstallKeepDataHint',
              )}
            />
          )}
          {plan.projects.length > 0 && (
            <section>
              <h3>{t('pluginStore.uninstallProjectsTitle', { count: plan.projects.length })}</h3>
              <p>{t('pluginStore.uninstallProjects', { count: plan.projects.length })}</p>
              <NameList names={plan.projects} />
            </section>
          )}
          {plan.projectFiles.length > 0 && (
            <section className="plugin-uninstall-files">
              <h3>{t('pluginStore.uninstallProjectFilesTitle')}</h3>
              <p>{t('pluginStore.uninstallProjectFiles')}</p>
              <NameList names={plan.projectFiles} />
            </section>
          )}
        </>
      )}
    </Dialog>
  )
}

function NameList({ names }: { names: string[] }) {
  return (
    <ul className="plugin-uninstall-names">
      {[...Map.groupBy(names, (name) => name)].map(([name, { length }]) => (
        <li key={name}>
          <span title={name}>{name}</span>
          {length > 1 && <small>×{length}</small>}
        </li>
      ))}
    </ul>
  )
}
