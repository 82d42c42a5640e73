import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { endOf, itemsOf } from '../outside-agents/conversation.ts'
import { startPeers } from './harness.ts'
import { sessionScenes, turnScenes } from './scenes.ts'
import { CLAUDE_CODE } from './tools.ts'

turnScenes(CLAUDE_CODE)
sessionScenes(CLAUDE_CODE)

async function begin() {
  const peers = await startPeers([CLAUDE_CODE])
  return { peers, chat: await peers.converse(CLAUDE_CODE) }
}

test('text after thinking is shown once', async () => {
  const { peers, chat } = await begin()
  peers.script({ thinking: 'Red or grey?', text: 'The fox is red.' })
  const turn = await chat.turn('Choose a colour')
  expect(itemsOf(turn, 'agentMessage').map(({ text }) => text)).toEqual(['The fox is red.'])
  expect(itemsOf(turn, 'reasoning')).toHaveLength(1)
})

test('a question reaches the person under full access, and the answer reaches the model', async () => {
  const { peers, chat } = await begin()
  const options = ['Red', 'Grey'].map((label) => ({ label, description: `A ${label} fox` }))
  const questions = [{ question: 'Which colour?', header: 'Colour', options, multiSelect: false }]
  peers.script({ calls: [{ name: 'AskUserQuestion', args: { questions } }] }, { text: 'Grey it is.' })
  await chat.send('Make a fox')
  const { requestId } = await chat.nextItem('userInputRequest')
  await peers.service.call('POST /projects/:projectId/conversations/:conversationId/questionnaire', {
    params: chat.params,
    body: { requestId, answers: [{ questionId: '0', value: 'Grey' }] },
  })
  expect(endOf(await chat.finished())).toEqual({ status: 'completed', text: 'Grey it is.' })
  expect(peers.lastRequest()).toMatch(/Which colour\?\\"=\\"Grey/)
})

test('a planning turn writes no file of the project, and proposes the plan that it wrote outside', async () => {
  const { peers, chat } = await begin()
  const write = (file_path: string) => ({
    calls: [{ name: 'Write', args: { file_path, content: '# Fox plan' } }],
  })
  peers.script(
    write(join(chat.project.workspacePath, '..notes.md')),
    ({ body }) => write(/\/[\w./-]+\/\.claude\/plans\/[\w-]+\.md/.exec(JSON.stringify(body))![0]),
    { calls: [{ name: 'ExitPlanMode', args: {} }] },
    { text: 'Shall I?' },
  )
  const turn = await chat.turn('Plan a fox', { mode: 'planning' })
  expect(chat.hasFile('..notes.md')).toBe(false)
  expect(JSON.stringify(turn.items)).toContain('"# Fox plan"')
  expect(peers.lastRequest()).toContain('The user can see your proposed plan.')
})

test('the next turn works after the agent entered plan mode by itself', async () => {
  const { peers, chat } = await begin()
  peers.script({ calls: [{ name: 'EnterPlanMode', args: {} }] }, { text: 'I would draw a fox.' })
  await chat.turn('Make a fox')
  peers.script({ text: 'Drawing.' })
  await chat.turn('Do it')
  expect(peers.lastRequest()).toContain('Exited Plan Mode')
})

test('"Always allow" lets through what the card names, and nothing else', async () => {
  const { peers, chat } = await begin()
  await peers.setPermissionMode(CLAUDE_CODE, 'default')
  const { workspacePath } = chat.project
  await mkdir(join(workspacePath, '.git')) // or rules are saved for a repository around the temporary folder
  const write = (name: string) => ({
    name: 'Write',
    args: { file_path: join(workspacePath, name), content: 'Red' },
  })
  const calls = [
    CLAUDE_CODE.shell('mkdir art'),
    write('fox.txt'),
    write('hare.txt'),
    CLAUDE_CODE.shell('mkdir art/foxes'),
    CLAUDE_CODE.shell('rm fox.txt'),
  ]
  peers.script(...calls.map((call) => ({ calls: [call] })), { text: 'Done.' })
  await chat.send('Make a fox')

  const folders = { scope: 'saved', rules: ['mkdir art *'] }
  expect(await chat.decide('allow-always')).toMatchObject({ command: 'mkdir art', always: folders })
  const edits = { scope: 'session', rules: [`${workspacePath}/**`] }
  expect(await chat.decide('allow-always')).toMatchObject({ tool: 'Write', always: edits })
  expect(await chat.decide('deny')).toMatchObject({ command: 'mkdir art/foxes' })
  expect(await chat.decide('deny')).toMatchObject({ command: 'rm fox.txt' })
  expect(endOf(await chat.finished())).toEqual({ status: 'completed', text: 'Done.' })
  expect(['fox.txt', 'hare.txt'].filter(chat.hasFile)).toEqual(['fox.txt', 'hare.txt'])

  peers.script({ calls: [CLAUDE_CODE.shell('echo Red > bear.txt')] }, { text: 'Planned.' })
  expect(endOf(await chat.turn('Plan a bear', { mode: 'planning' }))).toMatchObject({ text: 'Planned.' })
  expect(chat.hasFile('bear.txt')).toBe(false)
})
