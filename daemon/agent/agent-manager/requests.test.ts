/*
 * Puts questions and approval requests to a person through the agent manager and checks how each
 * wait ends: by an answer, by the delay, by cancelling the run or by closing the manager. The
 * shared setup keeps one turn running, because a request needs a live turn to stay open. Asking
 * returns a promise that a later call settles, while the published items show the state a client
 * would see.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { startAgentFixture } from '../../../tests/support/agent/agent-fixture.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'

afterEach(() => void vi.useRealTimers())

const level = {
  id: 'level',
  prompt: ' Which level? ',
  options: [
    { value: 'ice', label: 'Ice', recommended: true },
    { value: 'fire', label: 'Fire' },
  ],
}
const asked = { questions: [level] }

/** A conversation whose agent is at work for as long as the test runs. */
async function startWorking(questionTimeoutSeconds = 0) {
  // The step waits on a promise that never settles, so the turn can't finish by itself in the
  // middle of a test.
  const fixture = await startAgentFixture(await temporaryFolder(), {
    steps: [{ text: 'Working', until: new Promise(() => {}) }],
    manager: { questionTimeoutSeconds: () => questionTimeoutSeconds },
  })
  const { agents, conversations, project, models, published } = fixture
  const conversation = await conversations.create(project)
  const { turnId } = agents.prompt(project, conversation, { prompt: 'Build' })
  // Prompting returns before the run has got far; this wait makes sure the turn has reached the
  // model before a test asks something.
  await models.request(0)
  const talk = ['game', conversation.summary.id] as const
  return {
    ...fixture,
    talk,
    turnId,
    // Events without an item contribute nothing, and the order is kept, so `at(-1)` is the latest
    // published state.
    items: () => published.flatMap(({ data }) => ('item' in data ? data.item : [])),
  }
}

test('a wrong answer leaves a question open, and a right one reaches the agent', async () => {
  await using working = await startWorking()
  const { agents, talk, items } = working
  const reply = agents.askQuestionnaire(...talk, 'call', asked)
  // The refusal must not settle `reply`, since the same call is answered again below.
  await expect(agents.answerQuestionnaire(...talk, 'call', [])).rejects.toThrow(
    'Every question requires one answer',
  )
  // "Lava" matches neither option, so it counts as a custom answer whose label is the value
  // itself.
  await agents.answerQuestionnaire(...talk, 'call', [{ questionId: 'level', value: 'Lava' }])

  const answers = [{ questionId: 'level', value: 'Lava', label: 'Lava', custom: true }]
  expect(await reply).toEqual({ cancelled: false, answers })
  expect(items().at(-1)).toMatchObject({
    status: 'completed',
    questions: [{ prompt: 'Which level?' }],
    answers,
  })
  await expect(agents.answerQuestionnaire(...talk, 'call')).rejects.toThrow(
    'Questionnaire is no longer active',
  )
})

test('the recommended choices are taken after the delay, unless the person began to answer', async () => {
  await using working = await startWorking(60)
  const { agents, talk, items } = working
  // Faked only after the setup, which needs real time to start the run.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  const untouched = agents.askQuestionnaire(...talk, 'one', asked)
  const held = agents.askQuestionnaire(...talk, 'two', asked)
  // Holding must come before the 60 seconds are over; it removes the deadline from the item, so
  // only "one" is answered with its recommended "ice".
  agents.holdQuestionnaire(...talk, 'two')
  expect(items().at(-1)).not.toHaveProperty('autoAnswerAt')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await untouched).toMatchObject({ autoAnswered: true, answers: [{ value: 'ice', custom: false }] })
  vi.useRealTimers()

  // The last argument cancels, which is why an empty list is accepted here.
  await agents.answerQuestionnaire(...talk, 'two', [], true)
  expect(await held).toEqual({ cancelled: true, answers: [] })
})

test('what is open when a run ends is cancelled and denied', async () => {
  await using working = await startWorking()
  const { agents, talk, turnId, items } = working
  const reply = agents.askQuestionnaire(...talk, 'call', asked)
  const decision = agents.askApproval(...talk, 'bash', { kind: 'command', tool: 'bash' })
  await agents.cancel(...talk, turnId)
  expect(await Promise.all([reply, decision])).toEqual([{ cancelled: true, answers: [] }, 'deny'])
  expect(items()).toContainEqual(expect.objectContaining({ type: 'approvalRequest', status: 'cancelled' }))
  // With the run gone nobody could answer, so a late request is denied at once instead of waiting.
  expect(await agents.askApproval(...talk, 'late', { kind: 'command', tool: 'bash' })).toBe('deny')
})

test('an approval that can only be given once stays open after "always"', async () => {
  await using working = await startWorking()
  const { agents, talk } = working
  const decision = agents.askApproval(...talk, 'bash', { kind: 'command', tool: 'bash' })
  // The refusal is thrown synchronously and leaves the request pending for the plain "allow"
  // below.
  expect(() => agents.answerApproval(...talk, 'bash', 'allow-always')).toThrow('can only be allowed once')
  agents.answerApproval(...talk, 'bash', 'allow')
  expect(await decision).toBe('allow')
  expect(() => agents.answerApproval(...talk, 'bash', 'allow')).toThrow('no longer active')
})

test('closing the manager leaves nobody waiting', async () => {
  const { agents, models, talk } = await startWorking()
  const reply = agents.askQuestionnaire(...talk, 'call', asked)
  // The expectation is attached before closing, otherwise the rejection could arrive while nothing
  // handles it.
  const failure = expect(reply).rejects.toThrow('Agent manager is closing')
  const decision = agents.askApproval(...talk, 'bash', { kind: 'command', tool: 'bash' })
  await agents.close()
  await failure
  expect(await decision).toBe('deny')
  expect(agents.isProjectBusy('game')).toBe(false)
  await models.close()
})
