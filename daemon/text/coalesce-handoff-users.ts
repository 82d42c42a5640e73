import type { Message, TranscriptContext } from '@earendil-works/pi-ai'

/**
 * Merges consecutive user messages, which some APIs refuse. They arise when an outside agent's replies are replayed as
 * history.
 */
export async function coalesceHandoffUsers(
  context: TranscriptContext,
  keepSystemUpdates: boolean,
): Promise<TranscriptContext> {
  const { collapseSystemMessages } = await import('@earendil-works/pi-ai')
  const folded = keepSystemUpdates ? context : collapseSystemMessages(context)
  const messages: Message[] = []
  for (const message of folded.messages) {
    const last = messages.at(-1)
    if (message.role !== 'user' || last?.role !== 'user') messages.push(message)
    else {
      const content = [...blocks(last), { type: 'text' as const, text: '\n\n' }, ...blocks(message)]
      messages[messages.length - 1] = { ...last, content }
    }
  }
  return { ...folded, messages }
}

function blocks({ content }: Extract<Message, { role: 'user' }>) {
  return typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content
}
