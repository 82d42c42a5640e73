import type { AgentMessage } from '@earendil-works/pi-agent-core'
import type { Model } from '@earendil-works/pi-ai'
import { asRecord } from '#shared/core/record.ts'

// Providers have the beginning of a request in their cache as long as it stays the same. A planning turn adds a note and
// takes tools away for a while, and neither may change what stands before it.

/** Custom type of the hidden message that tells the model what holds for one turn. */
export const TURN_CONTEXT_MESSAGE = 'brivalto-turn-context'

/** Leaves out the notes of earlier turns. Those of planning turns in a row stay, since each was sent with the last. */
export function withoutPastContexts(messages: AgentMessage[], hasContext: boolean): AgentMessage[] {
  const newest = messages.findLastIndex(isTurnContext)
  const lastWithout = messages.findLastIndex(
    ({ role }, at) => role === 'user' && at < newest && !isTurnContext(messages[at + 1]!),
  )
  const past = hasContext ? lastWithout : newest
  return messages.filter((message, at) => at > past || !isTurnContext(message))
}

function isTurnContext(message: AgentMessage) {
  return message.role === 'custom' && message.customType === TURN_CONTEXT_MESSAGE
}

/** Lists a tool that came back where it stood before, not behind all others. */
export function withToolsInPlace(messages: AgentMessage[]): AgentMessage[] {
  const removed = new Set<string>()
  for (const message of messages) {
    if (message.role !== 'system') continue
    for (const { name } of message.toolsRemoved ?? []) removed.add(name)
    for (const { name } of message.toolsAdded ?? []) removed.delete(name)
  }
  return messages.map((message) =>
    message.role === 'system' && message.toolsRemoved
      ? { ...message, toolsRemoved: message.toolsRemoved.filter(({ name }) => removed.has(name)) }
      : message,
  )
}

/** Whether the model is told of tools that come and go where it happens, instead of in one list at the start. */
export function hearsToolChanges(model: Model<string> | undefined): boolean {
  const { supportsMidConvoToolChanges, supportsAdditionalTools } = asRecord(model?.compat)
  return supportsMidConvoToolChanges === true || supportsAdditionalTools === true
}
