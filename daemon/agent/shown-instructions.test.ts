import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import { expect, test } from 'vitest'
import { conversationInstructions } from './shown-instructions.ts'

test('shows what the agent was told last in a conversation', async () => {
  const message = {
    role: 'system',
    content: 'Base',
    sections: { rules: '<rules>\nBe kind\n</rules>', plain: 'Text', empty: '' },
    toolsAdded: [{ name: 'read', description: 'Reads', parameters: {} }],
    timestamp: 1,
  }
  const entries = [
    { id: 'a', parentId: null, type: 'message', message, timestamp: '' },
  ] as unknown as SessionEntry[]
  expect(await conversationInstructions(entries)).toEqual({
    kind: 'brivalto',
    started: true,
    sections: [
      { name: 'base', text: 'Base' },
      { name: 'rules', text: 'Be kind' },
      { name: 'plain', text: 'Text' },
    ],
    tools: [{ name: 'read', description: 'Reads' }],
  })
  expect(await conversationInstructions([])).toMatchObject({ started: false, sections: [] })
})
