/*
 * Checks that the person's messages are merged across an answer that was never sent on, with
 * system updates kept in place or folded away.
 */
import { normalizeContext, type Message } from '@earendil-works/pi-ai'
import { expect, test } from 'vitest'
import { coalesceHandoffUsers } from './coalesce-handoff-users.ts'

const user = (content: Extract<Message, { role: 'user' }>['content']): Message => ({
  role: 'user',
  content,
  timestamp: 1,
})
const text = (words: string) => ({ type: 'text' as const, text: words })

test.each(['aborted', 'error'])(
  'messages of the person become one, also around an answer that ended as %s',
  async (stopReason) => {
    const image = { type: 'image' as const, data: 'AAAA', mimeType: 'image/png' }
    // Kept, this update separates the messages around it, so "Two" stays on its own. Folded, it no
    // longer stands between them and all three become one.
    const update: Message = { role: 'system', content: 'New rules', timestamp: 1 }
    const stopped = { role: 'assistant', content: [text('Well')], stopReason } as unknown as Message
    const context = normalizeContext({
      systemPrompt: 'Rules',
      messages: [user('One'), stopped, user([text('More'), image]), update, user('Two')],
    })
    // The first message is the system prompt, so the comparison starts after it.
    const kept = await coalesceHandoffUsers(context, true)
    expect(kept.messages.slice(1)).toEqual([user([text('One\n\nMore'), image]), update, user('Two')])
    const folded = await coalesceHandoffUsers(context, false)
    expect(folded.messages.slice(1)).toEqual([user([text('One\n\nMore'), image, text('Two')])])
    // The prompt and five messages are still there: merging must not change the context it was
    // given.
    expect(context.messages).toHaveLength(6)
  },
)
