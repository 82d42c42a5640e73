import type { Message, TranscriptContext, UserMessage } from '@earendil-works/pi-ai'

type Block = Exclude<UserMessage['content'], string>[number]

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
    else messages[messages.length - 1] = { ...last, content: joined(blocks(last), blocks(message)) }
  }
  return { ...folded, messages }
}

function blocks({ content }: UserMessage): Block[] {
  return typeof content === 'string' ? [{ type: 'text', text: content }] : content
}

/** Neighbouring texts become one. Claude refuses a block of line feeds, and Ollama makes a message of each block. */
function joined(before: Block[], after: Block[]): Block[] {
  const last = before.at(-1)
  const [first, ...rest] = after
  if (last?.type !== 'text' || first?.type !== 'text') return [...before, ...after]
  return [...before.slice(0, -1), { ...last, text: `${last.text}\n\n${first.text}` }, ...rest]
}
