import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { endOf, itemsOf } from '../outside-agents/conversation.ts'
import { askAssistant, panelPlugin } from '../plugins/panel-plugin.ts'
import { writePlugin } from '../plugins/plugin-folders.ts'
import { PROJECT_NAME, startPeers, SUMMARY } from './harness.ts'
import type { Peer } from './tools.ts'

const HANDOFF = '<conversation-handoff>'
const PLAN = [{ step: 'Draw the fox', status: 'in_progress' }]
const PICTURE = {
  name: 'fox.png',
  mediaType: 'image/png',
  data: 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
} as const
const completed = (text: string) => ({ status: 'completed', text })

// What every coding agent must do, through the real service and the real tool. In two halves, so that the slower tools'
// tests can run side by side in two files.

async function begin(peer: Peer) {
  const peers = await startPeers([peer])
  return { peers, chat: await peers.converse(peer) }
}

/** Declares the tests of single turns. */
export function turnScenes(peer: Peer) {
  const afterRefusal = peer.stopsOnRefusal ? 'cancelled' : 'completed'

  test('a prompt becomes a file, with the card of its command and a plan, and is undone', async () => {
    const { peers, chat } = await begin(peer)
    peers.script(
      { calls: [peer.ourTool('update_plan', { plan: PLAN })] },
      { calls: [peer.shell('echo fox > fox.txt')] },
      { text: 'The fox is there.' },
    )
    const turn = await chat.turn('Make a fox')

    expect(endOf(turn)).toEqual(completed('The fox is there.'))
    expect(itemsOf(turn, 'agentMessage')).toHaveLength(1)
    expect(itemsOf(turn, 'plan')).toMatchObject([{ plan: { steps: PLAN } }])
    expect(itemsOf(turn, 'dynamicToolCall').filter(({ tool }) => tool === 'bash')).toMatchObject([
      { status: 'completed', arguments: { command: expect.stringContaining('echo fox > fox.txt') } },
    ])
    expect(chat.hasFile('fox.txt')).toBe(true)

    await chat.undo(turn)
    expect(chat.hasFile('fox.txt')).toBe(false)
  })

  test('what a command changes at once is undone, though the command goes on', async () => {
    const { peers, chat } = await begin(peer)
    peers.script({ text: 'Hello.' })
    await chat.turn('Hello') // the first turn may end before the service watches the folder
    await writeFile(join(chat.project.workspacePath, 'hare.txt'), '')
    peers.script({ calls: [peer.shell('touch fox.txt; rm hare.txt; sleep 1')] }, { text: 'Done.' })
    await chat.undo(await chat.turn('Make a fox of the hare'))
    expect(['fox.txt', 'hare.txt'].filter(chat.hasFile)).toEqual(['hare.txt'])
  })

  test('an approval is allowed and one denied', async () => {
    const { peers, chat } = await begin(peer)
    await peers.setPermissionMode(peer, peer.askingMode)
    for (const decision of ['allow', 'deny'] as const) {
      const command = `touch ${decision}.txt`
      peers.script({ calls: [peer.askingShell?.(command) ?? peer.shell(command)] }, { text: 'Done.' })
      await chat.send('Make a file')

      expect(JSON.stringify(await chat.decide(decision))).toContain(command)
      const status = decision === 'allow' ? 'completed' : afterRefusal
      expect(endOf(await chat.finished())).toMatchObject({ status })
      expect(chat.hasFile(`${decision}.txt`)).toBe(decision === 'allow')
    }
  })

  test('a planning turn changes nothing, and the next turn works', async () => {
    const { peers, chat } = await begin(peer)
    peers.script({ calls: [peer.shell('touch early.txt')] }, { text: 'I would draw a fox.' })
    expect(endOf(await chat.turn('Plan a fox', { mode: 'planning' }))).toMatchObject({ status: afterRefusal })
    expect(chat.hasFile('early.txt')).toBe(false)

    peers.script(
      { calls: [peer.ourTool('update_plan', { plan: PLAN })] },
      { calls: [peer.shell('touch fox.txt')] },
      { text: 'Drawn.' },
    )
    const turn = await chat.turn('Now do it')
    expect(endOf(turn)).toEqual(completed('Drawn.'))
    expect(itemsOf(turn, 'plan')).toHaveLength(1)
    expect(chat.hasFile('fox.txt')).toBe(true)
  })

  test('a turn is stopped, and the next one is told so', async () => {
    const { peers, chat } = await begin(peer)
    peers.script({ text: 'I am thinking about the fox, at length.\n\n', until: new Promise(() => {}) })
    const { turnId } = await chat.send('Make a fox')
    await chat.next('item.agentMessage.delta')
    await chat.stop(turnId)
    expect(endOf(await chat.finished())).toMatchObject({ status: 'cancelled' })

    peers.script({ text: 'A hare, then.' })
    expect(endOf(await chat.turn('Make a hare'))).toEqual(completed('A hare, then.'))
    expect(peers.lastRequest()).toContain('The user stopped the')
    expect(peers.lastRequest()).not.toContain(HANDOFF)
  })
}

/** Declares the tests of the agent's session, from turn to turn, and of turns outside a conversation. */
export function sessionScenes(peer: Peer) {
  test('after a restart the same native session goes on, and after its loss a new one with the handoff', async () => {
    const { peers, chat: first } = await begin(peer)
    peers.script({ text: 'The fox is red.' }, { text: 'Still red.' }, { text: 'As ever.' })
    expect(endOf(await first.turn('Choose a colour'))).toEqual(completed('The fox is red.'))

    const second = await peers.restart(first)
    expect(endOf(await second.turn('Which was it?'))).toEqual(completed('Still red.'))
    expect(peers.lastRequest()).toContain('The fox is red.')
    expect(peers.lastRequest()).not.toContain(HANDOFF)

    const third = await peers.restart(second, peers.machine.resetHome)
    expect(endOf(await third.turn('And now?'))).toEqual(completed('As ever.'))
    expect(peers.lastRequest()).toContain(HANDOFF)
    expect(peers.lastRequest()).toContain('Assistant: The fox is red.')
  })

  test('after a crash in mid-turn the same native session goes on', async () => {
    const { peers, chat: first } = await begin(peer)
    peers.script({ text: 'The fox is red.' })
    await first.turn('Choose a colour')
    peers.script(
      { calls: [peer.shell('touch fox.txt')] },
      { text: 'It is there.\n\n', until: new Promise(() => {}) },
    )
    await first.send('Make a fox')
    await first.next('item.agentMessage.delta')

    const second = await peers.crash(first)
    peers.script({ text: 'Done.' })
    expect(endOf(await second.turn('Go on'))).toEqual(completed('Done.'))
    for (const text of ['The fox is red.', 'Make a fox', 'touch fox.txt'])
      expect(peers.lastRequest()).toContain(text)
    expect(peers.lastRequest()).not.toContain(HANDOFF)
  })

  test('after a failure of its vendor the same native session goes on', async () => {
    const { peers, chat } = await begin(peer)
    peers.script({ text: 'The fox is red.' })
    await chat.turn('Choose a colour')
    peers.script({ status: 400, error: 'Your credit balance is too low' })
    expect(endOf(await chat.turn('Make a fox'))).toMatchObject({ status: 'failed' })

    peers.script({ text: 'Done.' })
    expect(endOf(await chat.turn('Go on'))).toEqual(completed('Done.'))
    for (const text of ['The fox is red.', 'Make a fox']) expect(peers.lastRequest()).toContain(text)
    expect(peers.lastRequest()).not.toContain(HANDOFF)
  })

  test('a picture that the vendor refuses is not sent again with the next message', async () => {
    const { peers, chat } = await begin(peer)
    const refusal = { status: 400, error: 'Could not process image' }
    peers.script(refusal, refusal, refusal) // Claude Code tries again
    expect(endOf(await chat.turn('Look', { images: [PICTURE] }))).toMatchObject({ status: 'failed' })
    peers.script({ text: 'Done.' })
    expect(endOf(await chat.turn('Go on'))).toEqual(completed('Done.'))
    expect(peers.lastRequest()).toContain('Look')
    expect(peers.lastRequest()).not.toContain(PICTURE.data)
  })

  if (peer.canCompact)
    test('the context is compacted', async () => {
      const { peers, chat } = await begin(peer)
      peers.script({ text: 'The fox is red.' }, { text: SUMMARY })
      await chat.turn('Choose a colour')
      await chat.compact()
      expect(itemsOf(await chat.finished(), 'contextCompaction')).toMatchObject([{ status: 'completed' }])

      peers.script({ text: 'Still red.' })
      expect(endOf(await chat.turn('Which was it?'))).toEqual(completed('Still red.'))
      expect(peers.lastRequest()).toContain('The summary marker.')
      expect(peers.lastRequest()).not.toContain(HANDOFF)
    })

  if (peer.canRunSealed)
    test('a sealed turn names the project', async () => {
      const peers = await startPeers([peer])
      const chat = await peers.converse(peer, {})
      peers.script({ text: 'Done.' })
      await chat.turn('Make a game about a running fox')
      await expect.poll(() => peers.service.call('GET /projects')).toMatchObject([{ name: PROJECT_NAME }])
    })

  if (peer.canRunSealed)
    test("a panel's assistant edits with its plugin's tool, and continues the agent's session", async () => {
      const peers = await startPeers([peer])
      const model = await peers.modelOf(peer)
      const { id, workspacePath } = await peers.service.call('POST /projects', { body: { name: 'Fox' } })
      await writePlugin(
        join(workspacePath, '.brivalto/plugins/acme/kit'),
        panelPlugin({ capabilities: { models: true } }),
      )
      await expect.poll(() => peers.service.ask(`/projects/${id}/plugin-panels`)).toHaveLength(1)

      peers.script(
        { calls: [peer.ourTool('paint', { colour: 'red' })] },
        { text: 'Red now.' },
        { text: 'Yes.' },
      )
      expect(await askAssistant(peers.service, id, { text: 'Paint the fox', model })).toMatchObject([
        { event: { type: 'tool', name: 'paint', input: { colour: 'red' } } },
        { event: { result: 'Painted red' } },
        { event: { text: 'Red now.' } },
        { result: { text: 'Red now.', model, steps: 2 } },
      ])
      expect((await askAssistant(peers.service, id, { text: 'Sure?', model })).at(-1)).toMatchObject({
        result: { text: 'Yes.' },
      })
      expect(peers.lastRequest()).toContain('Paint the fox')
      expect(peers.lastRequest()).not.toContain('The conversation in this panel so far')
    })
}
