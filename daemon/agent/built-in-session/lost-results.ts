import type { Message, ToolResultMessage } from '@earendil-works/pi-ai'

const LOST =
  'Brivalto ended before this call had a result, and may have carried it out in part. Look at what is there before you repeat it. A generation may be paid for and still reach the canvas.'

/** Answers calls that a crash cut off. The framework would say "No result provided", after which an agent orders again. */
export function withLostResults(messages: Message[]): Message[] {
  const answered = new Set(
    messages.flatMap((message) => (message.role === 'toolResult' ? message.toolCallId : [])),
  )
  return messages.flatMap((message) => {
    if (message.role !== 'assistant' || message.stopReason !== 'toolUse') return message
    const lost = message.content.flatMap((block): ToolResultMessage | [] =>
      block.type !== 'toolCall' || answered.has(block.id)
        ? []
        : {
            role: 'toolResult',
            toolCallId: block.id,
            toolName: block.name,
            content: [{ type: 'text', text: LOST }],
            isError: true,
            timestamp: message.timestamp,
          },
    )
    return [message, ...lost]
  })
}
