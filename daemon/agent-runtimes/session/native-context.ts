import type { SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import { NATIVE_SESSION_ENTRY } from '#shared/agent/native-entries.ts'
import { asRecord, definedOnly } from '#shared/core/record.ts'

const SYSTEM_PROFILE = 'system'

export interface NativeSessionState {
  sessionId?: string
  /** The last turn was stopped. */
  interrupted?: boolean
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
    const stored = latestNativeSession(file.getBranch(), runtime, profileId)
    this.#state = stored ?? {}
    this.needsHandoff = !stored && this.#hasMessages()
  }

  get state(): Readonly<NativeSessionState> {
    return this.#state
  }

  /** Call before the agent works, so that after a crash no earlier "ready" claims that its context matches the branch. */
  markActive() {
    this.#write({ profileId: this.#profileId, state: 'active', sessionId: this.#state.sessionId })
  }

  setSessionId(sessionId: string) {
    if (sessionId === this.#state.sessionId) return
    this.#state = { ...this.#state, sessionId }
    this.#write({ state: 'active', sessionId })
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

  #write(data: object) {
    const entry = definedOnly({ version: 2, runtime: this.#runtime, ...data })
    this.#file.appendCustomEntry(NATIVE_SESSION_ENTRY, entry)
  }
}

/** The native session that this agent and account can resume: one that nothing on the branch has outdated. */
export function latestNativeSession(
  entries: readonly SessionEntry[],
  runtime: string,
  profileId = SYSTEM_PROFILE,
): NativeSessionState | undefined {
  const last = entries.findLast((entry) =>
    entry.type === 'custom'
      ? entry.customType === NATIVE_SESSION_ENTRY
      : entry.type === 'message' || entry.type === 'compaction' || entry.type === 'model_change',
  )
  if (last?.type !== 'custom') return undefined

  const stored = asRecord(last.data)
  const { sessionId, interrupted, pendingUserMessageId } = stored
  if (stored.version !== 2 || stored.state !== 'ready' || typeof sessionId !== 'string' || !sessionId)
    return undefined
  if (stored.runtime !== runtime || (stored.profileId ?? SYSTEM_PROFILE) !== profileId) return undefined
  return {
    sessionId,
    ...(interrupted === true && { interrupted }),
    ...(typeof pendingUserMessageId === 'string' && { pendingUserMessageId }),
  }
}
