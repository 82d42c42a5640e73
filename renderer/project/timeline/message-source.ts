import type { UserMessageItem } from '#shared/agent/turns.ts'

const RELAY_PLUGIN = 'brivalto/feishu'
const RELAY_HEADER = /^\[Feishu message (om_[\w-]{1,100})\]\n\n/

/** A message's text without the marker line that a chat plugin adds to what it relays. */
export function shownText({ text, source }: UserMessageItem): { text: string; messageId?: string } {
  const [header, messageId] = (source?.plugin === RELAY_PLUGIN && RELAY_HEADER.exec(text)) || []
  return header ? { text: text.slice(header.length), messageId } : { text }
}
