import { access, mkdir, rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ThreadItem } from '#shared/agent/turns.ts'
import { RuntimeEventBus, type RuntimeEvent } from '#shared/core/events.ts'
import { noOutsideAgents } from '../../../tests/outside-agents/no-agents.ts'
import { NO_AGENT_PLUGINS, NO_MODEL_PLUGINS } from '../../../tests/plugins/no-plugins.ts'
import { plainSession, scriptedModel } from '../../../tests/support/agent/agent-fixture.ts'
import { solidImage } from '../../../tests/support/media/sample-media.ts'
import { projectManager } from '../../../tests/support/project-manager.ts'
import { startScriptedModelServer, type ScriptedStep } from '../../../tests/support/scripted-model-server.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { EventStreams } from '../../core/http/event-stream.ts'
import { createHttpServer } from '../../core/http/http-server.ts'
import { KeyProtection } from '../../core/settings/key-protection.ts'
import { OnboardingStore } from '../../core/settings/onboarding-store.ts'
import { SettingsWrites } from '../../core/settings/settings-writes.ts'
import { AgentWork } from '../../history/agent-work/index.ts'
import { CheckpointStore } from '../../history/checkpoint-store/index.ts'
import { createModelServices } from '../../models/index.ts'
import { createAgentServices } from '../index.ts'

/** One project with its conversations over HTTP, and the scripted model as the only one. */
async function startRoutes(steps: ScriptedStep[] = [], onRunFinished = async () => {}) {
  const dataDirectory = await temporaryFolder()
  const agentDirectory = join(dataDirectory, 'agent')
  const served = await startScriptedModelServer({ steps })
  const outside = noOutsideAgents(dataDirectory)
  const models = createModelServices({
    ...NO_MODEL_PLUGINS,
    codingAgents: outside.forModelLists,
    codexImages: outside.codexImages,
    dataDirectory,
    agentDirectory,
    settingsWrites: new SettingsWrites(),
    keyProtection: new KeyProtection(dataDirectory),
    isOffline: true,
    streams: new EventStreams(),
    onboarding: new OnboardingStore(dataDirectory),
    projects: { list: () => [] },
    conversationFolder: () => dataDirectory,
    invalidateSessions: () => {},
    media: () => expect.unreachable('No provider is listed or changed here'),
  })
  const runtime = await models.getModelRuntime()
  runtime.registerProvider('test', {
    baseUrl: served.baseUrl,
    api: 'openai-completions',
    apiKey: 'test',
    models: [scriptedModel],
  })
  const events: RuntimeEventBus = new RuntimeEventBus({ project: (event) => services.images.event(event) })
  const published: RuntimeEvent[] = []
  events.subscribeAll((event) => published.push(event))
  const projects = projectManager(dataDirectory)
  await projects.load(() => {})
  const project = await projects.create('Game')
  const services = createAgentServices({
    ...NO_AGENT_PLUGINS,
    dataDirectory,
    agentDirectory,
    events,
    projects,
    models,
    outsideAgents: outside.forConversations,
    outsideSessions: outside.conversationSessions,
    sessions: plainSession,
    tools: async () => [],
    activeToolNames: () => ['read', 'write', 'edit', 'bash'],
    checkpoints: { snapshot: async () => 'commit', changed: async () => ({ files: 0 }) },
    agentWork: new AgentWork(new CheckpointStore(), () => true),
    historyCleared: async () => undefined,
    nameProject: () => {},
    startPreview: async () => {},
    questionTimeoutSeconds: () => 0,
    errorDiagnostics: () => ({}),
    designContext: async () => undefined,
    designDocuments: { snapshot: async () => undefined },
    fileProblem: async () => undefined,
    pluginCreatorSkill: async () => ({}),
    onActivityChange: () => {},
    onRunFinished,
    onRunCompleted: () => {},
    warn: console.warn,
  })
  const server = createHttpServer()
  services.routes(server)
  onTestFinished(async () => {
    await server.close()
    await services.scheduledMessages.close()
    await services.agents.close()
    await models.close()
    await served.close()
  })
  const url = `/projects/${project.id}/conversations`
  const call = async (
    method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE',
    path: string,
    payload?: object,
  ) => {
    const reply = await server.inject({ method, url: url + path, payload })
    return { status: reply.statusCode, body: reply.body && JSON.parse(reply.body) }
  }
  return { ...services, server, project, served, published, url, call }
}

test('a conversation is created, talked to, read, renamed, branched and archived', async () => {
  const { call, agents, project, served } = await startRoutes([{ text: 'Hello!' }])
  const { status, body: created } = await call('POST', '')
  expect([status, created]).toMatchObject([201, { title: 'New conversation', messageCount: 0 }])
  const talk = `/${created.id}`

  const sent = await call('POST', `${talk}/turns`, { prompt: 'Say hello' })
  expect(sent).toMatchObject({ status: 202, body: { queued: false } })
  await expect.poll(() => agents.isProjectBusy(project.id)).toBe(false)

  const { body: view } = await call('GET', talk)
  expect(view).toMatchObject({
    conversation: { title: 'Say hello' },
    agent: { status: 'idle' },
    settings: { model: { provider: 'test', id: 'scripted' }, reasoningLevel: 'medium' },
    turns: [
      {
        status: 'completed',
        items: [
          { type: 'userMessage', text: 'Say hello' },
          { type: 'agentMessage', text: 'Hello!' },
        ],
      },
    ],
    pendingPrompts: [],
  })
  expect(await call('PATCH', talk, { title: ' Greeting  game ' })).toMatchObject({
    body: { title: 'Greeting game' },
  })
  const entryId = view.turns[0].items[1].branchEntryId
  expect(await call('POST', `${talk}/branch`, { entryId })).toMatchObject({
    status: 201,
    body: { title: 'Greeting game (branch)' },
  })
  expect((await call('GET', '')).body).toHaveLength(2)
  expect(await call('GET', `${talk}/context-usage`)).toMatchObject({
    body: { contextUsage: { contextWindow: 100_000, lastResponse: { outputTokens: 10 } } },
  })
  expect(await call('GET', `${talk}/instructions`)).toMatchObject({
    body: { kind: 'brivalto', started: true },
  })

  await call('POST', `${talk}/scheduled-messages`, { prompt: 'Later', at: Date.now() + 60_000 })
  expect(await call('POST', `${talk}/archive`)).toMatchObject({
    status: 409,
    body: { code: 'conversation_has_scheduled' },
  })
  const [scheduled] = (await call('GET', talk)).body.scheduledMessages
  await call('DELETE', `${talk}/scheduled-messages/${scheduled.id}`)
  expect((await call('POST', `${talk}/archive`)).status).toBe(204)
  expect(await call('GET', talk)).toEqual({ status: 404, body: { error: 'Conversation not found' } })
  expect((await call('GET', '/archived')).body).toMatchObject([{ id: created.id }])
  expect((await call('POST', `${talk}/unarchive`)).status).toBe(200)
  expect((await call('DELETE', `/archived/${created.id}`)).status).toBe(404)
  expect(served.requests).toHaveLength(1)
})

test('a long result is left out of a closed turn alone, and stands in its items', async () => {
  const closing = Promise.withResolvers<void>()
  const cleaned = Promise.withResolvers<void>()
  const { call, agents, project } = await startRoutes(
    [{ calls: [{ name: 'bash', args: { command: 'seq 900' } }] }, { text: 'Counted.' }],
    () => (closing.resolve(), cleaned.promise),
  )
  const { body: created } = await call('POST', '')
  const bash = async () => {
    const { turns } = (await call('GET', `/${created.id}`)).body
    return turns[0].items.find(({ type }: ThreadItem) => type === 'dynamicToolCall')
  }
  await call('POST', `/${created.id}/turns`, { prompt: 'Count' })
  await closing.promise
  expect(await bash()).toMatchObject({ output: expect.stringContaining('450') })

  cleaned.resolve()
  await agents.turnsClosed(project.id)
  const { id, turnId, output, isResultOmitted } = await bash()
  expect({ output, isResultOmitted }).toEqual({ isResultOmitted: true })
  const { body: items } = await call('GET', `/${created.id}/turns/${turnId}/items`)
  expect(items).toContainEqual(expect.objectContaining({ id, output: expect.stringContaining('450') }))
})

test('a message carries references, contexts and images to the agent, and reads back as it was', async () => {
  const { call, project, served } = await startRoutes([{ text: 'Seen.' }])
  await mkdir(join(project.workspacePath, 'src'))
  await writeFile(join(project.workspacePath, 'src/game.js'), '')
  const { body } = await call('POST', '')
  const wide = await solidImage(2001, 1).png().toBuffer() // the agent gets it smaller, with a note
  const sent = await call('POST', `/${body.id}/turns`, {
    prompt: 'Look',
    references: [{ type: 'workspace-file', path: 'src\\game.js' }],
    contexts: [{ kind: 'preview-element', label: 'Button', text: '<button>' }],
    images: [{ mediaType: 'image/png', data: wide.toString('base64'), name: 'shots/start.PNG' }],
  })
  expect(sent.status).toBe(202)
  const { body: asked } = await served.request(0)
  const text = JSON.stringify(asked.messages.at(-1))
  expect(text).toContain('src/game.js')
  expect(text).toContain('preview-element')
  await access(join(project.workspacePath, '.brivalto/local/references/start.png'))
  const turn = async () => (await call('GET', `/${body.id}`)).body.turns[0]
  const message = {
    text: 'Look',
    contexts: [{ kind: 'preview-element', label: 'Button' }],
    images: [{ data: '', url: expect.stringContaining('/conversation-images/') }],
  }
  expect((await turn()).items[0]).toMatchObject(message)
  await expect.poll(async () => (await turn()).id).not.toBe(sent.body.turnId) // from the session file
  expect((await turn()).items[0]).toMatchObject(message)
})

const ID = '0b6c1a52-9d5c-4f43-8d3c-6f1b7c8a9e10'

test.each([
  { body: { prompt: ' ' }, status: 400, error: 'Prompt or attachment is required' },
  {
    body: {
      prompt: 'Use @Tiles',
      mentions: [{ name: 'tiles', displayName: 'Tiles', marketplaceId: 'acme' }],
    },
    status: 400,
    error: 'Plugin Tiles is not installed',
  },
  {
    body: { prompt: 'See', references: [{ type: 'workspace-file', path: '../secret' }] },
    status: 400,
    error: 'Invalid workspace path',
  },
  {
    body: { prompt: 'See', contexts: [{ kind: 'design-document', label: 'Design', text: 'Old' }] },
    status: 404,
    error: 'This project does not have a game design document yet',
  },
  {
    body: { prompt: 'See', attachments: [{ id: ID, batchId: ID }] },
    status: 404,
    error: 'Attachment is no longer available',
  },
])('a message is refused: $error', async ({ body, status, error }) => {
  const { call } = await startRoutes()
  const { body: created } = await call('POST', '')
  expect(await call('POST', `/${created.id}/turns`, body)).toEqual({ status, body: { error } })
})

test('a message is refused while the folder of its project is gone', async () => {
  const { call, project } = await startRoutes()
  const { body: created } = await call('POST', '')
  await rename(project.workspacePath, `${project.workspacePath}-away`)
  expect(await call('POST', `/${created.id}/turns`, { prompt: 'Go on' })).toMatchObject({ status: 409 })
})

test('a running turn is followed, steered and stopped over HTTP', async () => {
  const { call, served, published } = await startRoutes([{ text: 'Working', until: new Promise(() => {}) }])
  const { body } = await call('POST', '')
  const talk = `/${body.id}`
  const { body: first } = await call('POST', `${talk}/turns`, { prompt: 'First' })
  await served.request(0)
  const { body: second } = await call('POST', `${talk}/turns`, { prompt: 'Second' })
  expect(second.queued).toBe(true)
  expect((await call('POST', `${talk}/queue/${second.turnId}/steer`)).status).toBe(204)
  expect((await call('GET', talk)).body).toMatchObject({
    agent: { status: 'running' },
    turns: [{ id: first.turnId, status: 'inProgress' }],
    pendingPrompts: [{ prompt: 'Second', steering: true }],
  })
  expect((await call('DELETE', `${talk}/queue/${second.turnId}`)).status).toBe(204)
  expect(await call('DELETE', `${talk}/queue/${second.turnId}`)).toEqual({
    status: 409,
    body: { error: 'Queued message has already started', code: 'message_started' },
  })
  expect(await call('PUT', `${talk}/model`, { provider: 'test', id: 'scripted' })).toEqual({
    status: 409,
    body: { error: 'Wait for the agent to finish before changing models', code: 'agent_busy' },
  })
  expect(await call('POST', `${talk}/turns/${first.turnId}/cancel`)).toMatchObject({ status: 202 })
  await expect.poll(() => published.map(({ type }) => type)).toContain('agent.cancelled')
})

test('model and reasoning are checked against what is offered', async () => {
  const { call, published } = await startRoutes()
  const { body } = await call('POST', '', {
    model: { provider: 'test', id: 'scripted' },
    reasoningLevel: 'low',
  })
  const talk = `/${body.id}`
  expect(await call('PUT', `${talk}/reasoning`, { level: 'high' })).toEqual({
    status: 200,
    body: { level: 'high' },
  })
  expect(await call('PUT', `${talk}/model`, { provider: 'test', id: 'scripted' })).toMatchObject({
    body: { reasoningLevel: 'high' },
  })
  const refused = [
    await call('PUT', `${talk}/reasoning`, { level: 'HIGH' }),
    await call('PUT', `${talk}/fast-mode`, { enabled: true }),
    await call('POST', '', { model: { provider: 'test', id: 'none' } }),
    await call('POST', '', { other: 1 }),
  ]
  expect(refused.map(({ status }) => status)).toEqual([400, 400, 400, 400])
  expect(published.map(({ type }) => type)).toEqual([
    'conversations.changed',
    'conversation.settings.changed',
    'conversation.settings.changed',
  ])
})

test('a message may carry much, and is told when it is too much', async () => {
  const { server, url, call } = await startRoutes()
  const { body } = await call('POST', '')
  const reply = await server.inject({
    method: 'POST',
    url: `${url}/${body.id}/turns`,
    payload: '{}',
    headers: { 'content-type': 'application/json', 'content-length': String(256 * 1024 * 1024 + 1) },
  })
  expect(reply.statusCode).toBe(413)
})
