import type { ConversationView } from '#shared/agent/conversation-view.ts'
import type { RuntimeEvent } from '#shared/core/events.ts'
import { ApiError } from '../../client/api-error.ts'
import { watchProjectEvents, type EventPosition } from '../../client/event-followers.ts'
import { getUnfinishedCheckpoint } from '../../client/requests/checkpoints.ts'
import { getWorkspaceVersion } from '../../client/workspace-versions.ts'
import type { ProjectWindow } from '../window/project-window.ts'
import { DeltaBuffer } from './delta-buffer.ts'
import { EventEffects } from './event-effects.ts'
import { loadConversation } from './load-conversation.ts'

/** Brings the project's events to the window, from the moment at which a conversation was loaded. */
export class ProjectEventPump {
  #window: ProjectWindow
  #conversationId: string
  #stopped = new AbortController()
  #deltas: DeltaBuffer
  #effects: EventEffects
  /** What came since the conversation was last read again, until the answer is there. */
  #sinceRead: RuntimeEvent[] | undefined
  #onGone: () => void

  /** `onGone` is called, in place of further events, when the service no longer knows the conversation. */
  constructor(projectWindow: ProjectWindow, detail: ConversationView, onGone: () => void) {
    this.#window = projectWindow
    this.#onGone = onGone
    this.#conversationId = detail.conversation.id
    this.#deltas = new DeltaBuffer((event) => projectWindow.dispatch({ type: 'runtime-event', event }))
    this.#effects = new EventEffects(projectWindow, this.#stopped.signal)
    projectWindow.set({ tuning: undefined })
    const stop = watchProjectEvents(projectWindow.projectId, detail, {
      onEvent: (event) => this.#receive(event),
      onOpen: () => projectWindow.dispatch({ type: 'connection', status: 'open' }),
      onError: () => projectWindow.dispatch({ type: 'connection', status: 'reconnecting' }),
      onReset: () => this.#reset(),
    })
    this.#stopped.signal.addEventListener('abort', stop)
    this.#effects.readRunning()
  }

  /** Final: another conversation gets its own pump. */
  stop() {
    this.#stopped.abort()
    this.#deltas.clear()
  }

  #receive(event: RuntimeEvent) {
    this.#sinceRead?.push(event)
    if (event.type === 'item.agentMessage.delta' || event.type === 'item.reasoning.textDelta') {
      return this.#deltas.add(event)
    }
    this.#deltas.flush()
    this.#window.dispatch({ type: 'runtime-event', event })
    this.#effects.apply(event)
    // With an undo of files the conversation stays as it is.
    const isRewound = event.type === 'workspace.restored' && event.conversationId === this.#conversationId
    if (isRewound) void this.#readAgain()
  }

  /** Events may overtake the answers, which then lack what those told. So they are applied once more. */
  async #readAgain() {
    const projectWindow = this.#window
    const events: RuntimeEvent[] = []
    this.#sinceRead = events
    const read = await loadConversation(projectWindow.projectId, this.#conversationId, true).catch(
      () => undefined, // the next reset or restore reads again
    )
    if (this.#sinceRead !== events) return
    this.#sinceRead = undefined
    if (!read || this.#stopped.signal.aborted) return

    this.#deltas.clear()
    projectWindow.dispatch({ type: 'initialized', project: read.project, detail: read.detail })
    for (const event of events) projectWindow.dispatch({ type: 'runtime-event', event })
  }

  /** Reloads everything after events were lost or the service restarted. */
  async #reset(): Promise<EventPosition> {
    const projectWindow = this.#window
    const { projectId } = projectWindow
    const { detail, ...rest } = await loadConversation(projectId, this.#conversationId, true).catch(
      (error: unknown) => {
        if (error instanceof ApiError && error.status === 404 && !this.#stopped.signal.aborted) {
          this.stop()
          this.#onGone()
        }
        throw error
      },
    )
    if (this.#stopped.signal.aborted) return detail

    this.#deltas.clear()
    this.#sinceRead = undefined
    projectWindow.set({ workspaceVersion: getWorkspaceVersion(projectId) })
    void getUnfinishedCheckpoint(projectId).then(
      (unfinishedRestore) => this.#stopped.signal.aborted || projectWindow.set({ unfinishedRestore }),
      () => {}, // the next reset or restore asks again
    )
    projectWindow.set({ conversations: rest.conversations })
    projectWindow.dispatch({ type: 'initialized', project: rest.project, detail })
    projectWindow.raiseWorkspaceRevision()
    this.#effects.readRunning()
    return detail
  }
}
