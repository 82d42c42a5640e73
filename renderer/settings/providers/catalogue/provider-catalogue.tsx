/*
 * Draws the provider catalogue with its search, filter tabs and groups, and opens the dialogs for
 * adding and deleting a provider. Providers, plugins and agents are read by hooks and passed
 * through `catalogueView` on each render, so the groups are derived and not stored. The filter
 * belongs to the parent, while the search text, the open dialogs and the last error live here.
 * Rows, switches and dialogs report failures through the same `setError`, and the message stands
 * below the groups.
 */
import { useState, type ReactNode } from 'react'
import type { ProviderSummary } from '#shared/models/provider-views.ts'
import { errorText } from '../../../client/api-error.ts'
import { listProviderSettings } from '../../../client/requests/providers.ts'
import { useAction } from '../../../client/use-action.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginRoute, pluginsSectionRoute } from '../../../navigation/hash-routes.ts'
import { ChevronDownIcon, PlusIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { SearchInput } from '../../../ui/kit/fields.tsx'
import { Tabs } from '../../../ui/kit/tabs.tsx'
import { Dialog } from '../../../ui/overlays/dialog.tsx'
import { useAgentRuntimes } from '../../agents/coding-agents/use-agent-runtimes.ts'
import {
  SettingsError,
  SettingsGroup,
  SettingsLoading,
  SettingsNote,
  SettingsRow,
} from '../../parts/settings-layout.tsx'
import { CountedTitle } from '../counted-title.tsx'
import { CustomProviderModal } from '../custom-provider/custom-provider-dialog.tsx'
import { isLocalProviderPreset, LOCAL_PROVIDER_PRESETS, type ProviderConnection } from '../provider-groups.ts'
import {
  deleteProviderCredentials,
  deletionButtonText,
  providerDeletionText,
  useProviderList,
} from '../provider-records.ts'
import { useProviderSwitches } from '../use-provider-switches.ts'
import { listProviderPlugins, type CatalogueEntry } from './catalogue-entries.ts'
import { CatalogueAgentGroup, ProviderRow } from './catalogue-rows.tsx'
import {
  catalogueView,
  isAdded,
  isConnected,
  isGateway,
  type CatalogueFilter,
  type CatalogueGroup,
} from './catalogue-view.ts'
import { GlobalMediaDefaults } from './global-media-defaults.tsx'
import './provider-catalogue.css'
import './texts.ts'
import '../../agents/coding-agents/texts.ts'
import '../texts.ts'

interface ProviderCatalogueProps {
  /**
   * Owned by the parent, so this component asks for a change through `onFilterChange`. The tabs
   * show `view.filter`, which falls back to "all" when nothing is added.
   */
  filter: CatalogueFilter
  onFilterChange: (filter: CatalogueFilter) => void
  onOpen: (provider: ProviderSummary) => void
  onOpenAgent: (id: string) => void
}

export function ProviderCatalogue({ filter, onFilterChange, onOpen, onOpenAgent }: ProviderCatalogueProps) {
  const { list, userId, hasAccounts } = useProviderList()
  const { agents = [], changed: agentChanged } = useAgentRuntimes()
  // Until the plugin list has loaded, or if it can't be read, the catalogue is shown without the
  // plugins' entries.
  const market = useRead(['provider-plugins'], listProviderPlugins).data ?? []
  const [search, setSearch] = useState('')
  // Undefined keeps the dialog closed, an empty object opens it blank, and a preset opens it
  // filled in for that local service.
  const [adding, setAdding] = useState<{ preset?: ProviderConnection }>()
  // The provider whose deletion is waiting for confirmation. Setting it opens the dialog.
  const [doomed, setDoomed] = useState<ProviderSummary>()
  const [error, setError] = useState<string>()
  const switches = useProviderSwitches(list, setError)

  const providers = list.data ?? []
  // Only the first load shows the loading text. Later reads keep the groups on screen, and after a
  // failed first load the groups are drawn without saved providers, next to the error.
  const loading = !list.data && !list.error
  const view = catalogueView({ providers, market, agents, filter, search, hasAccounts, userId })
  // Waits for the loaded list, so that people with a connected provider don't see the starting
  // hint flash by.
  const isStart = list.data !== undefined && !providers.some(isConnected)

  // The order of the cases matters. An entry that still has to be installed goes to its plugin
  // first, an unsaved local preset opens the connection form, and whatever remains has a page of
  // its own. A custom entry counts as saved even when it was made from a local preset.
  const open = (entry: CatalogueEntry) => {
    // The plugin's page says what the plugin asks for, and adds it or turns it on.
    if (entry.installs) location.assign(pluginRoute(entry.installs))
    else if (!entry.custom && isLocalProviderPreset(entry))
      setAdding({ preset: LOCAL_PROVIDER_PRESETS[entry.preset] })
    else onOpen(entry)
  }
  const openAdded = async (id: string) => {
    // The dialog is closed and the search and filter are reset first, so the new provider is not
    // hidden by them if its page doesn't open.
    setAdding(undefined)
    setSearch('')
    onFilterChange('all')
    // Read again from the service, as the `list` of this render was fetched before the provider
    // was saved. If the id is not found, the person simply stays in the catalogue. A failed read
    // rejects, and the caller turns that into the error message.
    const added = (await listProviderSettings()).find((provider) => provider.id === id)
    if (added) onOpen(added)
  }
  // While a switch is being saved the row shows the wanted position, not the stored one. With `??`
  // a pending false counts too: stored true and pending false shows the switch as off. The gateway
  // mark is only needed in a flat list, since the themed view has a group for gateways.
  const row = (entry: CatalogueEntry, group: CatalogueGroup) => (
    <ProviderRow
      key={entry.id}
      entry={{ ...entry, enabled: switches.pending.get(entry.id) ?? entry.enabled }}
      gateway={view.isFlat && isGateway(entry)}
      mayRecommend={group.name !== 'more'}
      pending={switches.pending.has(entry.id)}
      onOpen={() => open(entry)}
      onEnabledChange={(enabled) => void switches.change(entry.id, enabled)}
      onDelete={() => setDoomed(entry)}
    />
  )
  // Shown in one of two places: beside the starting title while nothing is connected, and
  // otherwise next to the search and the tabs.
  const addButton = (
    <Button size="sm" icon={<PlusIcon size="sm" />} onClick={() => setAdding({})}>
      {t('providers.addCustom')}
    </Button>
  )
  // Media defaults appear only once a provider is connected. An error from an action takes the
  // place of a loading error if both are there.
  return (
    <>
      {providers.some(isConnected) && <GlobalMediaDefaults />}
      <SettingsGroup
        bare
        title={isStart && t('providers.start')}
        description={isStart && t('providers.startHint')}
        actions={isStart && addButton}
      >
        <div className="provider-catalogue-tools">
          <SearchInput
            value={search}
            onChange={setSearch}
            label={t('providers.search')}
            placeholder={t('providers.search')}
          />
          <Tabs
            variant="pills"
            label={t('providers.filterLabel')}
            value={view.filter}
            tabs={filterTabs(view.addedCount)}
            onChange={onFilterChange}
          />
          {!isStart && addButton}
        </div>
        {loading ? (
          <SettingsLoading label={t('providers.loadingProviders')} />
        ) : (
          <div className="provider-catalogue-groups">
            <CatalogueAgentGroup
              agents={view.agents}
              onOpen={onOpenAgent}
              onSaved={agentChanged}
              onError={setError}
            />
            {view.groups.map((group) => (
              <ProviderGroup key={group.name} group={group} row={(entry) => row(entry, group)} />
            ))}
            {view.groups.length + view.agents.length === 0 && (
              <SettingsNote role="status">{t('providers.noMatch')}</SettingsNote>
            )}
            <MoreFromPlugins filter={view.filter} />
          </div>
        )}
      </SettingsGroup>
      {(error ?? list.error) && (
        <div className="settings-notes provider-catalogue-error">
          <SettingsError error={error ?? list.error} />
        </div>
      )}
      {adding && (
        <CustomProviderModal
          initialProvider={adding.preset}
          onClose={() => setAdding(undefined)}
          onSaved={({ id }) => void openAdded(id).catch((failure) => setError(errorText(failure)))}
        />
      )}
      {doomed && (
        <DeleteProviderDialog provider={doomed} onClose={() => setDoomed(undefined)} onError={setError} />
      )}
    </>
  )
}

/**
 * Undefined clears the message that is shown.
 */
type ErrorListener = (error: string | undefined) => void

function MoreFromPlugins({ filter }: { filter: CatalogueFilter }) {
  // The plugin page has one section for all models and one per capability. "all" and "added" lead
  // to `models`, and "image" leads to `models-image`.
  const section = filter === 'all' || filter === 'added' ? 'models' : (`models-${filter}` as const)
  return (
    <SettingsGroup>
      <SettingsRow title={t('providers.fromPlugins')} description={t('providers.fromPluginsHint')}>
        <Button size="sm" onClick={() => location.assign(pluginsSectionRoute(section))}>
          {t('codingAgents.browsePlugins')}
        </Button>
      </SettingsRow>
    </SettingsGroup>
  )
}

function filterTabs(addedCount: number): { value: CatalogueFilter; label: string }[] {
  const kinds = ['language', 'image', 'video', '3d', 'audio'] as const
  // The "Added" tab carries its number in the label, such as "Added 3", and is left out at zero.
  return [
    { value: 'all', label: t('common.all') },
    ...(addedCount > 0
      ? [{ value: 'added' as const, label: `${t('providers.filterAdded')} ${addedCount}` }]
      : []),
    ...kinds.map((kind) => ({ value: kind, label: t(`capability.${kind}`) })),
  ]
}

interface ProviderGroupProps {
  group: CatalogueGroup
  /**
   * Passed in as a function, because drawing a row needs the switches and dialogs of the whole
   * catalogue.
   */
  row: (entry: CatalogueEntry) => ReactNode
}

/** "More providers" starts collapsed, and then shows only what is connected. */
function ProviderGroup({ group: { name, entries }, row }: ProviderGroupProps) {
  // The state lasts only as long as the group is on screen. A search or a filter replaces the
  // themed groups, so "more" is collapsed again afterwards.
  const [expanded, setExpanded] = useState(name !== 'more')
  const label = t(`providers.group.${name}`)
  // Counts the hidden entries too: with 30 entries of which 2 are added, a collapsed group says 30
  // and shows 2 rows.
  const title = <CountedTitle title={label} count={entries.length} />
  // A plugin's provider without a key also stays visible. Added entries already come first, so
  // unfolding puts the others below them and moves no row.
  const shown = expanded ? entries : entries.filter(isAdded)
  const toggle = (
    <button
      type="button"
      className="provider-fold"
      aria-expanded={expanded}
      onClick={() => setExpanded(!expanded)}
    >
      {title}
      <ChevronDownIcon size="sm" />
    </button>
  )
  // Without rows the frame is dropped, which leaves just the title of a collapsed group.
  return (
    <SettingsGroup label={label} title={name === 'more' ? toggle : title} bare={shown.length === 0}>
      {shown.map(row)}
    </SettingsGroup>
  )
}

interface DeleteProviderDialogProps {
  provider: ProviderSummary
  onClose: () => void
  onError: ErrorListener
}

function DeleteProviderDialog({ provider, onClose, onError }: DeleteProviderDialogProps) {
  const { run, busy } = useAction()
  // Failures are caught here, so the dialog closes in either case and the message appears on the
  // page behind it. The old message is cleared first, so that it can't be taken for the result of
  // this attempt.
  const remove = async () => {
    onError(undefined)
    await deleteProviderCredentials(provider).catch((failure) => onError(errorText(failure)))
    onClose()
  }
  // The focus starts on "Cancel", so pressing Enter right away deletes nothing. While the deletion
  // runs, both buttons and closing are disabled.
  return (
    <Dialog
      open
      size="sm"
      title={provider.name}
      description={providerDeletionText(provider)}
      closeDisabled={busy}
      onClose={onClose}
      footer={
        <>
          <Button data-modal-initial-focus disabled={busy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button variant="danger" disabled={busy} onClick={() => void run(remove)}>
            {deletionButtonText(provider, busy)}
          </Button>
        </>
      }
    />
  )
}
