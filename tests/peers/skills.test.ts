import { expect, test } from 'vitest'
import { endOf } from '../outside-agents/conversation.ts'
import { skillText } from '../plugins/plugin-folders.ts'
import { startPeers } from './harness.ts'
import { CLAUDE_CODE, OPENCODE } from './tools.ts'

const plugin = {
  manifest: { contributes: { skills: './skills' } },
  files: { 'skills/tiles/SKILL.md': skillText('tiles', 'Tiles are hexagons.') },
}

test.each([
  { peer: CLAUDE_CODE, load: { name: 'Skill', args: { skill: 'brivalto:tiles' } } },
  { peer: OPENCODE, load: { name: 'skill', args: { id: 'tiles' } } },
])("$peer.command loads a plugin's Skill without asking", async ({ peer, load }) => {
  const peers = await startPeers([{ ...peer, plugin }])
  await peers.setPermissionMode(peer, peer.askingMode)
  const chat = await peers.converse(peer)
  peers.script({ calls: [load] }, { text: 'Done.' })
  expect(endOf(await chat.turn('Use $tiles'))).toEqual({ status: 'completed', text: 'Done.' })
  expect(peers.lastRequest()).toContain('Load and follow these Skills')
  expect(peers.lastRequest()).toContain('Tiles are hexagons.')
})
