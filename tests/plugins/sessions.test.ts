/*
 * Drives conversations from outside the application, through a plugin and over real HTTP. The test
 * writes a bundled plugin whose native code runs its own small server, turns it on for every
 * project, and reads that server's port out of the plugin's log. From then on `ask` posts one
 * operation at a time and hands back the answer or the refusal. The order matters: the chat, the
 * chosen model and the event cursor are carried from step to step, and the last checks need a turn
 * that is still running.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { connectModel } from '../support/connected-model.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { startTestService } from '../support/test-service.ts'
import { writePlugin } from './plugin-folders.ts'

const KIT = { publisher: 'acme', name: 'kit' }

/** A messaging plugin whose outside channel is HTTP: it passes each body on as a session request. */
const BRIDGE = {
  manifest: { capabilities: { sessions: true } },
  native: `import { createServer } from 'node:http'
    import { json } from 'node:stream/consumers'
    export function activate(context) {
      const server = createServer(async (request, response) => {
        const answer = await context.sessions.request(await json(request)).catch(({ message }) => message)
        response.end(JSON.stringify(answer))
      })
      server.listen(0, '127.0.0.1', () => console.log('port', server.address().port))
      context.onDispose(() => server.close())
    }`,
}

test('a messaging plugin makes a conversation, chooses its model, and sends, follows and stops turns', async () => {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), BRIDGE)
  const service = await startTestService({ environment: { BRIVALTO_BUNDLED_PLUGINS_DIR: bundled } })
  const { id: projectId } = await service.call('POST /projects', { body: { name: 'Fox' } })
  await service.call('PUT /plugin-store/:publisher/:name/every-project', { params: KIT, body: { on: true } })
  // The plugin listens on port 0, so the system picks the number and the test learns it from the
  // log. While no entry matches, the result is undefined and the wait goes on.
  const port = await vi.waitUntil(async () => {
    const { entries } = await service.call('GET /plugin-store/:publisher/:name/log', { params: KIT })
    return /port (\d+)/.exec(JSON.stringify(entries))?.[1]
  }, 30_000)
  // A refused request arrives as a plain JSON string, because the plugin's `catch` turns the error
  // into its message. That is why refusals below are compared with a string and answers with an
  // object.
  async function ask(operation: string, fields?: object) {
    const body = JSON.stringify({ operation, ...fields })
    return JSON.parse(await (await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body })).text())
  }

  expect(await ask('projects')).toEqual({ projects: [{ id: projectId, name: 'Fox' }], truncated: false })
  expect(await ask('create', { projectId: 'gone' })).toBe('Project not found')
  expect(await ask('read', { projectId, conversationId: 'gone' })).toBe('Conversation not found or archived')
  const chat = { projectId, conversationId: (await ask('create', { projectId })).id }
  expect(await ask('settings', chat)).toEqual({ models: [], busy: false, loading: false, truncated: false })
  expect(await ask('send', { ...chat, text: 'Hi' })).toBe('Choose a model in Brivalto first')

  const server = await connectModel(service)
  const [{ provider, id, levels }] = (await ask('settings', chat)).models
  const [model, level] = [{ provider, id }, levels.at(-1)]
  expect(await ask('model', { ...chat, model: { provider, id: 'other' } })).toBe('Model is not available')
  expect(await ask('model', { ...chat, model })).toEqual({ changed: true })
  expect(await ask('reasoning', { ...chat, model, level })).toEqual({ changed: true })
  expect(await ask('settings', chat)).toMatchObject({ model, level })

  // Taken before the first message is sent, so that no event of the turns below can lie before the
  // starting point.
  let { cursor } = await ask('events', { projectId })
  async function until(type: string, turnId: string) {
    const answer = await ask('events', { projectId, after: cursor, waitMs: 20_000 })
    cursor = answer.cursor
    const found = answer.events.find((event: { type: string }) => event.type === type)
    // The cursor has already moved past this answer, so events of other types in it are dropped
    // for good. Calls must therefore follow the order in which the events happen.
    if (!found) return until(type, turnId)
    expect(found).toEqual({
      type,
      turnId,
      conversationId: chat.conversationId,
      timestamp: expect.any(String),
    })
  }
  // The second reply waits on a promise that never settles, which keeps its turn running after
  // "Thinking" until `stop` ends it. The busy refusals below depend on that.
  server.reply({ text: 'A fox.' }, { text: 'Thinking', until: new Promise(() => {}) })
  const first = await ask('send', { ...chat, text: 'Make a fox' })
  await until('agent.completed', first.turnId)
  expect(await ask('conversations', { projectId })).toEqual({
    conversations: [{ id: chat.conversationId, title: 'Make a fox' }],
    truncated: false,
  })

  // The project takes the next message once the first one's changes are recorded.
  await expect.poll(() => ask('settings', chat)).toMatchObject({ busy: false })
  const second = await ask('send', { ...chat, text: 'And an owl' })
  await until('item.agentMessage.delta', second.turnId)
  expect(await ask('read', chat)).toMatchObject({
    messages: [
      { role: 'user', text: 'Make a fox', source: { plugin: 'acme/kit' } },
      { role: 'assistant', text: 'A fox.', status: 'completed' },
      { role: 'user', text: 'And an owl', ...second },
      { role: 'assistant', text: 'Thinking', status: 'inProgress' },
    ],
    status: 'running',
    needsApproval: false,
    truncated: false,
  })
  expect(await ask('send', { ...chat, text: 'More' })).toBe('Project is busy; plugin messages are not queued')
  expect(await ask('model', { ...chat, model })).toBe('Project is busy')
  // Spreading `first` adds the id of a turn that has already ended, so nothing is stopped. Without
  // a turn id, the next call stops whichever turn is running.
  expect(await ask('stop', { ...chat, ...first })).toEqual({ stopped: false })
  expect(await ask('stop', chat)).toEqual({ stopped: true })
  await until('agent.cancelled', second.turnId)
})
