import type { AssistantMessage } from '@earendil-works/pi-ai'
import type { ExtensionFactory, SessionEntry } from '@earendil-works/pi-coding-agent'
import { lastAttempt, TRY_AGAIN } from './attempts.ts'

/** The words of OpenAI, Anthropic and Google for sealed thinking that they can't open. */
const UNREADABLE =
  /invalid_encrypted_content|encrypted content \S* could not be verified|Invalid `(?:signature|data)` in `(?:redacted_)?thinking`|thinking` blocks in the latest assistant message cannot be modified|thought.?signature|Item (?:with id )?'rs_/i

/** Google refuses calls of the running turn that have no signature at all. This is its documented substitute. */
const NO_SIGNATURE = 'skip_thought_signature_validator'

/**
 * Providers seal a model's thinking for the account that asked, and want it back with every later request. A relay that
 * takes another of its accounts gets it refused, and the conversation would be dead. What an account has refused is left
 * out from then on, also after a restart.
 */
export const forgetUnreadableThinking: ExtensionFactory = (agent) => {
  agent.on('context_with_system', ({ messages }, { model, sessionManager }) => {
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
  agent.on('before_provider_request', ({ payload }, { model, sessionManager }) => {
    const isUnsigned = refusals(sessionManager.getBranch()).some(
      (refusal) =>
        refusal.provider === model?.provider &&
        refusal.model === model.id &&
        refusal.api === 'openai-completions' &&
        /thought.?signature/i.test(refusal.errorMessage!),
    )
    return isUnsigned ? withSignatures(payload as ChatRequest) : undefined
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
  const refused = refusals(branch)
  const turn = branch.findLast((entry) => entry.type === 'message' && entry.message.role === 'user')
  const begun = turn ? Date.parse(turn.timestamp) : 0
  // A relay that changes accounts all the time would refuse every step of a turn once.
  if (refused.filter(({ timestamp }) => timestamp >= begun).length > 1) return Infinity
  return refused.at(-1)?.timestamp
}

function refusals(branch: SessionEntry[]) {
  return branch.flatMap((entry) =>
    entry.type === 'message' && entry.message.role === 'assistant' && isRefusal(entry.message)
      ? entry.message
      : [],
  )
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

interface ChatRequest {
  messages: { tool_calls?: object[] }[]
}

/** Google's chat-completions interface has a field of its own for signatures, which the framework doesn't know. */
function withSignatures(request: ChatRequest): ChatRequest {
  const extra_content = { google: { thought_signature: NO_SIGNATURE } }
  const messages = request.messages.map((message) =>
    message.tool_calls
      ? { ...message, tool_calls: message.tool_calls.map((call) => ({ ...call, extra_content })) }
      : message,
  )
  return { ...request, messages }
}
