import { expect, test } from 'vitest'
import { endOf, itemsOf } from '../outside-agents/conversation.ts'
import { startPeers } from './harness.ts'
import { turnScenes } from './scenes.ts'
import { CODEX } from './tools.ts'

/** How Codex tells its model how long a script may wait. By default it asks again after 30 seconds. */
const PATIENT_SCRIPTS = /asks `exec` to yield early if .{0,40} Defaults to 3600000 ms/

turnScenes(CODEX)

test('a changed permission mode holds for a thread that stayed loaded in a shared server', async () => {
  const peers = await startPeers([CODEX])
  await peers.setPermissionMode(CODEX, ':danger-full-access')
  const [chat, busy] = [await peers.converse(CODEX), await peers.converse(CODEX)]
  peers.script({ text: 'Hello.' }, { text: 'I keep the server alive.\n\n', until: new Promise(() => {}) })
  await chat.turn('Hello')
  await busy.send('Keep talking')
  await busy.next('item.agentMessage.delta')

  await peers.setPermissionMode(CODEX, ':workspace')
  peers.script({ calls: [CODEX.askingShell!('touch fox.txt')] }, { text: 'Done.' })
  await chat.send('Make a file')
  await chat.decide('allow')
  expect(endOf(await chat.finished())).toEqual({ status: 'completed', text: 'Done.' })
  expect(chat.hasFile('fox.txt')).toBe(true)
})

test('in planning, its question is answered and its plan is shown', async () => {
  const peers = await startPeers([CODEX])
  const chat = await peers.converse(CODEX)
  const options = ['Crimson', 'Grey'].map((label) => ({ label, description: 'A colour' }))
  const questions = [{ id: 'colour', header: 'Colour', question: 'Which colour?', options }]
  peers.script(
    { calls: [{ name: 'request_user_input', args: { questions } }] },
    { text: '<proposed_plan>\n# Draw the fox\n</proposed_plan>' },
  )
  await chat.send('Plan a fox', { mode: 'planning' })
  const { requestId } = await chat.nextItem('userInputRequest')
  await peers.service.call('POST /projects/:projectId/conversations/:conversationId/questionnaire', {
    params: chat.params,
    body: { requestId, answers: [{ questionId: 'colour', value: 'Crimson' }] },
  })
  const turn = await chat.finished()
  expect(peers.lastRequest()).toContain(String.raw`{\"answers\":[\"Crimson\"]}`)
  expect(JSON.stringify(itemsOf(turn, 'proposedPlan'))).toContain('# Draw the fox')
})

test("its model's script calls our tool, and waits for the person without asking the model again", async () => {
  const peers = await startPeers([CODEX])
  const chat = await peers.converse(CODEX)
  const options = ['Crimson', 'Grey'].map((label) => ({ label, value: label }))
  const questions = [{ id: 'colour', prompt: 'Which colour?', options }]
  const source = `text(await tools.brivalto_questionnaire(${JSON.stringify({ questions })}))`
  peers.script({ calls: [{ name: 'exec', args: source }] }, { text: 'Crimson, then.' })
  await chat.send('Choose a colour')
  const { requestId } = await chat.nextItem('userInputRequest')
  expect(peers.lastRequest()).toMatch(PATIENT_SCRIPTS)
  await peers.service.call('POST /projects/:projectId/conversations/:conversationId/questionnaire', {
    params: chat.params,
    body: { requestId, answers: [{ questionId: 'colour', value: 'Crimson' }] },
  })
  expect(endOf(await chat.finished())).toEqual({ status: 'completed', text: 'Crimson, then.' })
  expect(peers.lastRequest()).toMatch(/custom_tool_call_output.*Crimson/)
})

test('a command that outlasts its turn is a task, and is stopped', async () => {
  const peers = await startPeers([CODEX])
  const chat = await peers.converse(CODEX)
  peers.script(
    { calls: [{ name: 'exec_command', args: { cmd: 'sleep 300', yield_time_ms: 300 } }] },
    { text: 'It runs.' },
  )
  await chat.turn('Start it')
  const tasks = async () => (await chat.view()).nativeActivity?.tasks
  await expect.poll(tasks).toMatchObject([{ title: 'sleep 300', status: 'running', canCancel: true }])

  await peers.service.call(
    'POST /projects/:projectId/conversations/:conversationId/native-tasks/:taskId/cancel',
    {
      params: { ...chat.params, taskId: (await tasks())![0]!.id },
    },
  )
  await expect.poll(tasks).toMatchObject([{ status: 'cancelled' }])
})

test.each([
  { when: 'before Codex reports it', isReported: false },
  { when: 'later', isReported: true },
])(
  "a command that is stopped $when ends and is undone; an earlier turn's goes on",
  async ({ isReported }) => {
    const peers = await startPeers([CODEX])
    const chat = await peers.converse(CODEX)
    const commands = () => peers.machine.runningTools().filter(({ name }) => name === 'sleep')
    peers.script(
      { calls: [{ name: 'exec_command', args: { cmd: 'sleep 300', yield_time_ms: 300 } }] },
      { text: 'It runs.' },
    )
    await chat.turn('Start it')
    const earlier = commands()

    peers.script({ calls: [CODEX.shell('touch fox.txt; sleep 300')] })
    const { turnId } = await chat.send('Make a fox')
    if (isReported) await chat.nextItem('dynamicToolCall')
    await expect.poll(() => chat.hasFile('fox.txt'), { interval: 2 }).toBe(true)
    await chat.stop(turnId)
    const turn = await chat.finished()
    await expect.poll(commands).toEqual(earlier)
    // What changed just before the stop may be the person's, so the undo asks.
    await chat.undo(turn, { conflicts: 'overwrite', expected: ['fox.txt'] })
    expect(chat.hasFile('fox.txt')).toBe(false)
  },
)

test('a usage limit fails the turn with its sentence, and the same thread goes on', async () => {
  const peers = await startPeers([CODEX])
  const chat = await peers.converse(CODEX)
  peers.script({ status: 429, errorDetails: { type: 'usage_limit_reached', resets_at: 4_000_000_000 } })
  expect(endOf(await chat.turn('Make a fox'))).toEqual({
    status: 'failed',
    text: expect.stringContaining('usage limit'),
  })

  peers.script({ text: 'Done.' })
  expect(endOf(await chat.turn('Try again'))).toEqual({ status: 'completed', text: 'Done.' })
  expect(peers.lastRequest()).not.toContain('<conversation-handoff>')
})

test("it accepts a picture's sealed thread, where a scripted model makes none", async () => {
  const peers = await startPeers([CODEX])
  const chat = await peers.converse(CODEX)
  peers.script(
    { calls: [CODEX.ourTool('generate_image', { prompt: 'A fox' })] },
    { text: 'I cannot draw.' },
    { text: 'Sorry.' },
  )
  await chat.turn('Draw a fox')
  expect(peers.lastRequest()).toContain('Codex returned no image')
  // Codex waits for the picture, too, without asking its model again.
  for (const { body } of peers.model.requests) expect(JSON.stringify(body)).toMatch(PATIENT_SCRIPTS)
})
