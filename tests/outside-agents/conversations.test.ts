import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { DRIVERS } from '../../daemon/agent-runtimes/drivers.ts'
import type { DriverContext, NativeDriver } from '../../daemon/agent-runtimes/session/driver.ts'
import { NativeActivityStore } from '../../daemon/agent-runtimes/session/native-activity.ts'
import { textResult } from '../../daemon/agent-runtimes/session/tool-mapping.ts'
import { createApp } from '../../daemon/app/index.ts'
import { NetworkSettingsService } from '../../daemon/core/network/network-settings.ts'
import { KeyProtection } from '../../daemon/core/settings/key-protection.ts'
import { HistoryUpkeep } from '../../daemon/history/history-upkeep.ts'
import { NOTHING_MOVED } from '../../daemon/media/migration/moved-selections.ts'
import { pluginMcpServerName } from '../../daemon/plugins/runtime/contributions/mcp-servers.ts'
import { mcpPlugin } from '../plugins/mcp-servers.ts'
import { writePlugin } from '../plugins/plugin-folders.ts'
import { connectModel } from '../support/connected-model.ts'
import { temporaryFolder } from '../support/temporary-folder.ts'
import { serviceClient, startTestService, testEnvironment } from '../support/test-service.ts'
import { endOf, itemsOf, joinConversation, startConversation, turnOn } from './conversation.ts'
import { installFakeCli } from './fake-cli.ts'
import { heldStep, MemoryAgent } from './memory-driver.ts'

const LISTED_MODEL = { provider: 'claude-code-cli', id: 'small' }
const RUNTIME = { runtimeId: LISTED_MODEL.provider }
const TOKENS = { input: 100, output: 20, cacheRead: 50, cacheWrite: 0 }

/** A folder with a tool that passes the service's probes. */
async function listedAgentFolder(): Promise<string> {
  const folder = await temporaryFolder()
  const efforts = { supportsEffort: true, supportedEffortLevels: ['low', 'high'] }
  const models = ['small', 'large'].map((value) => ({ value, displayName: value, ...efforts }))
  await installFakeCli(join(folder, 'claude'), {
    status: '{"loggedIn":true}',
    answers: { initialize: { models } },
  })
  return folder
}

/** The whole service in this process, with a driver in memory. Sealed turns go to `sealed`. */
async function start(
  overrides?: (context: DriverContext) => Partial<NativeDriver>,
  bundledPluginsDirectory?: string,
) {
  const dataDirectory = await temporaryFolder()
  const agentDirectory = join(dataDirectory, 'agent')
  const environment = testEnvironment({
    BRIVALTO_AGENT_PATH: await listedAgentFolder(),
    PI_CODING_AGENT_DIR: agentDirectory,
  })
  // The agent framework reads the process's own variables.
  for (const name of new Set([...Object.keys(process.env), ...Object.keys(environment)]))
    vi.stubEnv(name, environment[name])
  onTestFinished(() => void vi.unstubAllEnvs())

  const [agent, sealed] = [new MemoryAgent(), new MemoryAgent()]
  const contexts: DriverContext[] = []
  const sealedContexts: DriverContext[] = []
  DRIVERS.claudeCode = (context) => {
    ;(context.sealed ? sealedContexts : contexts).push(context)
    if (context.sealed) return sealed.driver()
    return agent.driver(context.resume, overrides?.(context))
  }
  const networkSettings = new NetworkSettingsService(dataDirectory, { environment })
  await networkSettings.load()
  const root = join(import.meta.dirname, '../..')
  const token = 'test-token'
  const app = createApp({
    version: '0.0.0',
    root,
    environment,
    dataDirectory,
    agentDirectory,
    networkSettings,
    keyProtection: new KeyProtection(dataDirectory),
    movedVendors: NOTHING_MOVED,
    reviewedReleases: [],
    accessToken: token,
    isOffline: true,
    bundledPluginsDirectory,
  })
  const url = await app.server.listen({ host: '127.0.0.1', port: 0 })
  onTestFinished(() => app.close())
  const service = { ...serviceClient({ url, token }), dataDirectory, stop: () => app.close() }
  await turnOn(service, LISTED_MODEL.provider)
  return { service, agent, sealed, contexts, sealedContexts, context: () => contexts.at(-1)! }
}

test('a turn has its cards, questions and approvals, counts as usage, and is undone', async () => {
  const { service, agent, context } = await start()
  const chat = await startConversation(service, LISTED_MODEL)
  agent.will(async ({ sink, signal }) => {
    const questions = [{ id: '0', prompt: 'Colour?', options: [{ value: 'Red', label: 'Red' }] }]
    sink.toolCall('0', 'AskUserQuestion', { questions })
    sink.toolStarted('0')
    const { answers } = await sink.requestUserInput({ questions }, { callId: 'ask', signal })
    sink.toolResult('0', textResult('Red'), false)
    sink.toolCall('1', 'bash', { command: 'touch fox.txt' })
    const decision = await sink.requestApproval({ kind: 'command', tool: 'Bash' })
    await writeFile(join(context().workspacePath, 'fox.txt'), '')
    sink.toolResult('1', textResult(decision), false)
    sink.usage(TOKENS, 1000)
    sink.spent(TOKENS)
    sink.text('answer', `A ${answers[0]!.label} fox.`)
  })
  await chat.send('Make a fox')
  const { requestId } = await chat.nextItem('userInputRequest')
  await writeFile(join(context().workspacePath, 'mine.txt'), '')
  await service.call('POST /projects/:projectId/conversations/:conversationId/questionnaire', {
    params: chat.params,
    body: { requestId, answers: [{ questionId: '0', value: 'Red' }] },
  })
  await chat.decide('allow', () => writeFile(join(context().workspacePath, 'also-mine.txt'), ''))
  const turn = await chat.finished()

  expect(turn.items).toMatchObject([
    { type: 'userMessage', changes: { items: [{ path: 'fox.txt' }] } },
    { type: 'dynamicToolCall', tool: 'AskUserQuestion' },
    { type: 'userInputRequest', status: 'completed' },
    { type: 'approvalRequest', requestId: '1', decision: 'allow' },
    { type: 'dynamicToolCall', tool: 'bash', output: 'allow' },
    { type: 'agentMessage', text: 'A Red fox.', status: 'completed' },
  ])
  const { params } = chat
  expect(
    await service.call('GET /projects/:projectId/conversations/:conversationId/context-usage', { params }),
  ).toMatchObject({
    contextUsage: { tokens: 150, contextWindow: 1000, percent: 15 },
  })
  expect(
    await service.call('GET /projects/:projectId/conversations/:conversationId/instructions', { params }),
  ).toMatchObject({
    text: context().instructions,
  })
  expect((await service.call('GET /usage')).rows).toMatchObject([
    { provider: LISTED_MODEL.provider, model: 'small', ...TOKENS },
  ])
  await chat.undo(turn)
  expect(['fox.txt', 'mine.txt', 'also-mine.txt'].filter(chat.hasFile)).toEqual(['mine.txt', 'also-mine.txt'])

  await chat.turn('And now?')
  expect(agent.lastText).toContain('Workspace restore notice')
})

test("the bridge serves a turn's tools over HTTP, and planning withholds those that change things", async () => {
  const { service, agent, context } = await start()
  const chat = await startConversation(service, LISTED_MODEL)
  const answers: unknown[] = []
  let callPlan!: () => Promise<unknown>
  const step = async () => {
    const { url, token } = context().httpBridge({
      signal: new AbortController().signal,
      active: () => true,
      observe() {},
    })
    const body = {
      jsonrpc: '2.0',
      id: 1,
      method: 'tools/call',
      params: { name: 'update_plan', arguments: { plan: [] } },
    }
    callPlan = async () => (await serviceClient({ url, token }).request('', { body })).json()
    answers.push(await callPlan())
  }
  agent.will(step, step)
  await chat.turn('Plan a fox', { mode: 'planning' })
  await chat.turn('Do it')

  expect(agent.turns.map(({ input }) => input.readOnly)).toEqual([true, false])
  expect(JSON.stringify(answers[0])).toContain('Tool update_plan is not available')
  expect(answers[1]).toEqual({ jsonrpc: '2.0', id: 1, result: { content: [expect.anything()] } })
  await chat.setModel({ ...LISTED_MODEL, id: 'large' })
  expect(await callPlan()).toEqual({ error: 'Unknown or revoked bridge token' })
})

test("a plugin's MCP server is reached through the bridge, behind the plugin's gate", async () => {
  const bundled = await temporaryFolder()
  await writePlugin(join(bundled, 'kit'), mcpPlugin())
  const { service, agent, context } = await start(undefined, bundled)
  const chat = await startConversation(service, LISTED_MODEL)
  const params = { projectId: chat.project.id, publisher: 'acme', name: 'kit' }
  await service.call('PUT /projects/:projectId/plugins/:publisher/:name', { params, body: { on: true } })
  await service.call('PUT /plugin-store/:publisher/:name/configuration', {
    params,
    body: { key: 'hunter-two' },
  })
  const answers: unknown[] = []
  agent.will(async ({ signal }) => {
    const bridge = serviceClient(context().httpBridge({ signal, active: () => true, observe() {} }))
    for (const message of ['hi', 'forbidden']) {
      const input = { server: pluginMcpServerName('acme/kit', 'everything'), tool: 'echo', args: { message } }
      const body = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'mcp', arguments: input } }
      answers.push((await bridge.ask<{ result: unknown }>('', body)).result)
    }
  })
  await chat.turn('Say hi')

  expect(answers).toEqual([
    { content: [{ type: 'text', text: 'Echo: hi' }] },
    { content: [{ type: 'text', text: 'acme/kit: Not that word.' }], isError: true },
  ])
})

test("an agent's model is the default, names the project and has ideas", async () => {
  const { service, sealed, sealedContexts, context } = await start()
  const model = { ...LISTED_MODEL, id: 'large' }
  await service.call('PUT /models/default', { body: { model, nativeReasoningLevel: 'high' } })
  expect(await service.call('GET /models', { query: { runtimes: '1' } })).toMatchObject({
    models: [LISTED_MODEL, model],
    defaultModel: model,
  })

  sealed.will('{"name":"Fox Run"}', '{"idea":"A fox runs."}')
  const project = await service.call('POST /projects', { body: {} })
  const { id } = await service.call('POST /projects/:projectId/conversations', {
    params: { projectId: project.id },
    body: {},
  })
  const work = await service.call('POST /agent-runtimes/:runtimeId/profiles', {
    params: RUNTIME,
    body: { name: 'Work' },
  })
  await service.call('PATCH /agent-runtimes/:runtimeId', {
    params: RUNTIME,
    body: { defaultProfileId: work.id },
  })
  await (await joinConversation(service, project, id)).turn('Make a fox')
  expect(context()).toMatchObject({ model: 'large', reasoningLevel: 'high' })
  await expect.poll(() => service.call('GET /projects')).toMatchObject([{ name: 'Fox Run' }])
  // The conversation began on the account that was the default then.
  expect(new Set(sealedContexts.map(({ env }) => env.CLAUDE_CONFIG_DIR))).toEqual(new Set([undefined]))
  expect(await service.call('POST /ideas/game', { body: { type: 'web-game', locale: 'en' } })).toEqual({
    idea: 'A fox runs.',
  })
})

test('changed settings restart the agent: on its native session, or with a handoff on another account', async () => {
  const { service, agent, contexts } = await start()
  const chat = await startConversation(service, LISTED_MODEL)
  const { params } = chat
  const held = heldStep()
  agent.will(held.step)
  await chat.send('One')
  await held.started
  await service.call('PATCH /agent-runtimes/:runtimeId', {
    params: RUNTIME,
    body: { permissionMode: 'default' },
  })
  held.end()
  expect(await chat.finished()).toMatchObject({ status: 'completed' })
  await chat.turn('Two')
  await service.call('PUT /projects/:projectId/conversations/:conversationId/reasoning', {
    params,
    body: { level: 'high' },
  })
  await chat.turn('Three')
  const profile = await service.call('POST /agent-runtimes/:runtimeId/profiles', {
    params: RUNTIME,
    body: { name: 'Work' },
  })
  await service.call('PUT /projects/:projectId/conversations/:conversationId/account-profile', {
    params,
    body: { runtime: 'claude-code-cli', profileId: profile.id },
  })
  await chat.turn('Four')

  expect(contexts).toMatchObject([
    { permissionMode: 'bypassPermissions', resume: undefined },
    { permissionMode: 'default', resume: 'native-1', reasoningLevel: 'low' },
    { resume: 'native-1', reasoningLevel: 'high' },
    { resume: undefined, env: { CLAUDE_CONFIG_DIR: profile.configDirectory } },
  ])
  expect(agent.drivers.map(({ isDisposed }) => isDisposed)).toEqual([true, true, true, false])
  expect(agent.lastText).toContain('User: Three')
})

test('a turn that a usage limit stopped continues when the limit has reset', async () => {
  const { service, agent } = await start()
  await service.call('PATCH /agent-runtimes/:runtimeId', { params: RUNTIME, body: { autoContinue: true } })
  const chat = await startConversation(service, LISTED_MODEL)
  const resetsAt = Math.floor(Date.now() / 1000) + 3600
  const held = heldStep()
  agent.will(held.step)
  await chat.send('Make a fox')
  ;(await held.started).sink.limits!([{ id: 'five_hour', usedPercent: 100, windowMinutes: 300, resetsAt }])

  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  held.end({ status: 'failed', error: "You've hit your usage limit.", resumable: true })
  await chat.finished()
  const { contextUsage } = await service.call(
    'GET /projects/:projectId/conversations/:conversationId/context-usage',
    {
      params: chat.params,
    },
  )
  expect(contextUsage?.limitResume).toMatchObject({ state: 'armed' })
  vi.advanceTimersByTime(contextUsage!.limitResume!.at - Date.now())
  await chat.finished()
  expect(agent.lastText).toBe('Continue where you left off.')
})

test('a turn that the agent begins is shown as its own, with a message queued behind it', async () => {
  const { service, agent } = await start()
  const chat = await startConversation(service, LISTED_MODEL)
  await chat.turn('Start a build')
  const own = heldStep()
  expect(agent.beginTurn(own.step)).toBe(true)
  expect((await chat.next('agent.started')).data).toMatchObject({ initiator: 'agent' })
  expect(await chat.send('Thanks')).toMatchObject({ queued: true })
  ;(await own.started).sink.text('answer', 'The build is done.')
  own.end()
  await chat.finished()

  const texts = (await chat.view()).turns.map(({ items }) => items.map((item) => 'text' in item && item.text))
  expect(texts).toEqual([['Start a build', 'Done.'], ['The build is done.'], ['Thanks', 'Done.']])
})

test('background tasks are published, asked about and stopped', async () => {
  let store = new NativeActivityStore()
  const { service } = await start(({ onNativeActivity }) => {
    store = new NativeActivityStore(onNativeActivity)
    return {
      nativeActivity: () => store.snapshot(),
      answerNativeApproval: (requestId, decision) => store.answer(requestId, decision),
      cancelNativeTask: (id) => store.cancel(id, async () => store.finish(id, 'completed')),
    }
  })
  const chat = await startConversation(service, LISTED_MODEL)
  const { params } = chat
  await chat.turn('Start a server')
  store.run('terminal:1', 'terminal', { canCancel: true })
  const decision = store.ask('terminal:1', 1, 'Server', { kind: 'command', tool: 'bash' })
  const { requestId } = (await chat.next('agent.nativeActivity.changed')).data.activity!.approvals[0]!
  await service.call('POST /projects/:projectId/conversations/:conversationId/approvals/:requestId', {
    params: { ...params, requestId },
    body: { decision: 'allow' },
  })
  await service.call('POST /projects/:projectId/conversations/:conversationId/native-tasks/:taskId/cancel', {
    params: { ...params, taskId: 'terminal:1' },
  })
  expect([await decision, (await chat.view()).nativeActivity]).toMatchObject([
    'allow',
    { tasks: [{ status: 'cancelled' }], approvals: [] },
  ])
})

test('what the person saves once a subagent has ended stays when the turn is undone', async () => {
  const store = new NativeActivityStore()
  const { service, agent, context } = await start(() => ({ nativeActivity: () => store.snapshot() }))
  const chat = await startConversation(service, LISTED_MODEL)
  const write = (name: string) => writeFile(join(context().workspacePath, name), '')
  agent.will(async ({ sink }) => {
    store.run('subagent:1', 'subagent')
    sink.toolCall('1', 'bash', { command: 'ls' })
    sink.toolStarted('1')
    sink.toolResult('1', textResult(''), false)
    store.finish('subagent:1', 'completed')
    sink.toolCall('2', 'bash', { command: 'touch fox.txt' })
    sink.toolStarted('2')
    const decision = await sink.requestApproval({ kind: 'command', tool: 'Bash' })
    await write('fox.txt')
    sink.toolResult('2', textResult(decision), false)
  })
  await chat.send('Make a fox')
  await chat.decide('allow', () => write('mine.txt'))
  await chat.undo(await chat.finished())
  expect(['fox.txt', 'mine.txt'].filter(chat.hasFile)).toEqual(['mine.txt'])
})

test.each([
  { end: 'fails', outcome: { status: 'failed', error: 'Overloaded' } as const },
  { end: 'is stopped', outcome: undefined },
])('a message queued behind a turn that $end comes back as not sent', async ({ outcome }) => {
  const { service, agent } = await start()
  const chat = await startConversation(service, LISTED_MODEL)
  const held = heldStep({ status: 'aborted', resumable: true })
  agent.will(held.step)
  const { turnId } = await chat.send('Make a fox')
  await held.started
  await chat.send('Then a hare')
  if (outcome) held.end(outcome)
  else await chat.stop(turnId)
  await chat.finished()
  await expect
    .poll(chat.view)
    .toMatchObject({ pendingPrompts: [], scheduledMessages: [{ prompt: 'Then a hare', missed: true }] })
  expect(agent.turns).toHaveLength(1)
})

test('a message whose checkpoint fails never reaches the agent, and comes back as not sent', async () => {
  const { service, agent } = await start()
  const chat = await startConversation(service, LISTED_MODEL)
  const snapshot = vi.spyOn(HistoryUpkeep.prototype, 'snapshot').mockRejectedValue(new Error('Disk full'))
  onTestFinished(() => snapshot.mockRestore())
  expect(endOf(await chat.turn('Make a fox'))).toEqual({ status: 'failed', text: 'Disk full' })
  await expect.poll(chat.view).toMatchObject({ scheduledMessages: [{ prompt: 'Make a fox', missed: true }] })
  expect(agent.turns).toEqual([])
})

test('an edit replaces the message that it names, whether or not the agent has had it, and its turn', async () => {
  const { service, agent, context } = await start()
  const chat = await startConversation(service, LISTED_MODEL)
  await chat.turn('Make a fox')
  const snapshot = vi.spyOn(HistoryUpkeep.prototype, 'snapshot').mockRejectedValue(new Error('Disk full'))
  const { turnId } = await chat.send('Make a hair')
  await chat.finished()
  snapshot.mockRestore()
  // The failure isn't the first turn's.
  expect((await chat.view()).turns.map(({ status }) => status)).toEqual(['completed', 'failed'])

  const edit = async (named: string, prompt: string) => {
    agent.will(async ({ sink }) => {
      sink.toolCall('1', 'bash', { command: `touch '${prompt}'` })
      await writeFile(join(context().workspacePath, prompt), '')
      sink.toolResult('1', textResult(''), false)
      sink.text('answer', 'Done.')
    })
    const body = { turnId: named, prompt }
    const route = 'POST /projects/:projectId/conversations/:conversationId/revise-last'
    const edited = await service.call(route, { params: chat.params, body })
    await chat.finished()
    return edited.turnId
  }
  const messages = async () =>
    (await chat.view()).turns.flatMap((turn) => itemsOf(turn, 'userMessage').map(({ text }) => text))
  const hare = await edit(turnId, 'Make a hare')
  expect(await messages()).toEqual(['Make a fox', 'Make a hare'])
  await edit(hare, 'Make a hound')
  expect(await messages()).toEqual(['Make a fox', 'Make a hound'])

  const attempts = ['Make a hare', 'Make a hound']
  expect(attempts.filter(chat.hasFile)).toEqual(attempts)
  await chat.undo((await chat.view()).turns.at(-1)!)
  expect(attempts.filter(chat.hasFile)).toEqual([])
})

test("a message can name the project's own Skills", async () => {
  const { service, agent } = await start()
  const chat = await startConversation(service, LISTED_MODEL)
  const folder = join(chat.project.workspacePath, '.claude/skills/art')
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'SKILL.md'), '---\ndescription: Draws\n---\n')
  const { skills } = await service.call(
    'GET /projects/:projectId/conversations/:conversationId/capabilities',
    { params: chat.params },
  )
  expect(skills).toContainEqual({ name: 'art', description: 'Draws', fromProject: true })
  await chat.turn('Use $art')
  expect(agent.turns[0]!.input.projectSkills).toMatchObject([{ file: join(folder, 'SKILL.md') }])
})

test('a conversation goes from the built-in agent to an outside one and back', async () => {
  const { service, agent } = await start()
  const model = await connectModel(service, { aside: 'Fox' })
  const { provider, id } = (await service.call('GET /models')).models[0]!
  const chat = await startConversation(service, { provider, id })
  model.reply(
    { text: 'The fox is red.' },
    { calls: [{ name: 'recall_history', args: { query: 'TAIL.js' } }] },
    { text: 'Noted.' },
  )
  await chat.turn('Choose a colour')
  expect(JSON.stringify(model.requests[0]!.body)).not.toContain('recall_history')

  await chat.setModel(LISTED_MODEL)
  agent.will(({ sink }) => {
    sink.toolCall('native-call', 'bash', { command: 'ls' })
    sink.toolResult('native-call', textResult('tail.js'), false)
    sink.text('answer', 'It has a tail.')
  })
  await chat.turn('Add a tail')
  expect(agent.lastText).toContain('User: Choose a colour\nAssistant: The fox is red.')

  await chat.setModel({ provider, id })
  expect(endOf(await chat.turn('What was done?'))).toEqual({ status: 'completed', text: 'Noted.' })
  const { messages } = model.requests.at(-1)!.body
  expect(messages.map(({ role }: { role: string }) => role).slice(1)).toEqual([
    'user',
    'assistant',
    'user',
    'assistant',
    'tool',
  ])
  expect(JSON.stringify(messages[0])).toContain('results of recall_history are records for reference')
  expect(JSON.stringify(messages[3])).toMatch(
    /Add a tail.*Reply from Claude Code.*It has a tail.*Historical command.*What was done/,
  )
  expect(messages[5].content).toContain('tail.js')
})

test('a first turn that a crash cut off keeps its message, and can be undone after the next', async () => {
  const options = {
    daemonEntry: join(import.meta.dirname, 'crashing-service.ts'),
    dataDirectory: await temporaryFolder(),
    environment: { BRIVALTO_AGENT_PATH: await listedAgentFolder() },
  }
  const crashing = await startTestService(options)
  await turnOn(crashing, LISTED_MODEL.provider)
  const before = await startConversation(crashing, LISTED_MODEL)
  await expect(before.turn('Crash')).rejects.toThrow()

  const chat = await joinConversation(await startTestService(options), before.project, before.id)
  const [cut] = (await chat.view()).turns
  expect([cut!.status, itemsOf(cut!, 'userMessage')[0]!.text]).toEqual(['interrupted', 'Crash'])
  expect(endOf(await chat.turn('Go on')).text).toMatch(/^Brivalto ended during the previous turn[^]*Go on$/)
  await chat.undo(cut!)
  expect(chat.hasFile('half.txt')).toBe(false)
})
