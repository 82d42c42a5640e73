import type { AssistantMessage } from '@earendil-works/pi-ai'
import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'
import { normalizeAgentError } from '../agent-errors/index.ts'
import { ANSWER_CUT } from '../agent-errors/missing-answer.ts'
import { lastAttempt } from './attempts.ts'

/** The strictest gateways allow an answer 10 s. What breaks off sooner costs little, and may pass. */
const MIN_AGE = 8000
const SAME_AGE = 1500
const BROKEN = new Set(['stream_error', 'connection_reset', 'timeout', 'network_error'])
/** A gateway's statuses for an answer that took too long. */
const GATEWAY_TIMEOUT = /\b5[02]4\b/

/** An answer that has broken off twice at the same age would do so again, and each attempt is paid for. */
export const giveUpOnCutAnswers: ExtensionFactory = (agent) => {
  agent.on('message_end', ({ message }, { sessionManager }) => {
    if (message.role !== 'assistant') return
    const age = ageWhenBroken(message, Date.now())
    const before = lastAttempt(sessionManager.getBranch())
    const ageBefore = before && ageWhenBroken(before.answer, before.ended)
    if (age === undefined || ageBefore === undefined || Math.abs(age - ageBefore) > SAME_AGE) return
    return { message: { ...message, errorMessage: `${ANSWER_CUT} ${Math.round(age / 1000)}s.` } }
  })
}

/** `undefined` for an answer that hasn't broken off, or did so early. */
function ageWhenBroken(answer: AssistantMessage, ended: number): number | undefined {
  const { stopReason, errorMessage = '', content, responseId, timestamp } = answer
  const age = ended - timestamp
  if (stopReason !== 'error' || age < MIN_AGE) return undefined
  const hasBegun = content.length > 0 || responseId !== undefined
  const isBroken = hasBegun && BROKEN.has(normalizeAgentError(errorMessage).code ?? '')
  return isBroken || GATEWAY_TIMEOUT.test(errorMessage) ? age : undefined
}
