import type { QuestionnaireReply, QuestionnaireRequest } from '#shared/agent/requests.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { projectPiToolNames } from './agent-tools/active-tools.ts'
import { createAgentTools } from './agent-tools/index.ts'
import { webSearchRoutes } from './web/web-search-routes.ts'
import { WebSearchSettingsStore } from './web/web-search-settings.ts'
import { WebSearchService } from './web/web-search.ts'

interface Needs {
  dataDirectory: string
  invalidateSessions: () => void
  later: () => { agents: Questionnaires }
}

interface Questionnaires {
  askQuestionnaire(
    projectId: string,
    conversationId: string,
    callId: string,
    request: QuestionnaireRequest,
    options: { signal?: AbortSignal },
  ): Promise<QuestionnaireReply>
}

export type ToolServices = ReturnType<typeof createToolServices>

/** The agent's tools and the services behind them. */
export function createToolServices({ dataDirectory, invalidateSessions, later }: Needs) {
  const webSearchSettings = new WebSearchSettingsStore(dataDirectory)
  const webSearch = new WebSearchService(webSearchSettings)

  return {
    webSearchSettings,

    /** The application's own tools for one conversation. */
    forConversation: (project: ProjectRecord, conversationId: string) =>
      createAgentTools(project, {
        askQuestionnaire: (callId, request, signal) =>
          later().agents.askQuestionnaire(project.id, conversationId, callId, request, { signal }),
        searchWeb: webSearch.enabled
          ? (input, signal) => webSearch.search(conversationId, input, signal)
          : undefined,
      }),

    /** Which of a session's registered tools a turn may use. */
    activeNames: (mode: 'normal' | 'planning', registered: string[] | undefined) =>
      projectPiToolNames(mode, { registered, webSearch: webSearch.enabled }),

    routes(server: HttpServer) {
      webSearchRoutes(server, { webSearchSettings, invalidateSessions })
    },
  }
}
