/*
 * Lists the builder's workspaces beside the open one, with a button below them that starts a new
 * draft. The entries come from the polled session read, are cut to the first few plus the open
 * workspace, and each carries its own builder route. Opening an entry and starting a draft both go
 * through runAfterPendingSave, so neither skips a save that is still pending.
 */
import { useAction } from '../../../client/use-action.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginBuilderRoute, type PageName } from '../../../navigation/hash-routes.ts'
import { runAfterPendingSave } from '../../../navigation/pending-save.ts'
import { openPluginBuilderDraft } from '../../../project/plugins/builder-drafts.ts'
import { SidebarProjectEntry, type CurrentConversations } from '../../../shell/sidebar/project-entry.tsx'
import { ProjectRailFrame } from '../../../shell/sidebar/project-rail.tsx'
import { useErrorToast } from '../../../shell/sidebar/use-error-toast.ts'
import { PlusIcon } from '../../../ui/icons/icon-set.tsx'
import { PlainButton } from '../../../ui/kit/button.tsx'
import { Tooltip } from '../../../ui/overlays/tooltip.tsx'
import './texts.ts'
import { WorkspaceIcon } from './workspace-icon.tsx'
import { sessionTitle, useSetupSessions } from './workspaces.ts'

/**
 * Counts positions in a list that comes last changed first; the open workspace can add one entry
 * beyond these.
 */
const BUILDER_RAIL_SESSIONS = 8

interface BuilderWorkspaceRailProps {
  /**
   * Picks the entry that gets `conversations` and that stays listed however old it is.
   */
  sessionId: string
  /** The open workspace's conversations, once its project window shows. */
  conversations?: CurrentConversations
  onNavigate: (page: PageName) => void
}

/** The newest workspaces beside the open one. */
export function BuilderWorkspaceRail({ sessionId, conversations, onNavigate }: BuilderWorkspaceRailProps) {
  // Until the first read returns, the empty default leaves just the button for a new plugin.
  const { data: sessions = [] } = useSetupSessions()
  const starting = useAction()
  useErrorToast(starting.error)
  // With the open workspace at index 11, nine entries show: 0 to 7, then that one. Filtering keeps
  // the list's order, so an older open workspace comes last instead of jumping to the top.
  const shown = sessions.filter(({ id }, at) => at < BUILDER_RAIL_SESSIONS || id === sessionId)
  const open = (route: string) => runAfterPendingSave(() => (location.hash = route))
  // Going through `starting` locks the button while the draft is being opened and sends a failure
  // to the toast above.
  const openNew = () => runAfterPendingSave(() => void starting.run(() => openPluginBuilderDraft()))
  return (
    <ProjectRailFrame label={t('pluginBuilder.workspaces')} onNavigate={onNavigate}>
      <div className="sidebar-project-list">
        {shown.map((session) => (
          <SidebarProjectEntry
            key={session.id}
            id={session.projectId}
            name={sessionTitle(session)}
            updatedAt={new Date(session.updatedAt).toISOString()}
            cover={<WorkspaceIcon session={session} size={18} />}
            route={pluginBuilderRoute(session.id)}
            conversationRoute={(conversationId) => pluginBuilderRoute(session.id, conversationId)}
            conversations={session.id === sessionId ? conversations : undefined}
            running={false} // its icon shows it
            onOpen={open}
          />
        ))}
      </div>
      <Tooltip content={t('pluginBuilder.newPlugin')} placement="right">
        <PlainButton
          className="sidebar-app sidebar-app-new"
          aria-label={t('pluginBuilder.newPlugin')}
          disabled={starting.busy}
          onClick={openNew}
        >
          <PlusIcon />
        </PlainButton>
      </Tooltip>
    </ProjectRailFrame>
  )
}
