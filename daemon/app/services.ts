import { homedir } from 'node:os'
import type { FastifyBaseLogger } from 'fastify'
import { RuntimeEventBus } from '#shared/core/events.ts'
import { createLogRedactor } from '#shared/core/log-redaction.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { ConversationImageStore } from '../agent/conversations/conversation-images.ts'
import { sessionDirectory } from '../agent/conversations/index.ts'
import { conversationImageFolder, createAgentServices } from '../agent/index.ts'
import { EventStreams } from '../core/http/event-stream.ts'
import { OpenProjects } from '../core/http/open-projects.ts'
import { ProjectActivity } from '../core/http/project-activity.ts'
import { ActivityLog } from '../core/logs/activity-log.ts'
import { publicNetworkProxy } from '../core/network/proxy.ts'
import { OnboardingStore } from '../core/settings/onboarding-store.ts'
import { QuestionnaireSettingsStore } from '../core/settings/questionnaire-settings.ts'
import { SettingsWrites } from '../core/settings/settings-writes.ts'
import { CheckpointStore } from '../history/checkpoint-store/index.ts'
import { FileHistorySettingsStore } from '../history/file-history-settings.ts'
import { HistoryUpkeep } from '../history/history-upkeep.ts'
import { ProjectWrites } from '../history/project-writes.ts'
import { createModelServices } from '../models/index.ts'
import { GameTuning } from '../preview/game-tuning/index.ts'
import { PreviewManager } from '../preview/preview-manager/index.ts'
import { ExampleStore } from '../projects/examples/index.ts'
import { ProjectManager } from '../projects/project-manager/index.ts'
import { ProjectNaming } from '../projects/requests/project-naming.ts'
import { LoopbackFileServer } from '../publish/loopback-file-server.ts'
import { createTextServices } from '../text/index.ts'
import { projectPiToolNames } from '../tools/agent-tools/active-tools.ts'
import { createAgentTools } from '../tools/agent-tools/index.ts'
import { WebSearchSettingsStore } from '../tools/web/web-search-settings.ts'
import { WebSearchService } from '../tools/web/web-search.ts'
import type { AppOptions } from './options.ts'

const EVENT_CAPACITY = 1000

export type Services = ReturnType<typeof createServices>

/** Every service of the process, made in the order in which they need each other. Nothing here waits or loads. */
export function createServices(options: AppOptions, log: FastifyBaseLogger) {
  const { dataDirectory, agentDirectory, networkSettings } = options
  const redact = createLogRedactor(homedir(), process.platform)
  const images = new ConversationImageStore(conversationImageFolder(dataDirectory))
  const events = new RuntimeEventBus({ capacity: EVENT_CAPACITY, project: (event) => images.event(event) })
  const activityLog = new ActivityLog(log, redact)
  events.subscribeAll((event) => activityLog.event(event))
  const streams = new EventStreams()
  const openProjects = new OpenProjects()
  const activity = new ProjectActivity(() => ({
    activity: agent.agents.projectActivity(),
    names: projects.list().map(({ id, name, nameSource }) => ({ id, name, nameSource })),
  }))

  const projects = new ProjectManager({
    dataDirectory,
    onListChange: () => activity.changed(),
    onEngaged: (project) =>
      void events.publish(project.id, 'project.updated', { project: structuredClone(project) }),
  })
  const examples = new ExampleStore({
    folder: options.examplesDirectory,
    preparedFolder: options.preparedExamplesDirectory,
    dataDirectory,
    pages: new LoopbackFileServer(),
  })
  const tuning = new GameTuning({
    push: (project, values) => previews.setTuning(project, values),
    publish: (project, state) => void events.publish(project.id, 'preview.tuning', { ...state }),
  })
  const previews = new PreviewManager(events, { tuning })
  const checkpoints = new CheckpointStore()
  const writes = new ProjectWrites()
  const questionnaireSettings = new QuestionnaireSettingsStore(dataDirectory)
  const fileHistorySettings = new FileHistorySettingsStore(dataDirectory)
  const onboarding = new OnboardingStore(dataDirectory)
  const webSearchSettings = new WebSearchSettingsStore(dataDirectory)
  const webSearch = new WebSearchService(webSearchSettings)
  const settingsWrites = new SettingsWrites()
  /** Every conversation's next turn begins with what holds then. */
  const invalidateSessions = () => {
    for (const { id } of projects.list()) agent.agents.invalidateProjectSessions(id)
  }
  const models = createModelServices({
    dataDirectory,
    agentDirectory,
    settingsWrites,
    isOffline: options.isOffline ?? false,
    invalidateSessions,
  })
  const text = createTextServices({ agentDirectory, models })
  const naming = new ProjectNaming(projects, text.projectName, (project) => {
    events.publish(project.id, 'project.renamed', { project: { ...project } })
  })
  const history = new HistoryUpkeep({
    store: checkpoints,
    writes,
    settings: fileHistorySettings,
    events,
    projects,
    conversationFolder: sessionDirectory,
    isAgentWorking: (projectId) => agent.agents.isProjectBusy(projectId),
    isWorking: () => false,
    warn: (message, err, projectId) => log.warn({ err, projectId }, message),
  })
  const agent = createAgentServices({
    dataDirectory,
    agentDirectory,
    events,
    images,
    projects,
    models,
    ...text.sessions,
    tools: async (project, { summary }) =>
      createAgentTools(project, {
        askQuestionnaire: (callId, request, signal) =>
          agent.agents.askQuestionnaire(project.id, summary.id, callId, request, { signal }),
        searchWeb: webSearch.enabled
          ? (input, signal) => webSearch.search(summary.id, input, signal)
          : undefined,
      }),
    activeToolNames: (mode, session) =>
      projectPiToolNames(mode, {
        registered: session.getAllTools?.().map(({ name }) => name),
        webSearch: webSearch.enabled,
      }),
    startPreview: (project) => previews.automatic(project),
    nameProject: (project, prompt, model) => naming.start(project, prompt, model),
    warn: (message, err) => log.warn({ err }, message),
    questionTimeoutSeconds: () => questionnaireSettings.seconds,
    onActivityChange: () => activity.changed(),
    errorDiagnostics: () => {
      const { source, httpsProxy } = publicNetworkProxy(networkSettings.runtime())
      return { network: { source, ...(httpsProxy && { proxyUrl: httpsProxy }) } }
    },
    checkpoints: {
      snapshot: (project) => history.snapshot(project),
      changed: (project, from, to) => checkpoints.summarize(project, from, to),
    },
    historyCleared: (project) => checkpoints.cleared(project),
    onRunCompleted: (project) => {
      void history.prune(project)
      void previews.automatic(project, true)
    },
  })
  /** Lets go of what is held of a project that leaves the application. */
  const release = async (project: ProjectRecord) => {
    await previews.forget(project)
    tuning.forget(project)
    agent.agents.forgetProject(project.id)
    agent.conversations.forget(project)
    await images.removeProject(project.id)
    await checkpoints.settled(project)
  }
  return {
    redact,
    events,
    streams,
    openProjects,
    activity,
    projects,
    examples,
    release,
    invalidateSessions,
    tuning,
    previews,
    checkpoints,
    writes,
    history,
    questionnaireSettings,
    fileHistorySettings,
    onboarding,
    webSearchSettings,
    networkSettings,
    models,
    text,
    naming,
    agent,
  }
}
