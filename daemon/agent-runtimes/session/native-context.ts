import type { SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import { NATIVE_SESSION_ENTRY } from '#shared/agent/native-entries.ts'
import { asRecord, definedOnly } from '#shared/core/record.ts'

const SYSTEM_PROFILE = 'system'

export interface NativeSessionState {
  sessionId?: string
  /** The last turn was stopped, or cut off by a crash of the service. */
  interrupted?: boolean | 'crash'
  /** The entry of the oldest user message that the agent may not have received. */
  pendingUserMessageId?: string
}

/** What the agent's own context holds of the conversation. Each change is written to the session file. */
export class NativeContext {
  readonly #file: SessionManager
  readonly #runtime: string
  readonly #profileId?: string
  #state: NativeSessionState
  /** The agent has yet to be told what the conversation already holds. */
  needsHandoff: boolean

  constructor(file: SessionManager, runtime: string, profileId?: string) {
    this.#file = file
    this.#runtime = runtime
    this.#profileId = profileId
    const stored = latestNativeSession(file, runtime, profileId)
    this.#state = stored ?? {}
    this.needsHandoff = !stored && this.#hasMessages()
  }

  get state(): Readonly<NativeSessionState> {
    return this.#state
  }

  /**
   * Call before the agent works, so that after a crash no earlier "ready" claims that its context matches the branch.
   * `messageId` is the entry of the message that it is sent.
   */
  markActive(messageId?: string) {
    const { sessionId, pendingUserMessageId = messageId } = this.#state
    this.#writeActive({ sessionId, pendingUserMessageId })
  }

  setSessionId(sessionId: string) {
    if (sessionId === this.#state.sessionId) return
    this.#state = { ...this.#state, sessionId }
    this.#writeActive({ sessionId })
  }

  markReady(change: Omit<NativeSessionState, 'sessionId'> = {}) {
    this.#state = { ...this.#state, ...change }
    const { sessionId, interrupted, pendingUserMessageId } = this.#state
    this.#write({
      profileId: this.#profileId,
      state: 'ready',
      sessionId,
      interrupted: interrupted || undefined,
      pendingUserMessageId,
    })
  }

  invalidate() {
    this.#state = {}
    this.needsHandoff = this.#hasMessages()
    this.#write({ profileId: this.#profileId, state: 'invalid' })
  }

  #hasMessages(): boolean {
    return this.#file.getBranch().some(({ type }) => type === 'message')
  }

  #writeActive(data: object) {
    const conversation = this.#file.getSessionId()
    this.#write({ profileId: this.#profileId, state: 'active', conversation, ...data })
  }

  #write(data: object) {
    const entry = definedOnly({ version: 2, runtime: this.#runtime, ...data })
    this.#file.appendCustomEntry(NATIVE_SESSION_ENTRY, entry)
  }
}

/** The native session that this agent and account can resume: one that nothing on the branch has outdated. */
function latestNativeSession(
  file: SessionManager,
  runtime: string,
  profileId = SYSTEM_PROFILE,
): NativeSessionState | undefined {
  const entries = file.getBranch()
  const at = entries.findLastIndex((entry) => nativeSession(entry))
  const [last, later] = [entries[at], entries.slice(at + 1)]
  if (!last || later.some(outdates)) return undefined

  const stored = asRecord(nativeSession(last))
  const { sessionId, interrupted, pendingUserMessageId } = stored
  if (stored.version !== 2 || typeof sessionId !== 'string' || !sessionId) return undefined
  if (stored.runtime !== runtime || (stored.profileId ?? SYSTEM_PROFILE) !== profileId) return undefined
  // The agent still remembers turns that were taken back while another agent was chosen.
  const newest = file.getEntries().findLast((entry) => nativeSession(entry)?.sessionId === sessionId)
  if (newest?.id !== last.id) return undefined
  const pending = typeof pendingUserMessageId === 'string' && { pendingUserMessageId }
  const hasAnswered = later.some(({ type }) => type === 'message')
  if (stored.state === 'ready' && !hasAnswered) {
    const isInterrupted = interrupted === true || interrupted === 'crash'
    return { sessionId, ...(isInterrupted && { interrupted }), ...pending }
  }
  // A crash cut the turn off, unless the entry was copied into a new conversation together with the turn's answer.
  if (stored.state !== 'active' || stored.conversation !== file.getSessionId()) return undefined
  // A session that began with the turn may have been told nothing yet.
  if (!hasAnswered && !pending) return undefined
  return { sessionId, interrupted: 'crash', ...(!hasAnswered && pending) }
}

function nativeSession(entry: SessionEntry): Record<string, unknown> | undefined {
  return entry.type === 'custom' && entry.customType === NATIVE_SESSION_ENTRY
    ? asRecord(entry.data)
    : undefined
}

function outdates(entry: SessionEntry): boolean {
  return entry.type === 'compaction' || (entry.type === 'message' && entry.message.role === 'user')
}
