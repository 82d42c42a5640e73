import type { SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { missingTurnEnds, TURN_END_ENTRY, type StoredTurnEnd } from '../../history/checkpoint-extension.ts'
import { conversationKey } from '../conversation-key.ts'
import type { StoredConversation } from '../conversations/index.ts'
import { lastUserPrompt } from '../conversations/last-user-prompt.ts'
import type { ActiveTurn } from './active-turn.ts'
import type { LiveState } from './live-state.ts'
import type { MessageQueue } from './message-queue.ts'
import type { AgentManagerOptions, RunOutcome } from './options.ts'
import type { SessionPool } from './session-pool.ts'

/** Enough for the snapshot of a turn that wrote more than a gigabyte. */
const CLOSING_LIMIT = 30_000
const EDIT_WITHDRAWN_ENTRY = 'brivalto-edit-withdrawn'
const NOT_SAVED = 'Could not save where the turn ended'

interface RunEndParts {
  state: LiveState
  sessions: SessionPool
  queue: MessageQueue
  events: Pick<RuntimeEventBus, 'publish' | 'expireThrough'>
  options: AgentManagerOptions
  /** Cancels the turn's open questions and approvals. */
  closeRequests: (turn: ActiveTurn) => void
}

type RecordedTurn = Pick<ActiveTurn, 'project' | 'projectId' | 'conversation' | 'conversationId'>

/** Closes runs: records each turn's end in the project's file history, then lets waiting work start. */
export class RunEnd {
  readonly #parts: RunEndParts
  readonly #recorded = new Map<string, number>()

  constructor(parts: RunEndParts) {
    this.#parts = parts
  }

  /** Counts a conversation's turn ends since the service started, so that a reader notices one that was written late. */
  recorded(projectId: string, conversationId: string): number {
    return this.#recorded.get(conversationKey(projectId, conversationId)) ?? 0
  }

  /**
   * Closes a run that a crash cut off, as soon as its conversation and the project's files are `found`. The conversation's
   * next run is closed after it. Returns false when the next start has to do it again.
   */
  closeCutOff(
    project: ProjectRecord,
    conversationId: string,
    found: Promise<{ closing: string; conversation: StoredConversation | undefined }>,
  ): Promise<boolean> {
    const { state, options } = this.#parts
    const started = Date.now()
    return state.mutations.run(conversationKey(project.id, conversationId), async () => {
      const { closing, conversation } = await found
      if (!conversation) return true
      const entries = (await options.openFile(project, conversation))?.getBranch() ?? []
      // A message sent meanwhile has begun a turn of its own.
      const branch = entries.filter(({ timestamp }) => Date.parse(timestamp) < started)
      const ends = await this.#missingEnds(project, branch, closing)
      return await this.#recordLate({ project, projectId: project.id, conversation, conversationId }, ends)
    })
  }

  /** Call synchronously when the run's outcome arrives, so that later requests queue behind the closing. */
  finish(turn: ActiveTurn, outcome: RunOutcome | undefined): Promise<void> {
    const { state, options } = this.#parts
    turn.ended = true
    options.onActivityChange()
    return state.mutations.run(conversationKey(turn.projectId, turn.conversationId), () =>
      this.#close(turn, outcome),
    )
  }

  async #close(turn: ActiveTurn, outcome: RunOutcome | undefined) {
    const { state, sessions, queue, events, options, closeRequests } = this.#parts
    const { project, projectId, conversationId, turnId } = turn
    const key = conversationKey(projectId, conversationId)
    await sessions.loadEnded(key) // Stop didn't wait for it, but a change of the model, for example, has to
    if (state.turns.get(key) !== turn) return

    const ends = await this.#turnEnds(turn)
    // No `await` here: whoever sees the turn gone must find its ends in the file.
    const isRecorded = ends !== undefined && this.#record(turn, ends)
    this.#withdrawEdit(turn)
    state.turns.delete(key)
    options.onRunClosed(projectId, conversationId, isRecorded)

    if (!turn.userMessageStarted || turn.isUnstored) {
      const { prompt, mentions, references, images, attachments, uploads, attachmentContext } = turn
      const unsent = { prompt, mentions, references, images, attachments, uploads, attachmentContext }
      state.lastMessages.set(key, { turnId, unsent, entryId: turn.left && lastUserPrompt(turn.left)?.id })
      options.waitingMessages.giveBack(turnId)
    }
    if (!state.closing) this.#announceEnd(turn, outcome, ends ?? [])
    closeRequests(turn)
    if (turn.images.length > 0 && turn.startedEventId !== undefined)
      events.expireThrough(projectId, turn.startedEventId)

    const agentGoesOn = !state.closing && turn.nextAgentTurn?.()
    if (!agentGoesOn) queue.clear(projectId, conversationId)
    if (outcome === 'completed' && !state.closing) options.onRunCompleted(project)
    sessions.flush(projectId)
  }

  /** An edit whose message was never stored has replaced nothing: the conversation goes back to where it was. */
  #withdrawEdit({ projectId, conversationId, left }: ActiveTurn) {
    const { sessions, options } = this.#parts
    const key = conversationKey(projectId, conversationId)
    const file = sessions.loaded(key)?.session.sessionManager
    const end = left?.at(-1)
    if (!file || !end) return
    try {
      file.branch(end.id)
      // Moving the leaf changes only memory; appending an entry persists the new position.
      file.appendCustomEntry(EDIT_WITHDRAWN_ENTRY, { version: 1 })
    } catch (error) {
      options.warn('Could not take back an edit that was never sent', error)
    }
    void sessions.release(key) // its agent still has the context of the edit
  }

  /**
   * The turn ends to record; `undefined` when they can't be worked out, or not soon. Never throws: a turn that stayed open
   * would block its conversation.
   */
  async #turnEnds(turn: ActiveTurn): Promise<StoredTurnEnd[] | undefined> {
    const { options } = this.#parts
    try {
      await options.onRunFinished(turn.project, turn.conversationId)
    } catch (error) {
      options.warn('Could not clean up after the run', error)
    }
    if (!turn.hasCheckpoint) return []

    const work = this.#snapshotEnds(turn).catch((error) => {
      options.warn('Could not take the snapshot that closes the turn', error)
      return 'failed' as const
    })
    const ends = await within(work, CLOSING_LIMIT)
    if (ends) return ends === 'failed' ? undefined : ends

    options.warn('Could not close the turn in time')
    void work.then((late) => late !== 'failed' && this.#recordLate(turn, late))
    return undefined
  }

  async #snapshotEnds({ project, projectId, conversationId }: ActiveTurn): Promise<StoredTurnEnd[]> {
    const { sessions, options } = this.#parts
    const { session } = sessions.loaded(conversationKey(projectId, conversationId)) ?? {}
    const branch = session?.sessionManager.getBranch() ?? []
    return await this.#missingEnds(project, branch, await options.checkpoints.snapshot(project))
  }

  #missingEnds(project: ProjectRecord, branch: SessionEntry[], closing: string): Promise<StoredTurnEnd[]> {
    const { checkpoints } = this.#parts.options
    return missingTurnEnds(branch, closing, (...turn) => checkpoints.changed(project, ...turn))
  }

  /** By now the session may have been released, or its file moved. Returns whether all is recorded. */
  async #recordLate(turn: RecordedTurn, ends: StoredTurnEnd[]): Promise<boolean> {
    const { state, sessions, options } = this.#parts
    const key = conversationKey(turn.projectId, turn.conversationId)
    try {
      await sessions.loadEnded(key)
      const isLoaded = sessions.loaded(key) !== undefined
      const opened = isLoaded ? undefined : await options.openFile(turn.project, turn.conversation)
      if (sessions.isLoading(key)) return await this.#recordLate(turn, ends) // that session has the file now
      if (state.closing) return false
      return this.#record(turn, ends, state.archiving.has(key) ? undefined : opened)
    } catch (error) {
      options.warn(NOT_SAVED, error)
      return false
    }
  }

  /** Writes with the loaded session, else to the file that was opened for it. Returns whether all is recorded. */
  #record(turn: RecordedTurn, ends: StoredTurnEnd[], opened?: SessionManager): boolean {
    if (ends.length === 0) return true
    const { projectId, conversationId } = turn
    const key = conversationKey(projectId, conversationId)
    try {
      const file = this.#parts.sessions.loaded(key)?.session.sessionManager ?? opened
      if (!file) return false
      for (const end of ends) {
        file.appendCustomEntry(TURN_END_ENTRY, end)
        this.#recorded.set(key, (this.#recorded.get(key) ?? 0) + 1)
        const { checkpoint: checkpointId, files, items } = end
        // The live turn and the stored turn have different ids; the checkpoint id identifies both.
        this.#parts.events.publish(
          projectId,
          'checkpoint.completed',
          { checkpointId, files, ...(items && { items }) },
          { conversationId },
        )
      }
      return true
    } catch (error) {
      this.#parts.options.warn(NOT_SAVED, error)
      return false
    }
  }

  #announceEnd(
    { project, conversationId }: ActiveTurn,
    outcome: RunOutcome | undefined,
    ends: StoredTurnEnd[],
  ) {
    const changes = new Map(ends.flatMap(({ items = [] }) => items).map((change) => [change.path, change]))
    try {
      this.#parts.options.onTurnEnded(project, {
        conversationId,
        status: outcome ?? 'failed',
        changes: [...changes.values()],
      })
    } catch {} // a listener's failure must not keep the turn open
  }
}

/** The work's result, or `undefined` after the timeout. The work is not cancelled. */
async function within<T>(work: Promise<T>, limit: number): Promise<T | undefined> {
  const timeout = Promise.withResolvers<undefined>()
  const timer = setTimeout(timeout.resolve, limit, undefined)
  try {
    return await Promise.race([work, timeout.promise])
  } finally {
    clearTimeout(timer)
  }
}
