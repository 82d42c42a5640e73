import { expect, test } from 'vitest'
import { appendSystemPromptForProject, type InstructedProject } from './index.ts'

const project = (fields: Partial<InstructedProject>): InstructedProject => ({
  type: 'general',
  workspaceLocation: 'managed',
  ...fields,
})
const native = { id: 'acme/engine:game', plugin: 'acme/engine', preview: 'native' } as const

test.each([
  { name: 'a plugin workspace', fields: { type: 'plugin' }, count: 3, last: "in the user's language" },
  { name: 'a native game', fields: { pluginType: native }, count: 13, last: 'the plugin acme/engine' },
  { name: 'a general project', fields: {}, count: 17, last: 'Web publishing' },
  {
    name: 'a web game',
    fields: { type: 'web-game', startupDirectory: '.' },
    count: 19,
    last: 'the workspace root',
  },
  { name: 'an asset canvas', fields: { type: 'asset-canvas' }, count: 9, last: 'asset production canvas' },
  { name: 'another engine', fields: { type: 'godot-game' }, count: 8, last: 'End every turn' },
] as const)('$name has $count sections', ({ fields, count, last }) => {
  const sections = appendSystemPromptForProject(project(fields))
  expect(sections).toHaveLength(count)
  expect(sections.at(-1)).toContain(last)
})

test("plugins' instructions come before the person's", () => {
  const sections = appendSystemPromptForProject(
    project({
      type: 'godot-game',
      pluginInstructions: [{ plugin: 'acme/a', text: 'Use tabs' }],
      userInstructions: '  Be brief\n',
    }),
  )
  expect(sections.slice(8)).toEqual([
    expect.stringMatching(/acme\/a[^\n]*\n\nUse tabs$/),
    expect.stringMatching(/\n\nBe brief$/),
  ])
  expect(appendSystemPromptForProject(project({ type: 'godot-game', userInstructions: ' ' }))).toHaveLength(8)
})
