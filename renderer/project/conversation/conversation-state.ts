import type {
  ConversationSettings,
  ConversationView,
  PendingPrompt,
  ScheduledMessage,
} from '#shared/agent/conversation-view.ts'
import type { NativeActivity } from '#shared/agent/native-activity.ts'
import type { ConversationSummary, ConversationTurn } from '#shared/agent/turns.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { withRename, type PageRename, type PublicationRecord } from '#shared/publish/publish-v1.ts'
import { applyRuntimeEvent } from './apply-runtime-event.ts'
import { buildUserTurn } from './turn-items.ts'

/** A turn as the window shows it. */
export interface ShownTurn extends ConversationTurn {
  /** A message for the running turn that the agent hasn't read yet. */
  steering?: true
  /** The turn whose message this one's replaces. It comes back if this one's is never sent. */
  replaces?: ShownTurn
}

/** All that the window shows of the open conversation. Only `conversationStateReducer` makes new ones. */
export interface ConversationState {
  phase: 'loading' | 'ready' | 'fatal'
  connection: 'connecting' | 'open' | 'reconnecting'
  project?: ProjectRecord
  conversation?: ConversationSummary
  agent: { status: 'idle' | 'running' | 'cancelling' } | { status: 'error'; error: string }
  settings: ConversationSettings
  turns: ShownTurn[]
  pendingPrompts: PendingPrompt[]
  scheduledMessages: ScheduledMessage[]
  nativeActivity?: NativeActivity
  /** One line for the person, shown by the composer. */
  notice?: string
  /** The last event applied, and the service's epoch that its number belongs to. */
  lastEventId: number
  eventEpoch?: string
}

export const INITIAL_CONVERSATION: ConversationState = {
  phase: 'loading',
  connection: 'connecting',
  agent: { status: 'idle' },
  settings: {},
  turns: [],
  pendingPrompts: [],
  scheduledMessages: [],
  lastEventId: 0,
}

export type ConversationAction =
  | { type: 'initialized'; project: ProjectRecord; detail: ConversationView }
  /** Another conversation of the project, which `initialized` brings once it has loaded. */
  | { type: 'chosen'; conversation: ConversationSummary }
  /** The answer to a change of the project, or to a look at it. */
  | { type: 'project-updated'; project: ProjectRecord }
  | { type: 'publication-updated'; projectId: string; publication: PublicationRecord }
  | { type: 'game-renamed'; projectId: string; renamed: PageRename }
  | { type: 'connection'; status: ConversationState['connection'] }
  | { type: 'conversation-settings'; settings: ConversationSettings; conversationId: string }
  | { type: 'notice'; message?: string }
  | { type: 'fatal'; message: string }
  | { type: 'runtime-event'; event: RuntimeEvent }

export type ConversationStateReducer = (
  state: ConversationState,
  action: ConversationAction,
) => ConversationState

/** Returns the same object for an action that changes nothing. */
export const conversationStateReducer: ConversationStateReducer = (state, action) => {
  switch (action.type) {
    case 'initialized':
      return { ...loadConversation(state, action.detail), project: action.project }
    case 'chosen': {
      const { project, settings, lastEventId, eventEpoch } = state
      const { conversation } = action
      return { ...INITIAL_CONVERSATION, project, conversation, settings, lastEventId, eventEpoch }
    }
    case 'project-updated': {
      // Events tell of the preview, and one may have overtaken the answer.
      const { preview } = state.project ?? action.project
      return { ...state, project: { ...action.project, preview } }
    }
    case 'publication-updated':
      return withPublication(state, action.projectId, () => action.publication)
    case 'game-renamed':
      return withPublication(
        state,
        action.projectId,
        (publication) => publication && withRename(publication, action.renamed),
      )
    case 'connection':
      return { ...state, connection: action.status }
    case 'conversation-settings':
      return action.conversationId === state.conversation?.id
        ? { ...state, settings: action.settings }
        : state
    case 'notice':
      return { ...state, notice: action.message }
    case 'fatal':
      return { ...state, phase: 'fatal', notice: action.message }
    case 'runtime-event':
      return action.event.id <= state.lastEventId ? state : applyRuntimeEvent(state, action.event)
  }
}

function loadConversation(state: ConversationState, detail: ConversationView): ConversationState {
  const turns: ShownTurn[] = [...detail.turns]
  const steering = detail.pendingPrompts.filter((prompt) => prompt.steering)
  for (const prompt of steering) {
    if (turns.some(({ id }) => id === prompt.turnId)) continue
    turns.push(buildUserTurn(detail.conversation.id, prompt.turnId, prompt, 'completed', undefined, true))
  }
  return {
    ...state,
    phase: 'ready',
    conversation: detail.conversation,
    agent: detail.agent,
    settings: detail.settings,
    turns,
    pendingPrompts: detail.pendingPrompts.filter((prompt) => !prompt.steering),
    scheduledMessages: detail.scheduledMessages,
    nativeActivity: detail.nativeActivity,
    notice: undefined,
    lastEventId: detail.cursor,
    eventEpoch: detail.eventEpoch,
  }
}

function withPublication(
  state: ConversationState,
  projectId: string,
  change: (publication?: PublicationRecord) => PublicationRecord | undefined,
): ConversationState {
  const { project } = state
  if (project?.id !== projectId) return state
  const publication = change(project.publication)
  return publication === project.publication ? state : { ...state, project: { ...project, publication } }
}
