/*
 * Gives each listed event type its own shape of data. `EventData` maps a type's name to its
 * payload, and `ProjectEvent` turns that map into a union, in which a check of `type` also narrows
 * `data`. `asProjectEvent` brings a general event into that union by a cast alone, so the shapes
 * here have to agree with what the service sends: nothing compares them at runtime.
 */
import type { ConversationSettings, ScheduledMessage } from '#shared/agent/conversation-view.ts'
import type {
  ConversationSummary,
  ModelChangeItem,
  PromptReference,
  ThreadItem,
  TurnChange,
} from '#shared/agent/turns.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { GameTuningState } from '#shared/preview/game-tuning.ts'
import type { PreviewPick } from '#shared/preview/preview-element-context.ts'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { PublishedGame } from '../publishing/publication.ts'
import type { NativeActivity } from './conversation-state.ts'
import type { PromptRecord } from './turn-items.ts'

/**
 * A prompt that waits or is steered carries the same record as a started turn, with its references
 * besides.
 */
type QueuedPrompt = PromptRecord & { references?: PromptReference[] }
/**
 * Shared by undoing files and by applying them again, so a field added here shows up in both
 * events.
 */
type UndoneFiles = { checkpointId: string; undone?: boolean; kept?: number }

/** What the service says with each type of event that the project window acts on. */
interface EventData {
  'agent.started': PromptRecord & { initiator?: 'agent'; revision?: 'last-turn' }
  'agent.completed': object
  'agent.cancelled': object
  'agent.error': { error: string }
  'agent.nativeActivity.changed': { activity: NativeActivity }
  'checkpoint.created': { checkpointId: string }
  'checkpoint.completed': { checkpointId: string; files: number; items?: TurnChange[] }
  'conversation.model.changed': { item: ModelChangeItem }
  'conversation.renamed': { conversation: ConversationSummary }
  'conversation.settings.changed': { settings: ConversationSettings }
  'history.cleared': { before: number }
  'item.started': { item: ThreadItem }
  'item.updated': { item: ThreadItem }
  'item.completed': { item: ThreadItem }
  'item.agentMessage.delta': { itemId: string; delta: string }
  'item.reasoning.textDelta': { itemId: string; delta: string }
  'plugin.command.progress': { command: string; message: string; url?: string }
  'plugin.notice': { plugin: string; message: string; tone?: string }
  'plugin.panel.open': { plugin: string; panel: string; state?: unknown; expires: number }
  'preview.picked': { client: string; pick?: PreviewPick }
  'preview.tuning': GameTuningState
  'preview.updated': { preview: PreviewState }
  'project.files.changed': { paths: string[]; truncated?: boolean }
  'project.plugins.changed': object
  'project.renamed': { project: ProjectRecord }
  'project.updated': { project: ProjectRecord }
  'prompt.queued': QueuedPrompt
  'prompt.steered': QueuedPrompt
  'prompt.removed': object
  'publish.completed': { game: PublishedGame }
  'publish.error': { error: string }
  'scheduled.changed': { messages: ScheduledMessage[] }
  'workspace.reapplied': UndoneFiles
  'workspace.restored': { version: string }
  'workspace.undone': UndoneFiles
}

/**
 * Indexing the mapped type by its own keys yields one member for each entry. `Omit` first takes
 * away the general `type` and `data`, and the exact ones take their place. For `publish.error`,
 * `data` is thus `{ error: string }`. A new entry in `EventData` joins the union by itself.
 */
export type ProjectEvent = {
  [Type in keyof EventData]: Omit<RuntimeEvent, 'type' | 'data'> & { type: Type; data: EventData[Type] }
}[keyof EventData]

/** The service's own word, so its data are taken as they come. Other types match no case. */
export function asProjectEvent(event: RuntimeEvent): ProjectEvent {
  // Returns the same object, neither copied nor checked. A type that `EventData` lacks still gets
  // through at runtime, so a switch over the result can't count on having covered every event.
  return event as unknown as ProjectEvent
}
