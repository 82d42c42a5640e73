import { useEffect, useRef, useState } from 'react'
import { draftPlugin, draftSetupId } from '#shared/plugins/builder/plugin-setup.ts'
import { t } from '../../../i18n/translate.ts'
import { useElementSize } from '../../../ui/behavior/use-element-size.ts'
import { ArrowLeftIcon, BoxIcon, RefreshIcon, SparklesIcon } from '../../../ui/icons/icon-set.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import { Alert, EmptyState } from '../../../ui/kit/messages.tsx'
import { Spinner } from '../../../ui/kit/waiting.tsx'
import { DraftWorkspacePage, DraftWorkspaceRow } from '../builder/draft-workspace.tsx'
import { filterDraftSessions } from '../builder/workspaces.ts'
import { installedShelf, sectionLabel, SHELF_IDS } from '../discover/shelves.ts'
import { PLUGINS_SEARCH_ID } from '../page-header.tsx'
import {
  installedPluginSearchText,
  installedRoleCounts,
  isMinePlugin,
  type PluginVersionGroup,
} from './installed-plugins.ts'
import { InstalledPluginRow } from './installed-row.tsx'
import { PluginPage } from './plugin-page.tsx'
import type { Installed } from './use-installed.tsx'
import type { UpdateResult } from './use-plugin-updates.ts'
import './installed-lists.css'
import '../builder/texts.ts'
import '../texts.ts'
import './texts.ts'

/** Below this width the list and the plugin's page take turns. */
const COMPACT_WIDTH = 660

/** The Installed and Mine tabs. They stay mounted behind Discover, so that an open page keeps what was typed. */
export function InstalledLists({ installed }: { installed: Installed }) {
  const { tab, query, backToList } = installed
  const hidden = tab === 'discover'
  const workspaceOf = (id = '') =>
    installed.workspaces.data?.find((workspace) => draftPlugin(workspace.id) === id)
  // The address may still name a draft that was deleted.
  const isGone = draftSetupId(installed.pluginId ?? '') !== undefined && !workspaceOf(installed.pluginId)
  const pluginId = hidden || isGone ? undefined : installed.pluginId
  const [root, setRoot] = useState<HTMLElement | null>(null)
  const width = useElementSize(root, 'clientWidth')
  const isCompact = width > 0 && width < COMPACT_WIDTH
  const lists = listGroups(installed)
  const listed = lists.flatMap(({ groups, drafts }) => [
    ...groups.map(({ plugin }) => plugin.id),
    ...drafts.map(({ id }) => draftPlugin(id)),
  ])

  const [lastChosen, setLastChosen] = useState(pluginId)
  if (pluginId && pluginId !== lastChosen) setLastChosen(pluginId)
  const selected = pluginId ?? listed.find((id) => id === lastChosen) ?? listed[0]
  const shown = hidden || (isCompact && !pluginId) ? undefined : selected
  const shownWorkspace = workspaceOf(shown)
  const [opened, setOpened] = useState<readonly string[]>([])
  if (shown && !opened.includes(shown)) setOpened([...opened, shown])

  // In the compact form, the control that had the focus disappears with its half.
  const previous = useRef(pluginId)
  useEffect(() => {
    const before = previous.current
    previous.current = pluginId
    if (!isCompact || hidden || before === pluginId) return
    const find = (selector: string) => root?.querySelector<HTMLElement>(selector)
    if (pluginId) return find('.installed-back')?.focus()
    if (document.activeElement?.id === PLUGINS_SEARCH_ID) return
    const row = selected === before ? find('.installed-row-main[aria-current]') : undefined
    ;(row ?? document.getElementById(PLUGINS_SEARCH_ID))?.focus({ preventScroll: true })
  }, [pluginId, isCompact, hidden, root, selected])

  const searchFor = (keyword: string) => {
    installed.setSearch(keyword)
    document.getElementById(PLUGINS_SEARCH_ID)?.focus({ preventScroll: true })
    if (isCompact) backToList()
  }
  const { result, clearResult } = installed.updating
  return (
    <div ref={setRoot} className="installed-lists" hidden={hidden}>
      {result && <UpdateResultAlert {...result} onClose={clearResult} />}
      {tab === 'mine' && installed.workspaces.error && (
        <Alert tone="danger" title={t('pluginBuilder.loadFailed', { error: installed.workspaces.error })} />
      )}
      {!selected && <NothingListed installed={installed} />}
      <div className={classes('installed-split', isCompact && 'is-compact')} hidden={!selected}>
        <div className="installed-list" hidden={isCompact && shown !== undefined}>
          {lists.length === 0 && (
            <p className="installed-note">{t(query ? 'plugins.noMatch' : 'plugins.noneMine')}</p>
          )}
          {lists.map(({ id, title, groups, drafts }) => (
            <section key={id} aria-label={title}>
              {(lists.length > 1 || id === 'updates') && (
                <header>
                  <span>{title}</span>
                  {id === 'updates' && groups.length > 1 && !query && (
                    <UpdateAllButton installed={installed} />
                  )}
                </header>
              )}
              <ul>
                {groups.map((group) => (
                  <InstalledPluginRow
                    key={group.plugin.id}
                    installed={installed}
                    group={group}
                    selected={group.plugin.id === selected}
                    onOpen={() => installed.onPluginChange(group.plugin.id, tab)}
                  />
                ))}
                {drafts.map((session) => (
                  <DraftWorkspaceRow
                    key={session.id}
                    session={session}
                    selected={draftPlugin(session.id) === selected}
                    onOpen={() => installed.onPluginChange(draftPlugin(session.id), tab)}
                    onDelete={() => installed.askToDeleteWorkspace(session)}
                  />
                ))}
              </ul>
            </section>
          ))}
        </div>
        <div className="installed-detail" hidden={!shown}>
          {isCompact && (
            <Button
              variant="ghost"
              className="installed-back"
              icon={<ArrowLeftIcon size="sm" />}
              onClick={backToList}
            >
              {t(tab === 'mine' ? 'plugins.mineTab' : 'plugins.installedTab')}
            </Button>
          )}
          {installed.groups
            .filter(({ plugin }) => opened.includes(plugin.id))
            .map((group) => (
              <PluginPage
                key={group.plugin.id}
                installed={installed}
                group={group}
                hidden={group.plugin.id !== shown}
                onSearch={searchFor}
              />
            ))}
          {shownWorkspace && (
            <DraftWorkspacePage
              key={shownWorkspace.id}
              session={shownWorkspace}
              onDelete={() => installed.askToDeleteWorkspace(shownWorkspace)}
            />
          )}
        </div>
      </div>
    </div>
  )
}

function listGroups({ groups, targets, tab, query, workspaces }: Installed) {
  const installedIds = new Set(groups.map(({ plugin }) => plugin.id))
  const drafts = tab === 'mine' ? filterDraftSessions(workspaces.data ?? [], installedIds, query) : []
  const found = groups.filter(({ plugin }) => installedPluginSearchText(plugin).includes(query))
  const placeOf = ({ plugin }: PluginVersionGroup) => {
    if (tab === 'mine') return isMinePlugin(plugin) ? 'mine' : undefined
    return targets.get(plugin.id) ? 'updates' : installedShelf(installedRoleCounts(plugin))
  }
  const byPlace = Map.groupBy<string | undefined, PluginVersionGroup>(found, placeOf)
  return [
    { id: 'mine', title: t('plugins.mineTab') },
    { id: 'updates', title: t('plugins.groupUpdates') },
    ...SHELF_IDS.map((id) => ({ id, title: sectionLabel(id) })),
  ]
    .map((list) => ({
      ...list,
      groups: byPlace.get(list.id) ?? [],
      drafts: list.id === 'mine' ? drafts : [],
    }))
    .filter((list) => list.groups.length + list.drafts.length > 0)
}

function UpdateAllButton({ installed: { busy, updatable, updating } }: { installed: Installed }) {
  return (
    <Button
      size="sm"
      variant="ghost"
      icon={updating.isBatch ? <Spinner size={14} /> : <RefreshIcon size="sm" />}
      disabled={busy}
      onClick={() => updating.updateAll(updatable)}
    >
      {t('plugins.updateAll')}
    </Button>
  )
}

function UpdateResultAlert({ updated, review, failed, onClose }: UpdateResult & { onClose: () => void }) {
  const title = [
    updated > 0 && t('plugins.updatedAll', { count: updated }),
    review > 0 && t('plugins.updatesToReview', { count: review }),
    failed.length > 0 && t('plugins.updatesFailed', { count: failed.length }),
  ]
  return (
    <Alert
      tone={failed.length > 0 ? 'danger' : review > 0 ? 'info' : 'success'}
      title={title.filter(Boolean).join(' ')}
      action={
        <Button size="sm" variant="ghost" onClick={onClose}>
          {t('common.close')}
        </Button>
      }
    >
      {failed.join('; ')}
    </Alert>
  )
}

function NothingListed({ installed }: { installed: Installed }) {
  const { groups, tab, query, goToDiscover, workspaces } = installed
  if (tab === 'mine' && !workspaces.data && !workspaces.error) return null // drafts may still come
  if (tab === 'mine' ? query : groups.length > 0) return <EmptyState fill title={t('plugins.noMatch')} />
  if (tab === 'mine') {
    return (
      <EmptyState
        fill
        title={t('plugins.noneMine')}
        description={t('plugins.noneMineHint')}
        action={
          <Button icon={<SparklesIcon size="sm" />} onClick={() => installed.openBuilder()}>
            {t('plugins.createWithAi')}
          </Button>
        }
      />
    )
  }
  return (
    <EmptyState
      fill
      title={t('plugins.noneInstalled')}
      action={
        <Button icon={<BoxIcon size="sm" />} onClick={goToDiscover}>
          {t('plugins.discoverTab')}
        </Button>
      }
    />
  )
}
