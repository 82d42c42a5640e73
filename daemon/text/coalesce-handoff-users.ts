import type { Message, TranscriptContext } from '@earendil-works/pi-ai'

/** The agent framework leaves out answers that ended like this. */
const UNSENT = new Set(['aborted', 'error'])

/** Merges consecutive user messages, which some APIs and many models' chat templates refuse. */
export async function coalesceHandoffUsers(
  context: TranscriptContext,
  keepSystemUpdates: boolean,
): Promise<TranscriptContext> {
  const { collapseSystemMessages } = await import('@earendil-works/pi-ai')
  const folded = keepSystemUpdates ? context : collapseSystemMessages(context)
  const messages: Message[] = []
  for (const message of folded.messages) {
    if (message.role === 'assistant' && UNSENT.has(message.stopReason)) continue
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
