import type { AssistantMessage } from '@earendil-works/pi-ai'
import type { ExtensionFactory, SessionEntry } from '@earendil-works/pi-coding-agent'
import { NO_ANSWER } from '../agent-errors/missing-answer.ts'
import { lastAttempt, TRY_AGAIN } from './attempts.ts'

/** No "Please continue": the call before it may be one that the person has just refused. */
const REMINDER = 'Your answer was empty. Say how things stand, and go on only if work is left.'

/** A picture in a chunk of OpenRouter and other relays, and of Google. */
const PICTURE = /"images":\[\{|"inlineData":/

/**
 * After a command some models end their turn without a word, which looks as if the work were done. They are asked once
 * more, and mostly go on.
 */
export const askAgainAfterSilence: ExtensionFactory = (agent) => {
  agent.on('context_with_system', ({ messages }, { sessionManager }) => {
    if (messages.at(-1)?.role !== 'toolResult' || !wasSilent(sessionManager.getBranch())) return
    // The same request would often get the same silence.
    return { messages: [...messages, { role: 'user', content: REMINDER, timestamp: Date.now() }] }
  })
  // The framework leaves pictures out of an answer. A second one would be paid for as well.
  let hasPicture = false
  agent.on('before_provider_request', () => void (hasPicture = false))
  agent.on('provider_stream_event', ({ data }) => void (hasPicture ||= PICTURE.test(JSON.stringify(data))))
  agent.on('message_end', ({ message }, { sessionManager }) => {
    if (message.role !== 'assistant' || message.stopReason !== 'stop' || saysSomething(message)) return
    const isFinal = hasPicture || wasSilent(sessionManager.getBranch())
    const errorMessage = isFinal ? NO_ANSWER : `${NO_ANSWER} ${TRY_AGAIN}`
    return { message: { ...message, stopReason: 'error', errorMessage } }
  })
}

export function saysSomething({ content }: AssistantMessage) {
  return content.some((block) => block.type === 'toolCall' || (block.type === 'text' && block.text.trim()))
}

function wasSilent(branch: SessionEntry[]) {
  return lastAttempt(branch)?.answer.errorMessage?.startsWith(NO_ANSWER) ?? false
}
