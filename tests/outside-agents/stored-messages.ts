// Messages of a session file, as an outside coding agent's turns leave them.
import type { AssistantMessage, Message, ToolCall } from '@earendil-works/pi-ai'
import { SessionManager } from '@earendil-works/pi-coding-agent'

const NO_TOKENS = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }

export function request(content: string): Message {
  return { role: 'user', content, timestamp: 1 }
}

export function reply(text: string, rest: Partial<AssistantMessage> = {}): Message {
  return {
    role: 'assistant',
    content: [{ type: 'text', text }],
    api: 'brivalto-native',
    provider: 'codex-cli',
    model: 'small',
    usage: { ...NO_TOKENS, totalTokens: 0, cost: { ...NO_TOKENS, total: 0 } },
    stopReason: 'stop',
    timestamp: 2,
    ...rest,
  }
}

let calls = 0

/** A call and its result. */
export function toolUse(
  name: string,
  args: ToolCall['arguments'],
  {
    text = '',
    isError = false,
    details,
  }: { text?: string; isError?: boolean; details?: ToolCall['arguments'] } = {},
): Message[] {
  const id = `call-${++calls}`
  return [
    reply('', { content: [{ type: 'toolCall', id, name, arguments: args }], stopReason: 'toolUse' }),
    {
      role: 'toolResult',
      toolCallId: id,
      toolName: name,
      content: [{ type: 'text', text }],
      details,
      isError,
      timestamp: 3,
    },
  ]
}

export function fileOf(...messages: (Message | Message[])[]): SessionManager {
  const file = SessionManager.inMemory()
  for (const message of messages.flat()) file.appendMessage(message)
  return file
}
