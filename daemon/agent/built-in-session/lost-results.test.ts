import type { AssistantMessage, Message } from '@earendil-works/pi-ai'
import { expect, test } from 'vitest'
import { withLostResults } from './lost-results.ts'

test('a call that a crash cut off is answered, so that the agent looks before it orders again', () => {
  const call = (id: string) => ({ type: 'toolCall', id, name: 'generate_video', arguments: {} }) as const
  const asked = { role: 'assistant', content: [call('a'), call('b')], stopReason: 'toolUse', timestamp: 1 }
  const answer = { role: 'toolResult', toolCallId: 'b', toolName: 'generate_video', content: [] }
  const goOn = { role: 'user', content: 'Go on', timestamp: 2 }
  const messages = [asked as unknown as AssistantMessage, answer, goOn] as Message[]
  expect(withLostResults(messages)).toEqual([
    asked,
    expect.objectContaining({ role: 'toolResult', toolCallId: 'a', isError: true }),
    answer,
    goOn,
  ])
})
