/*
 * Ends a service, by a kill or an orderly stop, then starts another on the same data folder and
 * checks what it finds there. The first test kills a forked child and reads its conversation
 * through the agent modules themselves, while the others use HTTP requests throughout. Where a
 * model is needed, a scripted one answers with the listed steps in order, which lets a test hold a
 * turn open at a known point.
 */
import { fork } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { mkdir, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { UploadedAttachment } from '#shared/agent/api.ts'
import type { ConversationView } from '#shared/agent/conversation-view.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { conversationItems } from '../../daemon/agent/conversations/conversation-items.ts'
import { ScheduledMessages } from '../../daemon/agent/deferred-messages/scheduled-messages.ts'
import { itemsOf } from '../outside-agents/conversation.ts'
import { startAgentFixture } from '../support/agent/agent-fixture.ts'
import { solidImage } from '../support/media/sample-media.ts'
import { startScriptedModelServer } from '../support/scripted-model-server.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService, testEnvironment } from '../support/test-service.ts'

test('a service killed in mid-turn loses neither the conversation nor a waiting message', async () => {
  const folder = await temporaryFolder()
  // A process of its own can be killed without ending the test. The empty `execArgv` keeps it from
  // inheriting the test runner's Node flags, as `fork` would otherwise pass them on.
  const service = fork(join(import.meta.dirname, '../support/agent/agent-at-work.ts'), [folder], {
    execArgv: [],
    env: testEnvironment(),
  })
  const [id] = (await once(service, 'message')) as [string]
  service.kill('SIGKILL')
  // The fixture below opens the same folder, so the child has to be gone first.
  await once(service, 'exit')

  await using fixture = await startAgentFixture(folder, { steps: [{ text: 'Walls are up.' }] })
  const { agents, conversations, project } = fixture
  const conversation = (await conversations.get(project, id))!
  // Opens the conversation anew on each call, so the same function serves before and after the
  // next turn.
  const shown = async () =>
    conversationItems((await conversations.open(project, conversation)).getBranch(), {
      markInterrupted: true,
    })
  // `toMatchObject` also compares the length of an array, so a lost or doubled item fails here
  // too. The finished tool call keeps its output, and only the last message counts as interrupted.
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
  // The waiting message is kept but marked as missed.
  expect(scheduled.list('game', id)).toMatchObject([{ prompt: 'Then a tower', missed: true }])

  // The interrupted conversation must still accept a turn, which uses the fixture's single step.
  expect(await agents.prompt(project, conversation, { prompt: 'Go on' }).result).toBe('completed')
  expect((await shown()).at(-1)).toMatchObject({ text: 'Walls are up.', status: 'completed' })
})

test('the first message of a conversation outlives a run that could not start, and the service', async () => {
  const before = await startTestService()
  const { id: projectId } = await before.ask<{ id: string }>('/projects', { name: 'Leap' })
  const { id } = await before.ask<{ id: string }>(`/projects/${projectId}/conversations`, {})
  const path = `/projects/${projectId}/conversations/${id}`
  // No model provider is added in this test, unlike in the ones below. The message is taken as an
  // immediate turn, not a queued one, yet after the restart it is listed among the scheduled
  // messages as missed.
  expect(await before.ask(`${path}/turns`, { prompt: 'A long description' })).toMatchObject({ queued: false })
  await before.stop()

  const after = await startTestService({ dataDirectory: before.dataDirectory })
  expect(await after.ask(path)).toMatchObject({
    conversation: { title: 'A long description' },
    scheduledMessages: [{ prompt: 'A long description', missed: true }],
  })
})

test('a picture that waited behind a turn is there after a kill, and can be sent', async () => {
  // These two promises carry news out of the model's steps: `begun` that the first request has
  // arrived, `seen` the last message of the second request.
  const begun = Promise.withResolvers<void>()
  const seen = Promise.withResolvers<string>()
  const model = await startScriptedModelServer({
    steps: [
      () => {
        begun.resolve()
        // `until` never settles, so the first turn stays open until the kill and the picture has
        // to wait behind it.
        return { text: 'Working', until: new Promise(() => {}) }
      },
      ({ body }) => {
        seen.resolve(JSON.stringify(body.messages.at(-1)))
        return { text: 'A fine sky.' }
      },
    ],
    supportsImages: true,
    aside: 'Leap',
  })
  onTestFinished(() => model.close())
  const before = await startTestService()
  await before.ask('/settings/models/providers/custom', model.provider)
  const { id: projectId } = await before.ask<{ id: string }>('/projects', { name: 'Leap' })
  const { id } = await before.ask<{ id: string }>(`/projects/${projectId}/conversations`, {})
  const path = `/projects/${projectId}/conversations/${id}`
  await before.ask(`${path}/turns`, { prompt: 'Go' })
  // Without this wait the picture could be sent before the first turn occupies the model.
  await begun.promise
  const upload = `/projects/${projectId}/attachments?batchId=${randomUUID()}&name=sky.png`
  const body = await solidImage(8, 8).png().toBuffer()
  const uploaded = await before.request(upload, {
    body,
    headers: { 'content-type': 'application/octet-stream' },
  })
  const { id: fileId, batchId } = (await uploaded.json()) as UploadedAttachment
  // The prompt is empty, so the picture alone has to keep this message alive.
  await before.ask(`${path}/turns`, { prompt: '', attachments: [{ id: fileId, batchId }] })
  await before.kill()
  // A kill in the middle of a write leaves the agent framework's lock, for which it would wait half a minute.
  const lock = join(before.dataDirectory, 'agent/auth.json.lock')
  // Made by hand, since a kill cannot be timed to fall within a write. The next start must have
  // removed it by the time it is ready.
  await mkdir(lock)

  const after = await startTestService({ dataDirectory: before.dataDirectory })
  expect(existsSync(lock)).toBe(false)
  const { scheduledMessages } = await after.ask<ConversationView>(path)
  expect(scheduledMessages).toMatchObject([
    { prompt: '', missed: true, attachments: [{ id: fileId, batchId, relativePath: 'sky.png' }] },
  ])
  // Nothing is uploaded again: the ids from before the kill must still lead to the stored picture.
  await after.ask(`${path}/turns`, { prompt: 'This one', attachments: [{ id: fileId, batchId }] })
  expect(await seen.promise).toContain('image_url')
})

test('a turn cut off by a kill ends with the next start that finds its files, and its undo leaves what the person made', async () => {
  const model = await startScriptedModelServer({
    steps: [
      async () => {
        // `project` is declared further down, which works because this step runs only once the
        // turn has been sent. The test writes the file itself, in mid-turn and without a tool
        // call, so it stands for the person's own work.
        await writeFile(join(project.workspacePath, 'mine.txt'), 'mine')
        return { calls: [{ name: 'write', args: { path: 'floor.txt', content: 'floor' } }] }
      },
      { calls: [{ name: 'bash', args: { command: 'sleep 2; touch walls.txt; sleep 1' } }] },
    ],
    aside: 'Leap',
  })
  onTestFinished(() => model.close())
  const before = await startTestService()
  await before.ask('/settings/models/providers/custom', model.provider)
  const project = await before.ask<ProjectRecord>('/projects', { name: 'Leap' })
  const { id } = await before.ask<{ id: string }>(`/projects/${project.id}/conversations`, {})
  const path = `/projects/${project.id}/conversations/${id}`
  await before.ask(`${path}/turns`, { prompt: 'Build' })
  // The command creates `walls.txt` and then sleeps for one more second, so a kill right after the
  // file appears falls while the command is still running.
  await expect.poll(() => existsSync(join(project.workspacePath, 'walls.txt'))).toBe(true)
  await before.kill()

  const { dataDirectory } = before
  const { workspacePath } = project
  // With the folder moved away, the next service starts without the project's files. It must still
  // list the project and leave the cut-off turn to be ended later.
  await rename(workspacePath, `${workspacePath} away`)
  const meanwhile = await startTestService({ dataDirectory })
  expect(await meanwhile.ask('/projects')).toMatchObject([{ id: project.id }])
  await meanwhile.stop()
  // The folder must be back before the third start, which is the one that ends the turn.
  await rename(`${workspacePath} away`, workspacePath)

  const after = await startTestService({ dataDirectory })
  const message = async () => itemsOf((await after.ask<ConversationView>(path)).turns[0]!, 'userMessage')[0]!
  // The two files are `floor.txt` from the write tool and `walls.txt` from the command; `mine.txt`
  // is not counted. The count is polled because it may come after the service begins to answer.
  await expect.poll(async () => (await message()).changes?.files).toBe(2)
  // Written after the turn has ended, so the undo must not list it either.
  await writeFile(join(project.workspacePath, 'later.txt'), 'mine')
  const { checkpointId } = await message()
  expect(await after.ask(`${path}/checkpoints/${checkpointId}/undo`, {})).toMatchObject({
    changed: ['floor.txt', 'walls.txt'],
  })
})
