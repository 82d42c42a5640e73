import { expect, test } from 'vitest'
import { endOf, startConversation } from '../outside-agents/conversation.ts'
import { startPeers } from './harness.ts'
import { CLAUDE_CODE, CODEX } from './tools.ts'

test('one conversation goes from the built-in agent to Codex, to Claude Code and back', async () => {
  const peers = await startPeers([CODEX, CLAUDE_CODE])
  await peers.service.ask('/settings/models/providers/custom', peers.model.provider)
  const { provider, id } = (await peers.service.call('GET /models')).models[0]!
  const builtIn = { provider, id }
  const chat = await startConversation(peers.service, builtIn)
  const said: string[] = []

  for (const [model, path, prompt, answer] of [
    [builtIn, '/v1/chat/completions', 'Choose an animal', 'An arctic fox.'],
    [await peers.modelOf(CODEX), '/v1/responses', 'Choose a colour', 'Silver grey.'],
    [await peers.modelOf(CLAUDE_CODE), '/v1/messages', 'Choose a name', 'Call it Frost.'],
    [builtIn, '/v1/chat/completions', 'Sum it up', 'Frost, a grey fox.'],
  ] as const) {
    await chat.setModel(model)
    peers.script({ text: answer })
    expect(endOf(await chat.turn(prompt))).toEqual({ status: 'completed', text: answer })
    expect(peers.model.requests.at(-1)!.path).toBe(path)
    for (const text of [...said, prompt]) expect(peers.lastRequest()).toContain(text)
    said.push(prompt, answer)
  }
})

test.each([CODEX, CLAUDE_CODE])('another model of $command goes on in the same session', async (peer) => {
  const peers = await startPeers([peer])
  const first = await peers.modelOf(peer)
  const { models } = await peers.service.call('GET /models', { query: { runtimes: '1' } })
  const other = models.find(({ provider, id }) => provider === peer.runtime && id !== first.id)!
  const chat = await startConversation(peers.service, first)
  peers.script({ text: 'Red.' })
  await chat.turn('Choose a colour')

  await chat.setModel({ provider: other.provider, id: other.id })
  peers.script({ text: 'Still red.' })
  expect(endOf(await chat.turn('Which was it?'))).toEqual({ status: 'completed', text: 'Still red.' })
  const [before, after] = [peers.model.requests[0]!.body.model, peers.model.requests.at(-1)!.body.model]
  expect(after).not.toBe(before)
  expect(peers.lastRequest()).toContain('Red.')
  expect(peers.lastRequest()).not.toContain('<conversation-handoff>')
})
