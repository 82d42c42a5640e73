import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { AgentInstructionsStore, conversationInstructions } from './agent-instructions.ts'

test('keeps instructions with plain line ends, up to 8,000 characters', async () => {
  const folder = await temporaryFolder()
  const store = new AgentInstructionsStore(folder)
  expect(await store.get()).toBe('')
  expect(await store.set('  One\r\nTwo\r  ')).toBe('One\nTwo')
  expect(await store.set(` ${'x'.repeat(8000)} `)).toHaveLength(8000)
  await expect(store.set('x'.repeat(8001))).rejects.toThrow('Instructions can be at most 8000 characters.')
  expect(await new AgentInstructionsStore(folder).get()).toBe('x'.repeat(8000))
})

test.each(['{"version":2,"text":"x"}', '[]', 'null', '{'])(
  'a file holding %s is never written over',
  async (text) => {
    const folder = await temporaryFolder()
    const path = join(folder, 'agent-instructions.json')
    await writeFile(path, text)
    const store = new AgentInstructionsStore(folder)
    expect([await store.get(), await store.problem()]).toEqual([
      '',
      `${path} isn't a file this version of Brivalto can read.`,
    ])
    await expect(store.set('New')).rejects.toMatchObject({ statusCode: 409 })
    expect(await readFile(path, 'utf8')).toBe(text)
  },
)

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
