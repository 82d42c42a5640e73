import type { AssistantMessage } from '@earendil-works/pi-ai'
import type { ExtensionFactory, SessionEntry } from '@earendil-works/pi-coding-agent'
import { lastAttempt, TRY_AGAIN } from './attempts.ts'

/** The words of OpenAI, Anthropic and Google for sealed thinking that they can't open. */
const UNREADABLE =
  /invalid_encrypted_content|Invalid `(?:signature|data)` in `(?:redacted_)?thinking`|thought.?signature|Item (?:with id )?'rs_/i

/** Google refuses calls of the running turn that have no signature at all. This is its documented substitute. */
const NO_SIGNATURE = 'skip_thought_signature_validator'

/**
 * Providers seal a model's thinking for the account that asked, and want it back with every later request. A relay that
 * takes another of its accounts gets it refused, and the conversation would be dead. What an account has refused is left
 * out from then on, also after a restart.
 */
export const forgetUnreadableThinking: ExtensionFactory = (agent) => {
  agent.on('context', ({ messages }, { model, sessionManager }) => {
    const until = unreadableUntil(sessionManager.getBranch())
    if (!model || until === undefined) return
    return {
      messages: messages.map((message) => {
        if (message.role !== 'assistant' || message.timestamp > until) return message
        const isOwn = message.provider === model.provider && message.model === model.id
        return isOwn ? withoutThinking(message) : message
      }),
    }
  })
  agent.on('message_end', ({ message }, { sessionManager }) => {
    if (message.role !== 'assistant' || !isRefusal(message)) return
    const before = lastAttempt(sessionManager.getBranch())
    if (before && isRefusal(before.answer)) return // leaving the thinking out hasn't helped
    return { message: { ...message, errorMessage: `${message.errorMessage}\n${TRY_AGAIN}` } }
  })
}

/** Thinking up to this time is left out. */
function unreadableUntil(branch: SessionEntry[]): number | undefined {
  const refusals = branch.flatMap((entry) =>
    entry.type === 'message' && entry.message.role === 'assistant' && isRefusal(entry.message)
      ? entry.message
      : [],
  )
  const turn = branch.findLast((entry) => entry.type === 'message' && entry.message.role === 'user')
  const begun = turn ? Date.parse(turn.timestamp) : 0
  // A relay that changes accounts all the time would refuse every step of a turn once.
  if (refusals.filter(({ timestamp }) => timestamp >= begun).length > 1) return Infinity
  return refusals.at(-1)?.timestamp
}

function isRefusal({ stopReason, errorMessage = '' }: AssistantMessage) {
  return stopReason === 'error' && UNREADABLE.test(errorMessage)
}

function withoutThinking(message: AssistantMessage): AssistantMessage {
  // The framework knows for each interface how to send an answer of another model.
  if (!message.api.startsWith('google-')) return { ...message, model: '' }
  return {
    ...message,
    content: message.content.flatMap((block) => {
      if (block.type === 'thinking') return []
      if (block.type === 'toolCall') return { ...block, thoughtSignature: NO_SIGNATURE }
      return { type: 'text', text: block.text }
    }),
  }
}
