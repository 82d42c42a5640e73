import type { ExtensionFactory } from '@earendil-works/pi-coding-agent'
import { TRY_AGAIN } from './attempts.ts'

/** Groq's, Gemini's and llama.cpp's words for a tool call of their own model that they couldn't read. */
const WRONG_CALL =
  /tool_use_failed|failed to call a function|tool call validation failed|UNEXPECTED_TOOL_CALL|MALFORMED_FUNCTION_CALL|match the expected peg-\w+ format/i
/** What the model wrote. Any word in it could keep the framework from trying again. */
const WRITTEN = /,?\s*"failed_generation":.*/s

/** A provider may refuse what its own model has written. The model mostly gets it right the next time. */
export const retryWrongCalls: ExtensionFactory = (agent) => {
  agent.on('message_end', ({ message }) => {
    if (message.role !== 'assistant' || message.stopReason !== 'error') return
    const { errorMessage = '' } = message
    if (!WRONG_CALL.test(errorMessage)) return
    return { message: { ...message, errorMessage: `${errorMessage.replace(WRITTEN, '')}\n${TRY_AGAIN}` } }
  })
}
