import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { conversationKey, isKeyOfProject } from '../conversation-key.ts'
import type { StoredConversation } from '../conversations/index.ts'
import { lacksEntries } from '../conversations/whole-writes.ts'
import type { AgentContextUsage, AgentSession, AgentSessionEvent } from './agent-session.ts'
import type { LiveState } from './live-state.ts'
import { AgentRefusal, ARCHIVING, CLOSING } from './refusal.ts'

/** A session holds its whole transcript in memory; reloading it costs one read of its file. */
const IDLE_SESSION = 15 * 60_000
const IDLE_SWEEP = 60_000

interface ManagedSession {
  session: AgentSession
  project: ProjectRecord
  conversation: StoredConversation
  unsubscribe(): void
  lastUsed: number
  /** Settings counter of an outside agent's runtime when the session began to load. */
  runtimeRevision?: number
  /** The design context last sent to this session. */
  designContext?: string
}

interface SessionPoolOptions {
  open(project: ProjectRecord, conversation: StoredConversation): Promise<AgentSession>
  onEvent(projectId: string, conversationId: string, event: AgentSessionEvent): void
  onOpened(projectId: string, conversationId: string, session: AgentSession): void
  /** Starts what waited for the project to be free. */
  onProjectFree(projectId: string): void
  hasWaitingMessages(key: string): boolean
}

/** The loaded agent sessions: at most one per conversation, and never two that write the same file. */
export class SessionPool {
  readonly #state: LiveState
  readonly #options: SessionPoolOptions
  readonly #sessions = new Map<string, ManagedSession>()
  readonly #loads = new Map<string, Promise<ManagedSession>>()
  readonly #disposals = new Map<AgentSession, Promise<void>>()
  /** The pending disposal of each conversation's last session. The next session waits for it. */
  readonly #conversationDisposals = new Map<string, Promise<void>>()
  readonly #invalidated = new Set<string>()
  readonly #runtimeRevisions = new Map<string, number>()
  /** How full an outside agent's context was when its idle session was released. Nothing else knows. */
  readonly #releasedUsage = new Map<string, AgentContextUsage>()
  /** Counts the session changes in progress, by conversation. */
  readonly #changes = new Map<string, number>()
  #sweep?: NodeJS.Timeout

  constructor(state: LiveState, options: SessionPoolOptions) {
    this.#state = state
    this.#options = options
  }

  loaded(key: string): ManagedSession | undefined {
    return this.#sessions.get(key)
  }

  /** Without a session, what an idle one left. */
  contextUsage(key: string): AgentContextUsage | undefined {
    const managed = this.#sessions.get(key)
    return managed ? managed.session.getContextUsage?.() : this.#releasedUsage.get(key)
  }

  isLoading(key?: string): boolean {
    return key === undefined ? this.#loads.size > 0 : this.#loads.has(key)
  }

  /** Resolves once the conversation's session isn't being loaded any more. */
  async loadEnded(key: string): Promise<void> {
    for (let load = this.#loads.get(key); load; load = this.#loads.get(key)) await load.catch(() => {})
  }

  isChanging(key: string): boolean {
    return this.#changes.has(key)
  }

  /** The conversation's session, loaded when there is none. */
  async get(project: ProjectRecord, conversation: StoredConversation): Promise<ManagedSession> {
    const key = conversationKey(project.id, conversation.summary.id)
    for (;;) {
      const loaded = this.#sessions.get(key)
      if (loaded) {
        loaded.lastUsed = Date.now()
        return loaded
      }
      if (this.#state.archiving.has(key)) throw new AgentRefusal(ARCHIVING)

      const earlier = this.#loads.get(key) ?? this.#conversationDisposals.get(key)
      if (earlier) {
        await earlier.catch(() => {}) // the caller that started it gets the error
        continue
      }
      const managed = await this.#register(key, project.id, this.#load(key, project, conversation))
      // Settings can change while a coding agent is being found or its session made.
      if (this.#sessions.get(key) === managed && this.#isOutdated(managed)) void this.release(key)
      if (this.#sessions.get(key) === managed) return managed
    }
  }

  /** Releases a conversation's session at once. Resolves after its last write. */
  release(key: string): Promise<void> {
    this.#releasedUsage.delete(key)
    const managed = this.#sessions.get(key)
    if (!managed) return this.#conversationDisposals.get(key) ?? Promise.resolve()

    managed.unsubscribe()
    this.#sessions.delete(key)
    const disposal = dispose(managed.session).then(() => {
      this.#disposals.delete(managed.session)
      if (this.#conversationDisposals.get(key) === disposal) this.#conversationDisposals.delete(key)
    })
    this.#disposals.set(managed.session, disposal)
    this.#conversationDisposals.set(key, disposal)
    return disposal
  }

  /** Counts a change of the conversation's session, which archiving must not overlap. */
  async changing<T>(key: string, change: () => Promise<T>): Promise<T> {
    if (this.#state.archiving.has(key)) throw new AgentRefusal(ARCHIVING)
    this.#changes.set(key, (this.#changes.get(key) ?? 0) + 1)
    try {
      return await change()
    } finally {
      const left = (this.#changes.get(key) ?? 1) - 1
      if (left > 0) this.#changes.set(key, left)
      else this.#changes.delete(key)
    }
  }

  /** Marks a project's sessions as outdated. Each is released as soon as the project is free. */
  invalidateProject(projectId: string) {
    this.#invalidated.add(projectId)
    this.flush(projectId)
  }

  /** Called whenever something that held a project's turns back has ended. */
  flush(projectId: string) {
    this.#options.onProjectFree(projectId)
    const keys = this.#sessions
      .keys()
      .filter((key) => isKeyOfProject(key, projectId))
      .toArray()
    for (const key of keys)
      if (this.#mustReopen(this.#sessions.get(key)!) && this.#isFree(key)) void this.release(key)

    if (!this.#invalidated.has(projectId) || this.#state.isProjectBusy(projectId)) return
    if (this.#loads.keys().some((key) => isKeyOfProject(key, projectId))) return
    this.#invalidated.delete(projectId)
    for (const key of keys) void this.release(key)
  }

  forgetProject(projectId: string) {
    this.#invalidated.delete(projectId)
    for (const key of this.#sessions.keys()) if (isKeyOfProject(key, projectId)) void this.release(key)
  }

  /** After an outside agent's settings changed: releases its sessions, so that the next message restarts it. */
  releaseRuntime(runtime: string) {
    this.#runtimeRevisions.set(runtime, (this.#runtimeRevisions.get(runtime) ?? 0) + 1)
    for (const [key, { session }] of this.#sessions)
      if (session.runtime === runtime && this.#isFree(key)) void this.release(key)
  }

  /** Conversations whose session runs on this account. */
  conversationsOf(runtime: string, profileId: string): string[] {
    return [...this.#sessions]
      .filter(([, { session }]) => usesAccount(session, runtime, profileId))
      .map(([key]) => key)
  }

  /** Resolves when the released sessions of an account have shut down. */
  async disposedOf(runtime: string, profileId: string): Promise<void> {
    const disposals = [...this.#disposals].filter(([session]) => usesAccount(session, runtime, profileId))
    await Promise.all(disposals.map(([, disposal]) => disposal))
  }

  releaseIdle(now = Date.now()) {
    for (const [key, managed] of this.#sessions) {
      if (managed.session.isAgentRunning) continue
      if (this.#isInUse(key)) managed.lastUsed = now
      else if (now - managed.lastUsed >= IDLE_SESSION) this.#releaseIdle(key, managed.session)
    }
  }

  #releaseIdle(key: string, session: AgentSession) {
    const { limits: _limits, ...usage } = (session.runtime && session.getContextUsage?.()) || {}
    void this.release(key)
    if ('tokens' in usage) this.#releasedUsage.set(key, usage)
  }

  /** Stops every session's work; then `settled` waits for the runs to close, and the sessions are disposed of. */
  async close(settled: () => Promise<void>): Promise<void> {
    clearInterval(this.#sweep)
    const sessions = [...this.#sessions.values()]
    await Promise.allSettled(
      sessions.map(async ({ session }) => {
        session.abortCompaction?.()
        await session.abort()
      }),
    )
    await settled()
    for (const key of this.#sessions.keys()) void this.release(key)
    await Promise.all(this.#disposals.values())
  }

  async #register(key: string, projectId: string, load: Promise<ManagedSession>): Promise<ManagedSession> {
    this.#loads.set(key, load)
    try {
      return await load
    } finally {
      this.#loads.delete(key)
      this.flush(projectId)
    }
  }

  async #load(
    key: string,
    project: ProjectRecord,
    conversation: StoredConversation,
  ): Promise<ManagedSession> {
    const revisions = new Map(this.#runtimeRevisions)
    const session = await this.#options.open(project, conversation)
    if (this.#state.closing) {
      await dispose(session)
      throw new AgentRefusal(CLOSING)
    }
    const conversationId = conversation.summary.id
    const managed: ManagedSession = {
      session,
      project,
      conversation,
      unsubscribe: session.subscribe((event) => this.#options.onEvent(project.id, conversationId, event)),
      lastUsed: Date.now(),
      ...(session.runtime && { runtimeRevision: revisions.get(session.runtime) ?? 0 }),
    }
    this.#sessions.set(key, managed)
    this.#options.onOpened(project.id, conversationId, session)
    this.#sweep ??= setInterval(() => this.releaseIdle(), IDLE_SWEEP).unref()
    return managed
  }

  #isOutdated({ session: { runtime }, runtimeRevision }: ManagedSession): boolean {
    return runtime !== undefined && runtimeRevision !== (this.#runtimeRevisions.get(runtime) ?? 0)
  }

  #mustReopen(managed: ManagedSession): boolean {
    return this.#isOutdated(managed) || lacksEntries(managed.session.sessionManager)
  }

  #isFree(key: string): boolean {
    return !this.#state.isConversationBusy(key) && !this.#loads.has(key)
  }

  #isInUse(key: string): boolean {
    const { archiving, mutations } = this.#state
    return (
      this.#state.isConversationBusy(key) ||
      archiving.has(key) ||
      this.#changes.has(key) ||
      mutations.isBusy(key) ||
      this.#options.hasWaitingMessages(key)
    )
  }
}

function usesAccount(session: AgentSession, runtime: string, profileId: string) {
  return session.runtime === runtime && (session.profileId ?? 'system') === profileId
}

/** A failed shutdown is ignored: the session is dropped either way. */
async function dispose(session: AgentSession): Promise<void> {
  try {
    await session.dispose()
  } catch {}
}
