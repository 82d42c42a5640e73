import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import { getPluginDraft } from '../../../client/requests/plugin-builder.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginBuilderRoute } from '../../../navigation/hash-routes.ts'
import { MoreIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import { PopoverMenu, useContextMenu, type MenuItem } from '../../../ui/overlays/menu.tsx'
import { PluginAddsList, pluginAddsRows } from '../catalog/adds.tsx'
import { PluginPageHeader, PluginSection } from '../catalog/page-parts.tsx'
import '../catalog/texts.ts'
import '../installed/texts.ts'
import './texts.ts'
import { WorkspaceIcon } from './workspace-icon.tsx'
import { sessionMetaText, sessionTitle } from './workspaces.ts'

interface DraftWorkspaceRowProps {
  session: PluginSetupSummary
  selected: boolean
  onOpen: () => void
  onDelete: () => void
}

/** A workspace among the person's own plugins. */
export function DraftWorkspaceRow({ session, selected, onOpen, onDelete }: DraftWorkspaceRowProps) {
  const title = sessionTitle(session)
  const { onContextMenu, menu } = useContextMenu([deleteEntry(session, onDelete)])
  return (
    <li className="installed-row">
      <button
        type="button"
        className="installed-row-main"
        aria-current={selected || undefined}
        onClick={onOpen}
        onContextMenu={onContextMenu}
      >
        <WorkspaceIcon session={session} size={24} />
        <span className="installed-row-text">
          <strong title={title}>{title}</strong>
          <small>{sessionMetaText(session)}</small>
        </span>
      </button>
      {menu}
    </li>
  )
}

/** What the draft of a workspace is, and the way to go on with it. */
export function DraftWorkspacePage({
  session,
  onDelete,
}: Pick<DraftWorkspaceRowProps, 'session' | 'onDelete'>) {
  const { id, updatedAt } = session
  const { plugin } = useRead(['plugin-draft', id, updatedAt], () => getPluginDraft(id)).data ?? {}
  const title = sessionTitle(session)
  const facts = sessionMetaText(session)
  const skills = (plugin?.skills ?? []).map(({ name }) => ({
    id: name,
    kind: t('plugins.skills'),
    title: name,
  }))
  const adds = plugin ? [...skills, ...pluginAddsRows({ ...plugin.adds, skills: 0 })] : []
  return (
    <article className="installed-page" aria-label={title}>
      <PluginPageHeader
        tile={<WorkspaceIcon session={session} size={40} />}
        title={plugin?.displayName ?? title}
        description={plugin?.description || facts}
      >
        <Button variant="primary" onClick={() => (location.hash = pluginBuilderRoute(id))}>
          {t('pluginBuilder.keepMaking')}
        </Button>
        <PopoverMenu
          placement="bottom-end"
          items={[deleteEntry(session, onDelete)]}
          trigger={(trigger) => (
            <IconButton {...trigger} label={t('plugins.moreActionsFor', { name: title })}>
              <MoreIcon />
            </IconButton>
          )}
        />
      </PluginPageHeader>
      {plugin?.description && <p className="installed-note">{facts}</p>}
      {adds.length > 0 && (
        <PluginSection title={t('pluginStore.adds')}>
          <PluginAddsList rows={adds} />
        </PluginSection>
      )}
    </article>
  )
}

function deleteEntry({ status }: PluginSetupSummary, onDelete: () => void): MenuItem {
  return {
    label: t('pluginBuilder.deleteWorkspace'),
    danger: true,
    disabled: status === 'working',
    onSelect: onDelete,
  }
}
