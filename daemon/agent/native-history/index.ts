import type { AgentMessage } from '@earendil-works/pi-agent-core'
import type { Model } from '@earendil-works/pi-ai'
import type {
  SessionEntry,
  SessionManager,
  SessionMessageEntry,
  ToolDefinition,
} from '@earendil-works/pi-coding-agent'
import { sameJson } from '#shared/core/same-json.ts'
import { conversationItems } from '../conversations/conversation-items.ts'
import { codingAgentHandoff } from './coding-agent-handoff.ts'
import { createHistoryTool, HISTORY_GUIDANCE } from './history-tool.ts'
import {
  handoffCharacterBudget,
  isNativeAssistant,
  replayNativeMessages,
  type HandoffMemo,
} from './native-replay.ts'

type SessionFile = Pick<SessionManager, 'getBranch'>

export interface NativeHistory {
  /** For the system prompt. */
  guidance: string
  tool: ToolDefinition
  /** The messages to send in place of those of a model request. */
  replay(messages: AgentMessage[], model: Model<string> | undefined): AgentMessage[]
}

/** What a built-in session needs to continue a coding agent's conversation; `undefined` when no such agent took part. */
export async function nativeHistory(
  file: SessionFile,
  agentName: (runtime: string) => string | undefined,
): Promise<NativeHistory | undefined> {
  if (!file.getBranch().some(isNativeEntry)) return undefined
  const { estimateTokens } = await import('@earendil-works/pi-coding-agent')
  const memo: HandoffMemo = {}
  return {
    guidance: HISTORY_GUIDANCE,
    tool: createHistoryTool(() => earlierItems(file)) as ToolDefinition,
    replay(messages, model) {
      let found: ReturnType<typeof handoffSource> | undefined
      const source = () => (found ??= handoffSource(file.getBranch(), messages))
      return replayNativeMessages(messages, {
        agentName,
        budgetFor: (retained) => {
          const input = retained.reduce((sum, message) => sum + estimateTokens(message), 0)
          return handoffCharacterBudget(model?.contextWindow, model?.maxTokens ?? 0, input)
        },
        handoff: (budget, included) => {
          const { entries, includeOriginalRequest } = source()
          const items = conversationItems(entries, { markInterrupted: false, answersFromStart: true })
          return codingAgentHandoff(items, { includeOriginalRequest, budget, included })
        },
        reuse: {
          memo,
          key: () => {
            const { entries, includeOriginalRequest, edits } = source()
            return JSON.stringify([
              entries.at(-1)?.id,
              includeOriginalRequest,
              model?.provider,
              model?.id,
              ...edits,
            ])
          },
        },
      })
    },
  }
}

/** Without the current request, which often holds the very phrase that is searched for. */
function earlierItems(file: SessionFile) {
  const entries = uneditedEntries(file.getBranch())
  const current = entries.findLastIndex(isUserEntry)
  const earlier = current === -1 ? entries : entries.slice(0, current)
  return conversationItems(earlier, {
    markInterrupted: false,
    includeFullToolOutput: true,
    answersFromStart: true,
  })
}

/** The branch up to the first request after the coding agent's last message. */
function handoffSource(branch: readonly SessionEntry[], messages: readonly AgentMessage[]) {
  const unedited = uneditedEntries(branch)
  const lastNative = unedited.findLastIndex(isNativeEntry)
  const end = unedited.findIndex((entry, index) => index > lastNative && isUserEntry(entry))
  const entries = end === -1 ? unedited : unedited.slice(0, end)
  // The opening request is restated once it has left the model's context, as after a compaction.
  const opening = entries.find(isUserEntry)?.message
  return {
    entries,
    includeOriginalRequest:
      opening !== undefined && !messages.some((message) => isSameRequest(message, opening)),
    edits: branch.filter(({ type }) => type === 'context_edit').map(({ id }) => id),
  }
}

function uneditedEntries(branch: readonly SessionEntry[]): SessionEntry[] {
  const edited = new Set(branch.flatMap((entry) => (entry.type === 'context_edit' ? [entry.targetId] : [])))
  return branch.filter(({ id }) => !edited.has(id))
}

/** The framework may copy messages, so identity isn't enough. */
function isSameRequest(left: AgentMessage, right: AgentMessage): boolean {
  if (left.role !== 'user' || right.role !== 'user') return false
  return left === right || (left.timestamp === right.timestamp && sameJson(left.content, right.content))
}

function isNativeEntry(entry: SessionEntry): boolean {
  return entry.type === 'message' && isNativeAssistant(entry.message)
}

function isUserEntry(entry: SessionEntry): entry is SessionMessageEntry {
  return entry.type === 'message' && entry.message.role === 'user'
}
