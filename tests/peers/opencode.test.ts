import { expect, test } from 'vitest'
import { endOf } from '../outside-agents/conversation.ts'
import { startPeers } from './harness.ts'
import { turnScenes } from './scenes.ts'
import { OPENCODE } from './tools.ts'

turnScenes(OPENCODE)

test("OpenCode's own question, which nobody could answer, doesn't hold up the turn", async () => {
  const peers = await startPeers([OPENCODE])
  const chat = await peers.converse(OPENCODE)
  const questions = [
    { question: 'Which colour?', header: 'Colour', options: [{ label: 'Red', description: 'Red' }] },
  ]
  peers.script({ calls: [{ name: 'question', args: { questions } }] }, { text: 'Red, then.' })
  expect(endOf(await chat.turn('Make a fox'))).toEqual({ status: 'completed', text: 'Red, then.' })
})

test('a sealed turn is offered none of its tools', async () => {
  const peers = await startPeers([OPENCODE])
  const chat = await peers.converse(OPENCODE, {})
  peers.script({ text: 'Done.' })
  await chat.turn('Make a game about a running fox')
  const naming = () =>
    peers.model.requests.find(({ body }) => JSON.stringify(body).includes('You name creative'))
  await expect.poll(naming).toBeDefined()
  expect(naming()!.body.tools ?? []).toEqual([])
})
