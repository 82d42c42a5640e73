/*
 * Alters or drops a conversation's agent session between turns: model, reasoning level,
 * replacement, compaction, archiving and the release of an account's sessions. The setting changes
 * and compaction run inside `sessions.changing`, which counts them so that archiving refuses to
 * overlap, and first go through `#idle`, which waits for the last turn to close. Compaction goes
 * further and registers a turn of its own in the shared `LiveState`, so it has to be closed like a
 * run, with its items, state, events and waiting messages. Where a session is dropped, its last
 * write must finish before anything else touches the conversation's file or the account's folder.
 */
import type { Model } from '@earendil-works/pi-ai'
import type { AgentReasoningLevel } from '#shared/core/contracts.ts'
import { errorMessage } from '#shared/core/error-message.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { normalizeAgentError } from '../agent-errors/index.ts'
import { compatibleRuntimeModel } from '../built-in-session/compatible-model.ts'
import { conversationKey } from '../conversation-key.ts'
import type { StoredConversation } from '../conversations/index.ts'
import type { LiveItems } from '../live-items/index.ts'
import type { ActiveTurn } from './active-turn.ts'
import type { LiveState } from './live-state.ts'
import type { MessageQueue } from './message-queue.ts'
import type { RunOutcome } from './options.ts'
import { AgentRefusal, ARCHIVING } from './refusal.ts'
import type { SessionPool } from './session-pool.ts'
import { newTurn, type TurnRunner } from './turn-runner.ts'

interface SessionChangesParts {
  state: LiveState
  sessions: SessionPool
  queue: MessageQueue
  items: LiveItems
  runner: TurnRunner
  events: Pick<RuntimeEventBus, 'publish'>
}

/**
 * Texts for refusals with the code `agent_busy`. Replacing a session uses the model text too.
 */
const BUSY_MODEL = 'Wait for the agent to finish before changing models'
const BUSY_REASONING = 'Wait for the agent to finish before changing reasoning'
const BUSY_COMPACTION = 'Wait for the agent to finish before compacting the session'
const BUSY_ARCHIVE = 'Wait for the agent to finish before archiving this conversation'
const BUSY_ACCOUNT = 'Wait for the agent to finish before changing this account configuration'

/** Changes to a conversation's session while no turn runs. `persist` stores the setting in the conversation. */
export class SessionChanges {
  readonly #parts: SessionChangesParts

  constructor(parts: SessionChangesParts) {
    this.#parts = parts
  }

  /**
   * With a loaded session the change goes through that session and `persist` isn't called;
   * `persist` runs only when no session is loaded.
   */
  setModel(
    projectId: string,
    conversationId: string,
    model: Model<string>,
    persist: () => Promise<void> | void,
  ): Promise<void> {
    const { sessions } = this.#parts
    const key = conversationKey(projectId, conversationId)
    return sessions.changing(key, async () => {
      await this.#idle(key, BUSY_MODEL)
      const session = sessions.loaded(key)?.session
      if (!session) {
        await sessions.release(key) // the last writes of an earlier session come first
        return persist()
      }
      // Not every session can switch models. The refusal comes before anything has changed.
      if (!session.setModel) throw new AgentRefusal('The current agent session cannot change models')
      await session.setModel(compatibleRuntimeModel(model))
    })
  }

  /** Returns the level that the loaded session applied. */
  setReasoningLevel(
    projectId: string,
    conversationId: string,
    level: AgentReasoningLevel,
    persist: () => Promise<void> | void,
  ): Promise<AgentReasoningLevel | undefined> {
    const { sessions } = this.#parts
    const key = conversationKey(projectId, conversationId)
    return sessions.changing(key, async () => {
      await this.#idle(key, BUSY_REASONING)
      const session = sessions.loaded(key)?.session
      if (!session) {
        // As with the model, a released session may still be writing, so `persist` waits for it.
        await sessions.release(key)
        await persist()
        return undefined
      }
      if (!session.setThinkingLevel)
        throw new AgentRefusal('The current agent session cannot change reasoning')
      session.setThinkingLevel(level)
      // The session may settle on another level than the one asked for, and its own report wins.
      // The requested level is returned only when it reports none.
      return session.thinkingLevel ?? level
    })
  }

  /** For a switch of agent, account or mode. Releases the old session, and calls `persist` after its last write. */
  replaceSession(
    projectId: string,
    conversationId: string,
    persist: () => Promise<void> | void,
  ): Promise<void> {
    const { sessions } = this.#parts
    const key = conversationKey(projectId, conversationId)
    return sessions.changing(key, async () => {
      await this.#idle(key, BUSY_MODEL)
      // `release` finds only sessions that have finished loading. One still loading would turn up
      // afterwards with the old agent, account or mode.
      if (sessions.isLoading(key)) throw new AgentRefusal(BUSY_MODEL, 'agent_busy')
      await sessions.release(key)
      await persist()
    })
  }

  /** Starts to compact the context; `result` tells how that ended. */
  compact(
    project: ProjectRecord,
    conversation: StoredConversation,
    instructions?: string,
  ): Promise<{ turnId: string; result: Promise<RunOutcome> }> {
    const { state, sessions } = this.#parts
    const key = conversationKey(project.id, conversation.summary.id)
    return sessions.changing(key, async () => {
      await this.#idle(key, BUSY_COMPACTION)
      const { session } = await sessions.get(project, conversation)
      // Loading the session can take a while, and a run may have started meanwhile, so the check
      // is repeated. Nothing is awaited from here until the turn is registered, so no other run
      // can slip in between.
      if (state.isConversationBusy(key)) throw new AgentRefusal(BUSY_COMPACTION, 'agent_busy')
      if (!session.compact) throw new AgentRefusal('The current agent session cannot compact context')

      const turn = newTurn(project, conversation, { prompt: '' })
      state.turns.set(key, turn)
      state.setState(project.id, conversation.summary.id, { status: 'running' })
      const result = this.#finishCompaction(turn, session.compact(instructions))
      state.runs.add(result)
      // The `catch` only keeps a failure from surfacing as an unhandled rejection here; the
      // caller's `result` still rejects.
      result.catch(() => {}).finally(() => state.runs.delete(result))
      // `result` is wrapped in an object because an async function would otherwise wait for it.
      // The change therefore ends once compaction has started, not when it is done.
      return { turnId: turn.turnId, result }
    })
  }

  /** Releases a conversation's session, then calls `move` to archive its file. */
  async release(projectId: string, conversationId: string, move: () => Promise<void>): Promise<void> {
    // Not run through `changing`: its own count would make the `isChanging` check below refuse
    // every time.
    const { state, sessions, queue } = this.#parts
    const key = conversationKey(projectId, conversationId)
    if (state.archiving.has(key)) throw new AgentRefusal(ARCHIVING)
    await state.turnClosed(key)
    // Archiving is checked again because another call may have begun it during the wait. No
    // `await` separates these checks from the `add` below, so two calls can't both pass.
    const isHeld =
      state.archiving.has(key) ||
      state.isConversationBusy(key) ||
      sessions.isLoading(key) ||
      sessions.isChanging(key) ||
      queue.has(key)
    if (isHeld) throw new AgentRefusal(BUSY_ARCHIVE, 'agent_busy')

    // While the key is in this set, the pool refuses to load or change the session, so nothing
    // reopens the file while it moves. The `finally` lifts the block even if `move` fails.
    state.archiving.add(key)
    try {
      await sessions.release(key)
      await move()
    } finally {
      state.archiving.delete(key)
    }
  }

  /** Stops an account's sessions, so that its folder can be changed or removed. */
  async releaseAccountProfileSessions(runtime: string, profileId: string): Promise<void> {
    const { state, sessions } = this.#parts
    await Promise.all(sessions.conversationsOf(runtime, profileId).map((key) => state.turnClosed(key)))
    // Listed again, since sessions may have come or gone during the wait.
    const keys = sessions.conversationsOf(runtime, profileId)
    // The account of a session that is still loading isn't known yet.
    if (sessions.isLoading() || keys.some((key) => state.isConversationBusy(key)))
      throw new AgentRefusal(BUSY_ACCOUNT, 'agent_busy')
    // Not awaited one by one: `disposedOf` waits for all of them, including sessions of this
    // account that were released earlier and are still shutting down.
    for (const key of keys) void sessions.release(key)
    await sessions.disposedOf(runtime, profileId)
  }

  async #idle(key: string, refusal: string) {
    await this.#parts.state.turnClosed(key)
    if (this.#parts.state.isConversationBusy(key)) throw new AgentRefusal(refusal, 'agent_busy')
  }

  /**
   * Closes the turn before settling. A rejection while the turn is `cancelling` counts as a stop
   * and resolves to `cancelled`; any other is rethrown after the error has been published.
   */
  async #finishCompaction(turn: ActiveTurn, compaction: Promise<unknown>): Promise<RunOutcome> {
    try {
      await compaction
    } catch (error) {
      const isStopped = turn.status === 'cancelling'
      this.#closeCompaction(
        turn,
        isStopped ? { outcome: 'cancelled' } : { outcome: 'failed', error: errorMessage(error) },
      )
      if (isStopped) return 'cancelled'
      throw error
    }
    this.#closeCompaction(turn, { outcome: 'completed' })
    return 'completed'
  }

  #closeCompaction(turn: ActiveTurn, end: { outcome: RunOutcome } | { outcome: 'failed'; error: string }) {
    const { state, sessions, items, events } = this.#parts
    const { projectId, conversationId, turnId } = turn
    const key = conversationKey(projectId, conversationId)
    // Compares the turn itself, not just the key, so that a late end can't close a newer turn of
    // the same conversation.
    if (state.turns.get(key) !== turn) return

    const scope = { conversationId, turnId }
    items.completeOpenItems(turn, end.outcome, 'error' in end ? normalizeAgentError(end.error) : undefined)
    state.turns.delete(key)
    if ('error' in end) {
      state.setState(projectId, conversationId, { status: 'error', error: end.error })
      events.publish(projectId, 'agent.error', { error: end.error }, scope)
    } else {
      state.setState(projectId, conversationId, { status: 'idle' })
      events.publish(
        projectId,
        end.outcome === 'completed' ? 'agent.completed' : 'agent.cancelled',
        {},
        scope,
      )
    }
    // Waiting messages are sent only if the agent doesn't go on with a turn of its own. During
    // shutdown neither is started.
    if (!state.closing && !turn.nextAgentTurn?.()) this.#sendWaiting(turn)
    sessions.flush(projectId)
  }

  /** Messages sent during a compaction have no run to join: the first starts one, and the rest queue behind it. */
  #sendWaiting({ project, conversation, projectId, conversationId }: ActiveTurn) {
    const { queue, runner } = this.#parts
    const waiting = queue.takeAll(projectId, conversationId)
    for (const message of waiting) runner.send(project, conversation, message)
  }
}
