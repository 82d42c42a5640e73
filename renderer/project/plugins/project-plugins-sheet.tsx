import { useState } from 'react'
import type { ProjectPlugin } from '#shared/plugins/plugin-views.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import {
  deleteProjectPluginFork,
  forkProjectPlugin,
  listProjectPlugins,
  setProjectPluginOn,
} from '../../client/requests/plugins.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import '../frame/texts.ts'
import { t } from '../../i18n/translate.ts'
import { pluginRoute, pluginsTabRoute } from '../../navigation/hash-routes.ts'
import { ArrowLeftIcon, HistoryIcon, MoreIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { Switch } from '../../ui/kit/choices.tsx'
import { Badge } from '../../ui/kit/marks.tsx'
import { Alert, EmptyState } from '../../ui/kit/messages.tsx'
import { Skeleton } from '../../ui/kit/waiting.tsx'
import { Sheet } from '../../ui/overlays/dialog.tsx'
import { PopoverMenu, type MenuItem } from '../../ui/overlays/menu.tsx'
import { ConsentRequest } from '../../widgets/plugins/capabilities.tsx'
import { PluginRowIcon } from '../../widgets/plugins/plugin-icon.tsx'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { isBusy } from '../window/window-values.ts'
import { PluginChangesList } from './commands/plugin-changes-list.tsx'
import './project-plugins-sheet.css'
import './commands/texts.ts'
import './texts.ts'
import '../../widgets/plugins/texts.ts'

interface ProjectPluginsSheetProps {
  project: ProjectRecord
  onClose: () => void
}

/** The plugins that suit a project, and which of them it uses. */
export function ProjectPluginsSheet({ project: { id: projectId }, onClose }: ProjectPluginsSheetProps) {
  const projectWindow = useProjectWindow()
  const isAgentBusy = useWindowState(isBusy)
  const listing = useRead(['project-plugins', projectId], () => listProjectPlugins(projectId))
  const action = useAction()
  const [showsHistory, setShowsHistory] = useState(false)
  const plugins = listing.data?.plugins
  const error = action.error ?? listing.error

  const change = (request: () => Promise<unknown>) =>
    action.run(async () => {
      await request()
      projectWindow.raisePluginsRevision()
      await listing.reload()
    })
  const open = (route: string) => {
    onClose()
    location.hash = route
  }
  const section = (title: string, listed: readonly ProjectPlugin[], hint?: string) =>
    listed.length > 0 && (
      <section className="project-plugins" aria-label={t(title)}>
        <h3>{t(title)}</h3>
        {hint && <p>{t(hint)}</p>}
        {listed.map((plugin) => (
          <PluginRow
            key={plugin.id}
            projectId={projectId}
            plugin={plugin}
            disabled={isAgentBusy || action.busy}
            onChange={(request) => void change(request)}
            onInstall={() => open(pluginRoute(plugin.id))}
          />
        ))}
      </section>
    )
  const onUndone = () => {
    projectWindow.raiseWorkspaceRevision()
    void listing.reload() // the change may have been a copy of a plugin
  }
  if (showsHistory) {
    return (
      <Sheet open onClose={onClose} title={t('projectPlugins.pluginsTab')}>
        <Button
          size="sm"
          variant="ghost"
          className="project-plugins-back"
          icon={<ArrowLeftIcon size="sm" />}
          ref={takeFocus}
          onClick={() => setShowsHistory(false)}
        >
          {t('common.back')}
        </Button>
        <PluginChangesList projectId={projectId} busy={isAgentBusy} onUndone={onUndone} />
      </Sheet>
    )
  }
  return (
    <Sheet
      open
      onClose={onClose}
      title={t('projectPlugins.pluginsTab')}
      footer={
        <>
          <Button
            variant="ghost"
            className="project-plugins-history"
            icon={<HistoryIcon size="sm" />}
            onClick={() => setShowsHistory(true)}
          >
            {t('pluginChanges.history')}
          </Button>
          <Button onClick={() => open(pluginsTabRoute('installed'))}>{t('projectPlugins.manageAll')}</Button>
        </>
      }
    >
      {error && <Alert tone="danger" title={error} />}
      {isAgentBusy && <Alert title={t('projectPlugins.busy')} />}
      {!plugins && !error && <Skeleton height={120} />}
      {plugins?.length === 0 && (
        <EmptyState
          fill
          title={t('projectPlugins.noneInstalled')}
          description={t('projectPlugins.noneInstalledHint')}
        />
      )}
      {plugins && (
        <>
          {section('projectPlugins.onHere', plugins.filter(isOnHere))}
          {section(
            'projectPlugins.offHere',
            plugins.filter((plugin) => !isOnHere(plugin)),
            'projectPlugins.offHereHint',
          )}
        </>
      )}
    </Sheet>
  )
}

/** The button that opened the history is gone. */
function takeFocus(button: HTMLButtonElement | null) {
  button?.focus()
}

function isOnHere({ used }: ProjectPlugin) {
  return used !== undefined
}

interface PluginRowProps {
  projectId: string
  plugin: ProjectPlugin
  /** The agent works, or another change is being made. */
  disabled: boolean
  onChange: (request: () => Promise<unknown>) => void
  /** Shows the plugin's page, where the market has it. */
  onInstall: () => void
}

function PluginRow({ projectId, plugin, disabled, onChange, onInstall }: PluginRowProps) {
  const { id, displayName, status, providesType, version, capabilities } = plugin
  const isOn = isOnHere(plugin)
  const turn = (on: boolean) => onChange(() => setProjectPluginOn(projectId, id, on, capabilities))
  const needsInstall =
    status === 'not-installed' || status === 'incompatible' || (providesType && status === 'not-applicable')
  // Switching a plugin on allows it too.
  const asksForRights = isOn ? status === 'needs-consent' : !plugin.consented
  const text = pluginStatusText(plugin)
  const actions = copyActions(projectId, plugin, onChange)
  return (
    <div className="project-plugin">
      <PluginRowIcon plugin={plugin} name={displayName} />
      <div className="project-plugin-text">
        <span>
          <strong>{displayName}</strong>
          {providesType && <Badge tone="outline">{t('projectPlugins.providesType')}</Badge>}
          {isOn && !providesType && plugin.everyProject && (
            <Badge tone="outline">{t('projectPlugins.everyProject')}</Badge>
          )}
          {isOn && !providesType && plugin.detected && (
            <Badge tone="outline">{t('projectPlugins.detected')}</Badge>
          )}
          {plugin.copy && (
            <span title={t('projectPlugins.copyHint')}>
              <Badge tone="outline">{t('projectPlugins.copy')}</Badge>
            </span>
          )}
        </span>
        {text && <small>{text}</small>}
      </div>
      {needsInstall && (
        <Button size="sm" variant="ghost" onClick={onInstall}>
          {t('projectPlugins.reinstall')}
        </Button>
      )}
      {status === 'not-installed' && !providesType && (
        <Button size="sm" disabled={disabled} onClick={() => turn(false)}>
          {t('projectPlugins.removeHere')}
        </Button>
      )}
      {actions.length > 0 && (
        <PopoverMenu
          placement="bottom-end"
          items={actions}
          trigger={(trigger) => (
            <IconButton
              {...trigger}
              size="sm"
              label={t('projectPlugins.actions', { name: displayName })}
              disabled={disabled}
            >
              <MoreIcon size="sm" />
            </IconButton>
          )}
        />
      )}
      {status !== 'not-installed' && (
        <Switch
          size="sm"
          label={displayName}
          checked={isOn}
          disabled={disabled || providesType || status === 'invalid' || (!isOn && !version)}
          onChange={turn}
        />
      )}
      {asksForRights && (
        <ConsentRequest
          name={displayName}
          asks={capabilities}
          disabled={disabled}
          onAllow={() => turn(true)}
        />
      )}
    </div>
  )
}

function pluginStatusText({ status = 'active', description, issues }: ProjectPlugin) {
  if (status === 'active') return description
  return [t(`projectPlugins.status.${status}`), issues?.[0]].filter(Boolean).join(': ')
}

/** A project can have its own copy of a plugin, to change it. */
function copyActions(
  projectId: string,
  plugin: ProjectPlugin,
  onChange: PluginRowProps['onChange'],
): MenuItem[] {
  const { id, copy, canCopy } = plugin
  if (id.startsWith('project/')) return []
  const makeCopy = (key: 'replaceCopy' | 'copyToProject') => ({
    label: t(`projectPlugins.${key}`),
    description: t(`projectPlugins.${key}Hint`),
    onSelect: () => onChange(() => forkProjectPlugin(projectId, id)),
  })
  if (!copy) return canCopy && isOnHere(plugin) ? [makeCopy('copyToProject')] : []
  return [
    ...(canCopy ? [makeCopy('replaceCopy')] : []),
    {
      label: t('projectPlugins.deleteCopy'),
      description: t('projectPlugins.deleteCopyHint'),
      danger: true,
      onSelect: () => onChange(() => deleteProjectPluginFork(projectId, id)),
    },
  ]
}
