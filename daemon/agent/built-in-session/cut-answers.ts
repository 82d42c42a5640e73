import type { AgentMessage } from '@earendil-works/pi-agent-core'
import type { AssistantMessage } from '@earendil-works/pi-ai'
import type { ExtensionFactory, SessionEntry } from '@earendil-works/pi-coding-agent'
import { isPrivateAddress } from '../../core/network/private-address.ts'
import { CUT_AT_LIMIT } from '../agent-errors/missing-answer.ts'
import { normalizeAssistantText } from '../messages/assistant-thinking.ts'
import type { KeptAnswer } from '../messages/message-content.ts'
import { lastAttempt, TRY_AGAIN } from './attempts.ts'
import { FULL } from './model-limits.ts'
import { tokensOf } from './without-middle.ts'

const WRITE_LESS =
  'Your answer was too long, and nothing of it arrived. Write less at once: change files in small parts.'
/** For one message of the person. On a computer of one's own, each takes minutes. */
const MAX_CUT_ANSWERS = 5
/** The same in tokens, since the longest answers of cloud models cost more than a dollar each. */
const MAX_CUT_TOKENS = 50_000

/**
 * The framework takes an answer that was cut at the length limit for a failed attempt, and drops it from the context
 * even where it can't try again. With text it is an answer like any other. A cut call is lost, and Ollama doesn't even
 * send it: the model must hear why, or it writes the same again.
 */
export const askForLessAfterCut: ExtensionFactory = (agent) => {
  agent.on('message_end', ({ message }, { model, sessionManager }) => {
    if (message.role !== 'assistant' || message.stopReason !== 'length') return
    if (hasArrived(message, isPrivateAddress(model?.baseUrl ?? '')))
      return { message: { ...message, stopReason: 'stop', isCut: true } satisfies KeptAnswer }
    const branch = sessionManager.getBranch()
    const fail = (errorMessage: string) => ({
      message: { ...message, stopReason: 'error' as const, errorMessage },
    })
    if (wasCut(lastAttempt(branch)?.answer) && hadNoRoom(message, model?.contextWindow ?? Infinity))
      return fail(`The request ${FULL}.`) // the framework compacts the conversation
    return fail(mayAskAgain(branch) ? `${CUT_AT_LIMIT} ${TRY_AGAIN}` : CUT_AT_LIMIT)
  })
  agent.on('context_with_system', ({ messages }, { sessionManager }) => {
    // Also when the last attempt was cut as well, and the person has told the model to go on.
    if (!wasCut(messagesIn(sessionManager.getBranch()).findLast(({ role }) => role === 'assistant'))) return
    return { messages: [...messages, { role: 'user', content: WRITE_LESS, timestamp: Date.now() }] }
  })
}

/** Less than this isn't a call that was cut: servers count a few more tokens than arrive. */
const MIN_CALL_TOKENS = 500

/**
 * Whether the text is what was cut. A call that was left out is known by its tokens, but only on a computer of one's own:
 * cloud models keep most of what they think to themselves, and an answer that was paid for would be asked for again.
 */
function hasArrived({ content, usage }: AssistantMessage, isOwnModel: boolean) {
  let text = 0
  let thinking = 0
  for (const block of content) {
    if (block.type === 'toolCall') return false
    if (block.type === 'thinking') thinking += tokensOf(block.thinking)
    else {
      const shown = tokensOf(normalizeAssistantText(block.text).trim())
      text += shown
      thinking += tokensOf(block.text) - shown
    }
  }
  if (text === 0 || !isOwnModel) return text > 0
  return usage.output - Math.max(thinking, usage.reasoning ?? 0) - text < Math.max(text, MIN_CALL_TOKENS)
}

/** A model that thinks first may need more than was left of its window. */
function hadNoRoom({ usage }: AssistantMessage, window: number) {
  return usage.totalTokens > window * (3 / 4) && usage.output < window / 8
}

function mayAskAgain(branch: SessionEntry[]) {
  const messages = messagesIn(branch)
  const asked = messages.findLastIndex(({ role }) => role === 'user')
  const cut = messages.slice(asked).filter(wasCut)
  const tokens = cut.reduce((sum, { usage }) => sum + usage.output, 0)
  return cut.length < MAX_CUT_ANSWERS && tokens < MAX_CUT_TOKENS
}

function messagesIn(branch: SessionEntry[]) {
  return branch.flatMap((entry) => (entry.type === 'message' ? entry.message : []))
}

function wasCut(message: AgentMessage | undefined): message is AssistantMessage {
  return message?.role === 'assistant' && (message.errorMessage?.startsWith(CUT_AT_LIMIT) ?? false)
}
