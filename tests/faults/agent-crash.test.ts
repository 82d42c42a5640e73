import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { conversationItems } from '../../daemon/agent/conversations/conversation-items.ts'
import { ScheduledMessages } from '../../daemon/agent/deferred-messages/scheduled-messages.ts'
import { startAgentFixture } from '../support/agent/agent-fixture.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, testEnvironment } from '../support/test-service.ts'

test('a service killed in mid-turn loses neither the conversation nor a waiting message', async () => {
  const folder = await temporaryFolder()
  const service = fork(join(import.meta.dirname, '../support/agent/agent-at-work.ts'), [folder], {
    execArgv: [],
    env: testEnvironment(),
  })
  const [id] = (await once(service, 'message')) as [string]
  service.kill('SIGKILL')
  await once(service, 'exit')

  await using fixture = await startAgentFixture(folder, { steps: [{ text: 'Walls are up.' }] })
  const { agents, conversations, project } = fixture
  const conversation = (await conversations.get(project, id))!
  const shown = async () =>
    conversationItems((await conversations.open(project, conversation)).getBranch(), {
      markInterrupted: true,
    })
  expect(await shown()).toMatchObject([
    { type: 'userMessage', text: 'Build a level', checkpointId: expect.any(String) },
    { type: 'agentMessage', text: 'First a floor.' },
    { type: 'dynamicToolCall', status: 'completed', output: 'floor\n' },
    { type: 'agentMessage', status: 'interrupted' },
  ])

  const scheduled = new ScheduledMessages({
    dataDirectory: folder,
    lookup: async () => undefined,
    changed: () => {},
    warn: console.warn,
  })
  await scheduled.load()
  expect(scheduled.list('game', id)).toMatchObject([{ prompt: 'Then a tower', missed: true }])

  expect(await agents.prompt(project, conversation, { prompt: 'Go on' }).result).toBe('completed')
  expect((await shown()).at(-1)).toMatchObject({ text: 'Walls are up.', status: 'completed' })
})

test('the first message of a conversation outlives a run that could not start, and the service', async () => {
  const before = await startTestService()
  const { id: projectId } = await before.ask<{ id: string }>('/projects', { name: 'Leap' })
  const { id } = await before.ask<{ id: string }>(`/projects/${projectId}/conversations`, {})
  const path = `/projects/${projectId}/conversations/${id}`
  expect(await before.ask(`${path}/turns`, { prompt: 'A long description' })).toMatchObject({ queued: false })
  await before.stop()

  const after = await startTestService({ dataDirectory: before.dataDirectory })
  expect(await after.ask(path)).toMatchObject({
    conversation: { title: 'A long description' },
    scheduledMessages: [{ prompt: 'A long description', missed: true }],
  })
})
