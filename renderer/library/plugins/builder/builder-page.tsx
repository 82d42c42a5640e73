/*
 * Opens one builder session by its id and hosts it in the project window. Until the session's
 * summary has been read, the page is the rail plus a loading state, or an error with a retry
 * button. Once there is data, ProjectShell takes over and gets the rail and the panel as functions
 * to call. Newer summaries travel back up from the panel through followSummary, which stores them
 * as the read's data and so redraws this page.
 */
import type { PluginSetupSummary } from '#shared/plugins/builder/draft.ts'
import { waitForService } from '../../../client/api-request.ts'
import { getPluginSetupSession } from '../../../client/requests/plugin-builder.ts'
import { useRead } from '../../../client/use-read.ts'
import { t } from '../../../i18n/translate.ts'
import { pluginsTabRoute, type PageName } from '../../../navigation/hash-routes.ts'
import type { OnTryPlugin } from '../../../navigation/initial-prompts.ts'
import { ProjectFrame } from '../../../project/frame/project-frame.tsx'
import { ProjectShell } from '../../../project/project-shell.tsx'
import type { CurrentConversations } from '../../../shell/sidebar/project-entry.tsx'
import { Button } from '../../../ui/kit/button.tsx'
import { EmptyState } from '../../../ui/kit/messages.tsx'
import { LoadingState } from '../../../ui/kit/waiting.tsx'
import { PluginBuilderPanel } from './builder-panel.tsx'
import './builder-page.css'
import '../../../navigation/texts.ts'
import '../texts.ts'
import './texts.ts'
import { BuilderWorkspaceRail } from './workspace-rail.tsx'
import { reloadSetupSessions } from './workspaces.ts'

interface PluginBuilderProps {
  sessionId: string
  conversationId?: string
  onOpenConversation: (conversationId: string, replace?: boolean) => void
  onNavigate: (page: PageName) => void
  onTryPlugin: OnTryPlugin
}

/** A workspace of the Plugin Builder in the project window. */
export function PluginBuilder({
  sessionId,
  conversationId,
  onOpenConversation,
  onNavigate,
  onTryPlugin,
}: PluginBuilderProps) {
  // The session id is part of the key, so another session gets its own entry. The request is
  // chained after waitForService, so it isn't sent before the service is ready.
  const session = useRead(['plugin-setup-session', sessionId], () =>
    waitForService().then(() => getPluginSetupSession(sessionId)),
  )
  // A function rather than an element: the opening state calls it without conversations, while the
  // shell receives the function itself and can pass its own.
  const rail = (conversations?: CurrentConversations) => (
    <BuilderWorkspaceRail sessionId={sessionId} conversations={conversations} onNavigate={onNavigate} />
  )
  if (!session.data) {
    return (
      <ProjectFrame rail={rail()}>
        <div className="builder-opening">
          {session.error ? (
            <EmptyState
              fill
              tone="error"
              title={session.error}
              action={<Button onClick={session.reload}>{t('common.retry')}</Button>}
            />
          ) : (
            <LoadingState label={t('pluginBuilder.opening')} />
          )}
        </div>
      </ProjectFrame>
    )
  }

  const { projectId, mode, pluginId } = session.data
  const followSummary = (summary: PluginSetupSummary) => {
    // The session list is reloaded just for changes the rail would show. A summary that differs in
    // another field, such as pluginId, still reaches session.set but costs no reload.
    if (railText(summary) !== railText(session.data!)) reloadSetupSessions()
    session.set(summary)
  }
  return (
    <ProjectShell
      key={projectId}
      projectId={projectId}
      conversationId={conversationId}
      onOpenConversation={onOpenConversation}
      onNavigate={onNavigate}
      onHome={() => (location.hash = pluginsTabRoute('installed'))}
      homeLabel={t('navigation.backTo', { page: t('plugins.title') })}
      onViewChange={ignore}
      onInitialPromptHandled={ignore}
      onInitialDraftHandled={ignore}
      workspace={{
        rail,
        placeholder: t(
          mode === 'edit' || pluginId ? 'pluginBuilder.editPlaceholder' : 'pluginBuilder.placeholder',
        ),
        render: (view) => (
          <PluginBuilderPanel
            sessionId={sessionId}
            view={view}
            onChange={followSummary}
            onTryPlugin={onTryPlugin}
          />
        ),
      }}
    />
  )
}

/** What the rail shows of a workspace. */
function railText({ title, status, icon }: PluginSetupSummary) {
  // Serialising compares by content, so two icon objects with equal fields count as the same even
  // though they are different objects.
  return JSON.stringify([title, status, icon])
}

/** A workspace has no design view, and its first prompt comes another way. */
function ignore() {}
