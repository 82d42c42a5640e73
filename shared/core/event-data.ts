import type { AgentErrorCode, AgentErrorDiagnostics } from '#shared/agent/agent-error.ts'
import type { ConversationSettings, ScheduledMessage } from '#shared/agent/conversation-view.ts'
import type { NativeActivity } from '#shared/agent/native-activity.ts'
import type {
  ConversationSummary,
  ModelChangeItem,
  PromptRecord,
  PromptReference,
  ThreadItem,
  TurnChange,
} from '#shared/agent/turns.ts'
import type { KnownError } from '#shared/core/known-errors.ts'
import type { PluginCommandAnswer } from '#shared/plugins/api.ts'
import type { PluginWork, RunningPluginCommand } from '#shared/plugins/plugin-views.ts'
import type { GameTuningState } from '#shared/preview/game-tuning.ts'
import type { PreviewPick } from '#shared/preview/preview-element-context.ts'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { PublishedGame } from '#shared/publish/published-game.ts'

/** The data of every type of event in `RUNTIME_EVENT_TYPES`. Publishers and readers are both checked against it. */
export interface RuntimeEventData {
  'project.renamed': { project: ProjectRecord }
  'project.updated': { project: ProjectRecord }
  'project.removed': NoData
  'project.plugins.changed': NoData
  'project.files.changed': { paths: string[]; truncated?: boolean }

  /** The project's list has another conversation, or one less. */
  'conversations.changed': NoData
  'conversation.renamed': { conversation: ConversationSummary }
  'conversation.model.changed': { item: ModelChangeItem }
  'conversation.settings.changed': { settings: ConversationSettings }
  'agent.started': PromptRecord & { initiator?: 'agent'; revision?: 'last-turn' }
  'agent.completed': NoData
  'agent.cancelled': NoData
  'agent.error': { error: string; code?: AgentErrorCode; diagnostics?: AgentErrorDiagnostics }
  'agent.nativeActivity.changed': { activity?: NativeActivity }
  'item.started': { item: ThreadItem }
  'item.updated': { item: ThreadItem }
  'item.completed': { item: ThreadItem }
  'item.agentMessage.delta': { itemId: string; delta: string }
  'item.reasoning.textDelta': { itemId: string; delta: string }
  'prompt.queued': QueuedPrompt
  'prompt.steered': QueuedPrompt
  'prompt.removed': NoData
  'scheduled.changed': { messages: ScheduledMessage[] }

  'checkpoint.created': { checkpointId: string }
  'checkpoint.completed': { checkpointId: string; files: number; items?: TurnChange[] }
  'workspace.restored': { version: string; changed: string[]; recovery?: true; checkpointId?: string }
  'workspace.undone': UndoneFiles
  'workspace.reapplied': UndoneFiles
  'history.cleared': { before: number }

  'preview.updated': { preview: PreviewState }
  'preview.picked': { client: string; pick?: PreviewPick }
  'preview.tuning': GameTuningState

  'plugin.command.progress': { command: string; message: string; url?: string }
  /** All that run now. */
  'plugin.commands.running': { commands: RunningPluginCommand[] }
  /** Only for a command whose window had gone by then. */
  'plugin.command.ended': PluginWork &
    Omit<PluginCommandAnswer, 'result'> & { error?: string } & Partial<KnownError>
  'plugin.notice': { plugin: string; message: string; tone?: string }
  'plugin.panel.open': { plugin: string; panel: string; state?: unknown; expires: number }
  'plugin.draft.capture': WindowRequest & { setupId: string; panel?: string; revision: string }
  'plugin.panel.capture': WindowRequest & { plugin: string; panel: string }
  'plugin.panel.capture.cancel': { request: string }
  'plugin.page.tool': WindowRequest & {
    plugin: string
    version: string
    panel: string
    tool: string
    input: unknown
  }
  'plugin.page.tool.cancel': { request: string }

  'publish.started': NoData
  'publish.completed': { game: PublishedGame }
  'publish.error': { error: string } & Partial<KnownError>
}

type NoData = Record<string, never>

type QueuedPrompt = PromptRecord & { references?: PromptReference[] }

interface UndoneFiles {
  checkpointId: string
  undone?: boolean
  /** How many of the turn's files were not reverted. */
  kept: number
}

/** Work for one of the project's windows, which must claim the id `request` before the time `expires`. */
interface WindowRequest {
  request: string
  expires: number
}
