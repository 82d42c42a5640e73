import type { AssistantMessage } from '@earendil-works/pi-ai'
import type { SessionEntry } from '@earendil-works/pi-coding-agent'

/** The framework tries again after errors with these words. */
export const TRY_AGAIN = 'You can retry your request.'

/** The latest attempt at the answer that is asked for now. Attempts that failed stay in a conversation's file. */
export function lastAttempt(branch: SessionEntry[]): { answer: AssistantMessage; ended: number } | undefined {
  const entry = branch.findLast(({ type }) => type === 'message')
  if (entry?.type !== 'message' || entry.message.role !== 'assistant') return undefined
  return { answer: entry.message, ended: Date.parse(entry.timestamp) }
}
