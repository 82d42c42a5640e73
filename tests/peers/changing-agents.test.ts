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
