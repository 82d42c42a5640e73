import { t } from '../../../i18n/translate.ts'
import { Button } from '../../../ui/kit/button.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { useContextMenu, type MenuItem } from '../../../ui/overlays/menu.tsx'
import { pluginName } from '../../../widgets/plugins/plain-text.ts'
import { PluginIcon } from '../../../widgets/plugins/plugin-icon.tsx'
import { PluginBadges } from '../catalog/badges.tsx'
import { publisherHandle } from '../catalog/plugin-facts.ts'
import {
  isOfficialInstalledPlugin,
  isPersonalPlugin,
  isPluginEnabled,
  waitsForConsent,
  type PluginVersionGroup,
} from './installed-plugins.ts'
import { blockedVersionsOf } from './update-rules.ts'
import type { Installed } from './use-installed.tsx'
import { updateLabel } from './use-plugin-updates.ts'
import '../catalog/texts.ts'
import './texts.ts'

interface InstalledPluginRowProps {
  installed: Installed
  group: PluginVersionGroup
  selected: boolean
  onOpen: () => void
}

export function InstalledPluginRow({ installed, group, selected, onOpen }: InstalledPluginRowProps) {
  const { plugin, versions } = group
  const { id } = plugin
  const displayName = pluginName(plugin)
  const { onContextMenu, menu } = useContextMenu(rowMenu(installed, group))
  const target = installed.targets.get(id)
  const isOn = isPluginEnabled(plugin)
  const isUpdating = installed.updating.pluginId === id
  const isOurs = isOfficialInstalledPlugin(plugin) || isPersonalPlugin(plugin)
  return (
    <li className="installed-row">
      <button
        type="button"
        className="installed-row-main"
        aria-current={selected || undefined}
        onClick={onOpen}
        onContextMenu={onContextMenu}
      >
        <PluginIcon plugin={plugin} name={displayName} size={24} />
        <span className="installed-row-text">
          <span className="installed-row-name">
            <strong title={displayName}>{displayName}</strong>
            <PluginBadges
              marks={[
                isOn && plugin.everyProject && (waitsForConsent(plugin) ? 'waiting' : 'every-project'),
                blockedVersionsOf(versions, installed.market).length > 0 && 'blocked',
                isOn && plugin.quarantined && 'stopped',
                plugin.developmentError !== undefined && 'development-error',
                !isOn && 'off',
              ]}
            />
          </span>
          <small>
            {isOurs ? plugin.description : `${t('pluginCatalog.community')} · ${publisherHandle(id)}`}
          </small>
        </span>
      </button>
      {target && (
        <Button
          size="sm"
          variant="ghost"
          icon={isUpdating && <Spinner size={14} />}
          title={updateLabel(target)}
          aria-label={t('pluginStore.updateName', { name: displayName })}
          aria-busy={isUpdating}
          disabled={installed.busy}
          onClick={() => installed.updating.updateOne(plugin)}
        >
          {t('pluginStore.update')}
        </Button>
      )}
      {menu}
    </li>
  )
}

function rowMenu(installed: Installed, group: PluginVersionGroup) {
  const { plugin } = group
  const items: MenuItem[] = []
  if (installed.targets.get(plugin.id)) {
    items.push({
      label: t('pluginStore.update'),
      disabled: installed.busy,
      onSelect: () => void installed.updating.updateOne(plugin),
    })
  }
  if (isPluginEnabled(plugin) && !plugin.appOnly) {
    items.push({
      label: t('plugins.scopeEveryProject'),
      description: t('pluginStore.scopeAllows'),
      checked: plugin.everyProject,
      disabled: installed.busy,
      onSelect: () => installed.setEveryProject(plugin, !plugin.everyProject),
    })
  }
  const edit = isPersonalPlugin(plugin)
    ? [{ label: t('plugins.editWithAi'), onSelect: () => installed.openBuilder(plugin.id) }]
    : []
  return [...items, ...installed.moreActions(group, edit)]
}
