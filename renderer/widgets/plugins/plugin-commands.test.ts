import { expect, test } from 'vitest'
import { composerSlashCommands } from './plugin-commands.ts'

const slotted = (when?: string) => [{ slot: 'composer.slash' as const, when }]

test.each([
  { slash: 'go', slots: [], offered: true },
  { slash: undefined, slots: [], offered: false },
  { slash: undefined, slots: slotted(), offered: true },
  { slash: 'go', slots: slotted("platform == 'web'"), offered: true },
  { slash: 'go', slots: slotted("platform == 'darwin'"), offered: false },
  { slash: 'go', slots: slotted('platform =='), offered: false },
])('slash $slash with $slots is offered: $offered', ({ offered, ...fields }) => {
  const command = { id: 'acme/kit:go', plugin: 'acme/kit', title: 'Go', run: { prompt: 'Go.' }, ...fields }
  expect(composerSlashCommands([command], { values: { platform: 'web' } })).toEqual(offered ? [command] : [])
})
