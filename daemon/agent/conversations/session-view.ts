import type { SessionEntry, SessionHeader, SessionManager } from '@earendil-works/pi-coding-agent'
import { AGENT_REASONING_LEVELS, type AgentReasoningLevel } from '#shared/core/contracts.ts'
import type { ModelRef } from '#shared/models/model-ref.ts'
import { currentProviderId } from '../../models/renamed-providers.ts'

/** The read-only part of a session. The framework's `SessionManager` satisfies it too. */
export type ReadableSession = Pick<
  SessionManager,
  'getHeader' | 'getSessionId' | 'getSessionName' | 'getEntries' | 'getBranch'
>

/** A session file's entries for display. Reading conversations doesn't wait for the agent framework to load. */
export class SessionView implements ReadableSession {
  #header: SessionHeader
  #entries: SessionEntry[]
  #branch: SessionEntry[] | undefined

  constructor(header: SessionHeader, entries: SessionEntry[]) {
    this.#header = header
    this.#entries = entries
  }

  getHeader(): SessionHeader {
    return this.#header
  }

  getSessionId(): string {
    return this.#header.id
  }

  getSessionName(): string | undefined {
    const naming = this.#entries.findLast((entry) => entry.type === 'session_info')
    return naming?.name?.trim() || undefined
  }

  /** Every entry of every branch, in file order. */
  getEntries(): SessionEntry[] {
    return this.#entries
  }

  /** The entries from the first one to the given one, else to the last of the file. */
  getBranch(fromId?: string): SessionEntry[] {
    if (fromId !== undefined) return pathTo(this.#entries, fromId)
    return (this.#branch ??= pathTo(this.#entries, this.#entries.at(-1)?.id))
  }
}

function pathTo(entries: SessionEntry[], id: string | undefined): SessionEntry[] {
  const path: SessionEntry[] = []
  let wanted: string | null | undefined = id
  // Parents come before their children, so one backward pass finds the whole branch.
  for (let index = entries.length - 1; index >= 0 && wanted; index--) {
    const entry = entries[index]!
    if (entry.id !== wanted) continue
    path.push(entry)
    wanted = entry.parentId
  }
  return path.reverse()
}

/** The model in effect at the end of a branch: the last one chosen, or the last that answered. */
export function branchModel(branch: readonly SessionEntry[]): ModelRef | undefined {
  for (const entry of branch.toReversed()) {
    if (entry.type === 'model_change') return modelRef(entry.provider, entry.modelId)
    if (entry.type === 'message' && entry.message.role === 'assistant')
      return modelRef(entry.message.provider, entry.message.model)
  }
  return undefined
}

function modelRef(provider: string, id: string): ModelRef | undefined {
  return provider && id ? { provider: currentProviderId(provider), id } : undefined
}

/** The reasoning level last chosen on the session's current branch. */
export function savedConversationReasoningLevel(
  session: Pick<ReadableSession, 'getBranch'>,
): AgentReasoningLevel | undefined {
  const change = session.getBranch().findLast((entry) => entry.type === 'thinking_level_change')
  return AGENT_REASONING_LEVELS.find((level) => level === change?.thinkingLevel)
}
