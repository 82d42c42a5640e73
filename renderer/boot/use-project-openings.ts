import { useState } from 'react'
import { pluginMentionToken } from '#shared/plugins/plugin-mentions.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { createConversation } from '../client/requests/conversations.ts'
import { ensureProjectPluginOn } from '../client/requests/plugins.ts'
import { getProject } from '../client/requests/projects.ts'
import { t } from '../i18n/translate.ts'
import type { AppNavigation } from '../navigation/app-navigation.ts'
import {
  conversationRoute,
  defaultProjectView,
  projectRoute,
  type ProjectView,
} from '../navigation/hash-routes.ts'
import type { InitialDraft, InitialPrompt, OnTryPlugin } from '../navigation/initial-prompts.ts'
import type { StartedConversation } from '../start/new-game/project-creation.ts'
import { sendFirstMessage } from '../start/new-game/send-first-message.ts'
import { createProject } from '../widgets/project-list/create-project.ts'
import { projectTypeRequest } from '../widgets/project-list/project-types.ts'
import './texts.ts'
import '../widgets/plugins/texts.ts'

/** The ways to open a project, with the prompt or draft that its window starts from. */
export function useProjectOpenings({ route, navigate }: AppNavigation) {
  const [initialPrompt, setInitialPrompt] = useState<InitialPrompt>()
  const [initialDraft, setInitialDraft] = useState<InitialDraft>()

  const openProject = (projectId: string, view?: ProjectView) => {
    setInitialDraft(undefined)
    navigate(projectRoute(projectId, view))
  }
  const openConversation = (
    projectId: string,
    conversationId: string,
    replace = false,
    view = route.page === 'project' && route.projectId === projectId ? route.view : undefined,
  ) => navigate(conversationRoute(projectId, conversationId, view), { replace })

  const openStarted = (project: ProjectRecord, started: StartedConversation) => {
    setInitialPrompt(sendFirstMessage(project, started))
    openConversation(project.id, started.conversationId, false, defaultProjectView(project.type))
  }

  const tryPlugin: OnTryPlugin = async (
    { mention, turnOn, newProjectType = 'general', skillRequest },
    text,
    projectId,
  ) => {
    const project = await (projectId
      ? getProject(projectId)
      : createProject(projectTypeRequest(newProjectType)))
    if (turnOn && (projectId || project.pluginType?.plugin !== turnOn)) {
      const obstacle = await ensureProjectPluginOn(project.id, turnOn)
      if (obstacle === 'not-offered') throw new Error(t('pluginStore.doesNotSuitProject'))
      if (obstacle) throw new Error(t(`projectPlugins.status.${obstacle}`))
    }
    const { id } = await createConversation(project.id)
    const named = mention && { ...mention, displayName: mention.displayName.replace(/^@/, '') }
    const prompt = named ? `${pluginMentionToken(named)} ${text}` : text
    setInitialDraft({
      conversationId: id,
      draft: { prompt, mentions: named ? [named] : [], ...(skillRequest && { skillRequest }) },
    })
    openConversation(project.id, id, false, defaultProjectView(project.type))
  }
  return {
    openProject,
    openConversation,
    openStarted,
    tryPlugin,
    /** The initial prompt and draft for the conversation that the project window shows. */
    handOver: (conversationId: string | undefined) => ({
      initialPrompt: initialPrompt?.conversationId === conversationId ? initialPrompt : undefined,
      initialDraft: initialDraft?.conversationId === conversationId ? initialDraft : undefined,
      onInitialPromptHandled: () => setInitialPrompt(undefined),
      onInitialDraftHandled: () => setInitialDraft(undefined),
    }),
  }
}
