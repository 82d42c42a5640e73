import type { AssistantMessage } from '@earendil-works/pi-ai'
import type { ExtensionFactory, SessionEntry } from '@earendil-works/pi-coding-agent'
import { NO_ANSWER } from '../agent-errors/missing-answer.ts'
import { lastAttempt, TRY_AGAIN } from './attempts.ts'

/** No "Please continue": the call before it may be one that the person has just refused. */
const REMINDER = 'Your answer was empty. Say how things stand, and go on only if work is left.'

/**
 * After a command some models end their turn without a word, which looks as if the work were done. They are asked once
 * more, and mostly go on.
 */
export const askAgainAfterSilence: ExtensionFactory = (agent) => {
  agent.on('context', ({ messages }, { sessionManager }) => {
    if (messages.at(-1)?.role !== 'toolResult' || !wasSilent(sessionManager.getBranch())) return
    // The same request would often get the same silence.
    return { messages: [...messages, { role: 'user', content: REMINDER, timestamp: Date.now() }] }
  })
  agent.on('message_end', ({ message }, { sessionManager }) => {
    if (message.role !== 'assistant' || message.stopReason !== 'stop' || saysSomething(message)) return
    const errorMessage = wasSilent(sessionManager.getBranch()) ? NO_ANSWER : `${NO_ANSWER} ${TRY_AGAIN}`
    return { message: { ...message, stopReason: 'error', errorMessage } }
  })
}

function saysSomething({ content }: AssistantMessage) {
  return content.some((block) => block.type === 'toolCall' || (block.type === 'text' && block.text.trim()))
}

function wasSilent(branch: SessionEntry[]) {
  return lastAttempt(branch)?.answer.errorMessage?.startsWith(NO_ANSWER) ?? false
}
