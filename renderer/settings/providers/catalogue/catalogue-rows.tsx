/*
 * Draws the rows of the provider catalogue: one for a provider entry, and a group for the coding
 * agents. A provider row holds no state of its own; it reports opening, switching and deleting
 * through callbacks, and its parent says with `pending` that a save is under way. The agent group
 * saves its switches itself and passes the outcome to `onSaved` or `onError`. Both kinds of row
 * share the same description with its labels.
 */
import type { AgentRuntimeStatus } from '#shared/agent/agent-runtimes-api.ts'
import { errorText } from '../../../client/api-error.ts'
import { updateAgentRuntime } from '../../../client/requests/agent-runtimes.ts'
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { useAuth } from '../../../shell/account/auth-context.ts'
import { ChevronRightIcon, RefreshIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { Switch } from '../../../ui/kit/choices.tsx'
import { Badge } from '../../../ui/kit/marks.tsx'
import type { MenuItem } from '../../../ui/overlays/menu.tsx'
import { cloudQuotaText } from '../../../widgets/media/cloud-quota-view.tsx'
import { CatalogPluginTile } from '../../../widgets/plugins/catalog-plugin-tile.tsx'
import { AgentMark } from '../../../widgets/providers/agent-mark.tsx'
import { AgentEnableSwitch } from '../../agents/coding-agents/agent-enable-switch.tsx'
import { agentStatusSummary } from '../../agents/coding-agents/agent-status.ts'
import { SettingsGroup, SettingsRow } from '../../parts/settings-layout.tsx'
import { CountedTitle } from '../counted-title.tsx'
import { isLocalProviderPreset } from '../provider-groups.ts'
import { isDeletableProvider } from '../provider-records.ts'
import { ProviderSettingsMark } from '../provider-settings-mark.tsx'
import { entryDescription, type CatalogueEntry } from './catalogue-entries.ts'
import './texts.ts'
import '../custom-provider/texts.ts'
import '../texts.ts'
import '../../../widgets/providers/texts.ts'
import '../../texts.ts'
import '../../agents/coding-agents/texts.ts'

interface ProviderRowProps {
  /**
   * May also stand for a plugin that isn't added yet; then `installs` names it.
   */
  entry: CatalogueEntry
  /** Labels it as a gateway, where no group title says so. */
  gateway: boolean
  /**
   * Only permits the badge. The row shows it for `openrouter` alone, and only until that is
   * configured.
   */
  mayRecommend: boolean
  /** Its switch is being saved. */
  pending: boolean
  onOpen: () => void
  /**
   * Receives the wanted state, not the current one.
   */
  onEnabledChange: (enabled: boolean) => void
  /**
   * Without it the menu has no delete item.
   */
  onDelete?: () => void
}

/**
 * Text keys for the row's action. The row indexes this with the entry's status and has no
 * fallback, so a new status needs a key here.
 */
const ACTIONS = {
  connected: 'providers.action.manage',
  not_configured: 'providers.action.connect',
  error: 'common.retry',
}

export function ProviderRow(props: ProviderRowProps) {
  const { entry, gateway, mayRecommend, pending, onOpen, onEnabledChange } = props
  const { id, name, configured, enabled, status } = entry
  const { available: hasAccounts } = useAuth()
  // Hyper3D's free credits need no key, so it can be switched before it is configured.
  const hasCredits = id === 'hyper3d' && hasAccounts
  // Decides between the two forms of the row: a switch, an arrow and a context menu, or a single
  // button. For example, `hyper3d` without a key gets the switch when accounts are available, and
  // the "connect" button when they aren't.
  const isManaged = configured || hasCredits
  const action = t(ACTIONS[status])
  // The accessible name adds the provider's name, because the visible button text is the same on
  // many rows.
  const actionLabel = hasCredits ? t('providers.manageHyper3d') : t('providers.rowAction', { action, name })
  // The order here is the order on screen, with an ended sign-in first. A custom entry made from a
  // local preset isn't labelled as custom. The texts must differ from each other, since
  // `RowDescription` uses them as React keys.
  const labels = [
    ...(entry.signInEnded ? [t('providers.status.signInEnded')] : []),
    ...(gateway ? [t('providers.gateway')] : []),
    ...entry.capabilities.map((kind) => t(`capability.${kind}`)),
    ...(entry.custom && !isLocalProviderPreset(entry) ? [t('providers.custom')] : []),
  ]
  // A click anywhere on the row opens the entry, except while a save is pending. `SettingsRow`
  // stops clicks inside the control from reaching the row, so the buttons call `onOpen` themselves
  // and it doesn't run twice.
  return (
    <SettingsRow
      className="provider-row"
      icon={
        entry.listing ? (
          <CatalogPluginTile plugin={entry.listing} size={20} />
        ) : (
          <ProviderSettingsMark provider={entry} />
        )
      }
      title={
        <>
          <span title={name}>{name}</span>
          {mayRecommend && id === 'openrouter' && !configured && (
            <Badge tone="outline">{t('providers.recommended')}</Badge>
          )}
        </>
      }
      description={
        <RowDescription
          text={entry.managed ? cloudQuotaText(entry.cloud) : entryDescription(entry, hasAccounts)}
          labels={labels}
        />
      }
      onClick={() => pending || onOpen()}
      menu={isManaged ? rowMenu(props) : undefined}
    >
      {isManaged ? (
        <>
          <Switch
            label={t('providers.enableProvider', { name })}
            checked={enabled}
            disabled={pending}
            onChange={onEnabledChange}
          />
          <IconButton size="sm" label={actionLabel} disabled={pending} onClick={onOpen}>
            <ChevronRightIcon />
          </IconButton>
        </>
      ) : (
        <>
          {status === 'error' && <span className="settings-muted">{t('providers.status.failed')}</span>}
          <Button
            size="sm"
            aria-label={actionLabel}
            icon={status === 'error' && <RefreshIcon size="sm" />}
            onClick={onOpen}
          >
            {action}
          </Button>
        </>
      )}
    </SettingsRow>
  )
}

/**
 * Repeats the row's own actions for a right click, and is the one place in the row that offers
 * deletion. The items are disabled while a save is pending.
 */
function rowMenu({
  entry,
  pending: disabled,
  onOpen,
  onEnabledChange,
  onDelete,
}: ProviderRowProps): MenuItem[] {
  const items = [
    { label: t('providers.action.manage'), disabled, onSelect: onOpen },
    {
      label: t('common.enabled'),
      checked: entry.enabled,
      disabled,
      // Inverts the state that the menu was drawn with, as a menu item passes no new value the way
      // the switch does.
      onSelect: () => onEnabledChange(!entry.enabled),
    },
  ]
  // Both must hold: the parent offers deletion, and this entry is of a kind that can be deleted.
  if (!onDelete || !isDeletableProvider(entry)) return items
  // For `hyper3d` the item speaks of removing the key, not of deleting the provider.
  const label = t(entry.id === 'hyper3d' ? 'providers.delete.removeKey' : 'common.delete')
  return [...items, 'separator', { label, danger: true, disabled, onSelect: onDelete }]
}

/**
 * The badges form one image for assistive technology, whose name is the joined labels, so they are
 * read as one phrase and not badge by badge. Without labels the image is left out, as it would
 * have nothing to name.
 */
function RowDescription({ text, labels }: { text: string; labels: string[] }) {
  return (
    <>
      {text}
      {labels.length > 0 && (
        <span
          className="provider-labels"
          role="img"
          aria-label={t('providers.labels', { labels: labels.join(', ') })}
        >
          {labels.map((label) => (
            <Badge key={label}>{label}</Badge>
          ))}
        </span>
      )}
    </>
  )
}

interface CatalogueAgentGroupProps {
  agents: readonly AgentRuntimeStatus[]
  onOpen: (id: string) => void
  /**
   * Gets the agent as the request returned it, so the parent can replace its copy.
   */
  onSaved: (agent: AgentRuntimeStatus) => void
  /**
   * `undefined` clears the message of an earlier failure.
   */
  onError: (error: string | undefined) => void
}

/** Coding agents bring language models too, so the catalogue lists them. Their pages are in the agents section. */
export function CatalogueAgentGroup({ agents, onOpen, onSaved, onError }: CatalogueAgentGroupProps) {
  // One action serves the whole group: `busy` disables the switches of all agents, while `running`
  // holds the id of the one being saved. That is why the id goes to `run` as its second argument.
  const saving = useAction()
  const save = (id: string, enabled: boolean) => {
    // Clears the old error before the request, so that it doesn't stay beside a new attempt. A
    // failed request is turned into text for `onError` and doesn't reject the returned promise.
    onError(undefined)
    return updateAgentRuntime(id, { enabled }).then(onSaved, (failure) => onError(errorText(failure)))
  }
  // Has to come after `useAction`, because hooks must run in the same order on each render.
  if (agents.length === 0) return null
  const label = t('providers.group.agents')
  return (
    <SettingsGroup label={label} title={<CountedTitle title={label} count={agents.length} />}>
      {agents.map((agent) => {
        const { id, name } = agent
        // An agent that isn't installed has nothing to switch, so its control is a button to the
        // same page that a click on the row opens.
        return (
          <SettingsRow
            key={id}
            className="provider-row"
            icon={<AgentMark id={id} iconRevision={agent.iconRevision} size={20} />}
            title={<span title={name}>{name}</span>}
            description={
              <RowDescription text={agentStatusSummary(agent)} labels={[t('capability.language')]} />
            }
            onClick={() => onOpen(id)}
          >
            {agent.installed ? (
              <>
                <AgentEnableSwitch
                  agent={agent}
                  saving={saving.running === id}
                  disabled={saving.busy}
                  onChange={(enabled) => void saving.run(() => save(id, enabled), id)}
                />
                <IconButton size="sm" label={t('codingAgents.manage', { name })} onClick={() => onOpen(id)}>
                  <ChevronRightIcon />
                </IconButton>
              </>
            ) : (
              <Button size="sm" title={t('codingAgents.setUp', { name })} onClick={() => onOpen(id)}>
                {t('codingAgents.installGuide')}
              </Button>
            )}
          </SettingsRow>
        )
      })}
    </SettingsGroup>
  )
}
