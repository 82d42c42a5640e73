/*
 * Runs the instructions store against real files in a temporary folder: which text it accepts and
 * how it normalizes it, and that a file it can't use keeps its content.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { AgentInstructionsStore } from './agent-instructions.ts'

test('keeps instructions with plain line ends, up to 8,000 characters', async () => {
  const folder = await temporaryFolder()
  const store = new AgentInstructionsStore(folder)
  expect(await store.get()).toBe('')
  expect(await store.set('  One\r\nTwo\r  ')).toBe('One\nTwo')
  // The outer spaces don't count: 8,002 characters are trimmed to 8,000 before the length is
  // checked.
  expect(await store.set(` ${'x'.repeat(8000)} `)).toHaveLength(8000)
  await expect(store.set('x'.repeat(8001))).rejects.toThrow('Instructions can be at most 8000 characters.')
  // A new store has nothing in memory, so this reads the disk and shows that the refused 8,001
  // characters changed nothing there.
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
