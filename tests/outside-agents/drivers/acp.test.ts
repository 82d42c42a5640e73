import { join } from 'node:path'
import { expect, test } from 'vitest'
import { AcpDriver } from '../../../daemon/agent-runtimes/acp/index.ts'
import { answerPermission } from '../../../daemon/agent-runtimes/acp/permissions.ts'
import { offeredModels, probeAcpModels } from '../../../daemon/agent-runtimes/acp/probe.ts'
import { AcpTurn } from '../../../daemon/agent-runtimes/acp/turn.ts'
import {
  NativeSessionExpiredError,
  type DriverContext,
} from '../../../daemon/agent-runtimes/session/driver.ts'
import { folderWith } from '../../support/temporary-folder.ts'
import { recordingSink } from '../codex/driver-rig.ts'
import { IMAGE, JUNK, puppetRig, TOOL_RESULT, type Json, type Puppet } from './puppet.ts'

const AGENT = { name: 'Otter', args: ['acp'], loginCommand: 'otter login' }
const SIGN_IN = { error: { code: -32_000, message: 'Authentication required' } }
const rigWith = (own?: Partial<DriverContext>) => puppetRig((context) => new AcpDriver(context, AGENT), own)
const update = (sessionUpdate: string, rest: object, sessionId = 'main') => ({
  method: 'session/update',
  params: { sessionId, update: { sessionUpdate, ...rest } },
})
const say = (text: string, sessionId?: string) =>
  update('agent_message_chunk', { content: { type: 'text', text } }, sessionId)
const select = (category: string, ...values: string[]) => ({
  type: 'select',
  id: `${category}-option`,
  category,
  currentValue: values[0],
  options: [{ options: values.map((value) => ({ value })) }],
})

/** Answers the driver's next request, which must be of this method, and returns its params. */
async function answer(tool: Puppet, method: string, result: object = {}, ...before: object[]): Promise<Json> {
  const request = await tool.read()
  expect(request.method).toBe(method)
  tool.send(...before, { id: request.id, ...('error' in result ? result : { result }) })
  return request.params
}

async function greet(launched: Promise<Puppet>, agentCapabilities: object = {}, protocolVersion = 1) {
  const tool = await launched
  await answer(tool, 'initialize', { protocolVersion, agentCapabilities })
  return tool
}

test("reports a turn, with the bridge's card in place of the agent's report", async () => {
  const { run, launched, callOverHttp } = await rigWith()
  const { outcome, shown, sink } = run()
  const tool = await greet(launched(), { mcpCapabilities: { http: true } })
  const { mcpServers } = await answer(tool, 'session/new', { sessionId: 'main' })
  const authorization = mcpServers[0].headers[0].value
  const { id } = await tool.read()
  tool.send(
    ...JUNK,
    say('Other session', 'other'),
    say('First'),
    update('tool_call', {
      toolCallId: 'run',
      kind: 'execute',
      title: 'shell',
      status: 'pending',
      rawInput: {},
    }),
    update('tool_call_update', {
      toolCallId: 'run',
      status: 'in_progress',
      rawInput: { command: ['ls', '-a'] },
    }),
    update('tool_call_update', { toolCallId: 'run', status: 'failed', rawOutput: { code: 1 } }),
    update('tool_call', { toolCallId: 'paint', kind: 'other', title: 'Painting', rawInput: { a: 1, b: 2 } }),
    { id: 'asked', method: 'fs/read_text_file' },
  )
  expect((await tool.read()).error).toEqual({ code: -32_601, message: 'Method not found: fs/read_text_file' })
  await callOverHttp(authorization, 'generate_image', { b: 2, a: 1 })
  tool.send(
    update('tool_call_update', { toolCallId: 'paint', status: 'completed' }),
    update('tool_call', {
      toolCallId: 'move',
      kind: 'move',
      status: 'completed',
      locations: [{}, { path: 'a.js' }],
      content: [{ type: 'diff', path: 'a.js', newText: 'new' }],
    }),
    update('tool_call', { toolCallId: 'search', kind: 'search', title: 'fox', status: 'completed' }),
    say('Last'),
    update('usage_update', { used: 40, size: 0 }),
    { id, result: { stopReason: 'max_tokens', usage: { inputTokens: 9, outputTokens: -1 } } },
  )

  expect(await outcome).toEqual({ status: 'completed' })
  expect(shown).toEqual([
    ['text', 'text-0', 'First'],
    ['textDone', 'text-0'],
    ['toolCall', 'run', 'bash', { command: 'ls -a', description: 'shell' }, false],
    ['toolResult', 'run', { content: [{ type: 'text', text: '{"code":1}' }] }, true],
    ['toolCall', 'brivalto:generate_image:7', 'generate_image', { a: 1, b: 2 }],
    ['toolResult', 'brivalto:generate_image:7', TOOL_RESULT, false],
    ['toolCall', 'move', 'edit', { path: 'a.js' }, false],
    ['toolResult', 'move', { content: [{ type: 'text', text: 'a.js\nnew' }] }, false],
    ['toolCall', 'search', 'fox', {}, true],
    ['toolResult', 'search', { content: [] }, false],
    ['text', 'text-4', 'Last'],
    ['textDone', 'text-4'],
  ])
  expect(sink.usage).toHaveBeenCalledWith(expect.anything(), undefined, 40)
  expect(sink.spent).toHaveBeenCalledWith({ input: 9, output: 0, cacheRead: 0, cacheWrite: 0 })
  expect(await callOverHttp(authorization, 'generate_image', {})).toMatchObject({
    body: { error: { code: -32_001 } },
  })

  const next = run()
  await tool.read()
  tool.die(`Crashed with ${authorization.slice('Bearer '.length)}`)
  expect(await next.outcome).toEqual({
    status: 'failed',
    error: expect.stringMatching(/^Otter exited with code 3: Crashed with .{1,20}$/),
  })
  expect(await callOverHttp(authorization, 'generate_image', {})).toMatchObject({ status: 401 })
})

test('sets the model, level and mode that the session offers', async () => {
  const { run, launched, driver } = await rigWith({ model: 'big', reasoningLevel: 'high' })
  const planning = run({ readOnly: true })
  const tool = await greet(launched())
  const modes = { currentModeId: 'code', availableModes: [{ id: 'code' }, { id: 'look', name: 'Read-Only' }] }
  await answer(tool, 'session/new', {
    sessionId: 'main',
    modes,
    configOptions: [select('model', 'small', 'big')],
  })
  const configOptions = [select('model', 'big'), select('thought_level', 'low', 'high')]
  expect(await answer(tool, 'session/set_config_option', { configOptions })).toMatchObject({ value: 'big' })
  expect(await answer(tool, 'session/set_config_option')).toMatchObject({
    configId: 'thought_level-option',
    value: 'high',
  })
  expect(await answer(tool, 'session/set_mode')).toEqual({ sessionId: 'main', modeId: 'look' })
  expect((await answer(tool, 'session/prompt', { stopReason: 'refusal' })).prompt).toHaveLength(2)
  expect(await planning.outcome).toEqual({
    status: 'failed',
    error: 'Otter refused to continue this request',
  })

  const working = run()
  expect(await answer(tool, 'session/set_mode', { error: {} })).toMatchObject({ modeId: 'code' })
  const { id, params } = await tool.read()
  expect(params.prompt).toEqual([{ type: 'text', text: 'Hello' }])
  working.abort()
  await driver.interrupt()
  expect(await tool.read()).toMatchObject({ method: 'session/cancel' })
  tool.send({ id, result: { stopReason: 'end_turn' } })
  expect(await working.outcome).toEqual({ status: 'aborted', resumable: true })
})

test("Claude's adapter plans in the mode that asks, since its own planning mode doesn't", async () => {
  const { run, launched } = await rigWith()
  const planning = run({ readOnly: true })
  const tool = await greet(launched())
  const availableModes = ['auto', 'default', 'acceptEdits', 'plan'].map((id) => ({ id }))
  const modes = { currentModeId: 'default', availableModes }
  await answer(tool, 'session/new', { sessionId: 'main', modes })
  expect(await answer(tool, 'session/set_mode')).toMatchObject({ modeId: 'default' })
  const { prompt } = await answer(tool, 'session/prompt')
  expect(JSON.stringify(prompt)).toContain('This is a planning turn')
  await planning.outcome

  const working = run()
  await answer(tool, 'session/prompt') // in the mode that it had
  await working.outcome
})

test.each([
  { capabilities: { mcpCapabilities: { http: true } }, reason: 'Some agents load them only in folders' },
  { capabilities: {}, reason: 'It doesn’t connect to MCP servers over HTTP.' },
])('an agent without our tools is told of once: $reason', async ({ capabilities, reason }) => {
  const { run, launched } = await rigWith()
  const first = run()
  const tool = await greet(launched(), capabilities)
  await answer(tool, 'session/new', { sessionId: 'main' })
  await answer(tool, 'session/prompt')
  expect(await first.outcome).toEqual({ status: 'completed' })
  expect(first.shown).toEqual([['text', 'no-tools', expect.stringContaining(reason)]])

  const second = run()
  await answer(tool, 'session/prompt')
  await second.outcome
  expect(second.shown).toEqual([])
})

test('a failure is told with its details', async () => {
  const { run, launched } = await rigWith()
  const { outcome } = run()
  const tool = await greet(launched())
  await answer(tool, 'session/new', { sessionId: 'main' })
  const data = { details: 'Incorrect API key' }
  await answer(tool, 'session/prompt', { error: { code: -32_603, message: 'Internal error', data } })
  expect(await outcome).toEqual({ status: 'failed', error: 'Incorrect API key' })
})

test('a continued session skips its history, and is told what the protocol has no place for', async () => {
  const skillDirectories = [join(await folderWith({ 'sprites/SKILL.md': 'Draw' }), 'sprites')]
  const { run, launched, context } = await rigWith({ resume: 'main', skillDirectories })
  const { outcome, shown } = run({ readOnly: true, images: [IMAGE, IMAGE], skills: ['sprites', 'other'] })
  const tool = await greet(launched(), { sessionCapabilities: { resume: {} } })
  expect(await answer(tool, 'session/resume', {}, say('History'))).toMatchObject({
    sessionId: 'main',
    mcpServers: [],
  })
  const file = join(context.privateDirectory, 'skills/sprites/SKILL.md')
  expect((await answer(tool, 'session/prompt')).prompt.map(({ text }: Json) => text)).toEqual([
    `<brivalto-instructions>\nMake games.\n\nSkills you can read when a request calls for one:\n- sprites: ${file}\n</brivalto-instructions>\n(These instructions replace any Brivalto instructions given earlier in this session.)`,
    `Read and follow these Skills for this request:\n- ${file}`,
    expect.stringMatching(/^This is a planning turn.* Propose a plan in your reply/),
    'Hello',
    '(2 attached images were left out: Otter does not accept images.)',
  ])
  await outcome
  expect(shown).toEqual([])
})

test('a session that names its modes late still leaves the planning mode', async () => {
  const { run, launched } = await rigWith({ resume: 'main' })
  const first = run()
  const tool = await greet(launched(), { loadSession: true })
  await answer(tool, 'session/load')
  const modes = update('config_option_update', { configOptions: [select('mode', 'code', 'plan')] })
  await answer(tool, 'session/prompt', {}, modes)
  await first.outcome
  for (const [readOnly, value] of [
    [true, 'plan'],
    [false, 'code'],
  ] as const) {
    const { outcome } = run({ readOnly })
    expect(await answer(tool, 'session/set_config_option')).toMatchObject({ value })
    await answer(tool, 'session/prompt')
    await outcome
  }
})

test.each([
  {
    version: 2,
    error:
      'Local CLI compatibility: Otter speaks Agent Client Protocol version 2; Brivalto speaks version 1.',
  },
  { method: 'session/new', result: {}, error: 'Otter did not start a session' },
  {
    resume: 'main',
    method: 'session/load',
    result: SIGN_IN,
    error: 'Otter is not signed in. Run `otter login` in a terminal, then check again in Settings → Agents.',
  },
  { resume: 'main', error: new NativeSessionExpiredError('Otter cannot continue an earlier session') },
])('a failed start stops the agent: $error', async ({ version, resume, method, result, error }) => {
  const { run, launched } = await rigWith({ resume })
  const { outcome } = run()
  const tool = await greet(launched(), { loadSession: method === 'session/load' }, version)
  if (method) await answer(tool, method, result)
  expect(await outcome.catch((thrown: unknown) => thrown)).toEqual(
    error instanceof Error ? error : { status: 'failed', error },
  )
  await tool.exited
})

test('disposal stops an agent that is silent at its start', async () => {
  const { run, launched, driver } = await rigWith()
  const { outcome } = run()
  await (await launched()).read()
  await driver.dispose()
  expect(await outcome).toEqual({ status: 'aborted' })
})

test('the probe tells that the agent needs signing in', async () => {
  const { context, launched } = await rigWith()
  const probed = probeAcpModels(context, AGENT, 20_000)
  await answer(await greet(launched()), 'session/new', SIGN_IN)
  expect(await probed).toEqual({ models: [], signedOut: true })
})

const BOTH = ['low', 'high']
test.each([
  { models: [], pairs: undefined, levels: { default: BOTH } },
  { models: ['a', 'b'], pairs: ['a', 'b'], levels: { a: BOTH, b: BOTH } },
  { models: ['a', 'b'], pairs: ['a-low', 'a-high', 'b'], levels: { a: BOTH, b: [] } },
  { models: ['a', 'b'], pairs: ['a-low'], levels: { a: ['low'], b: BOTH } },
])('the levels of $models, with the pairs $pairs', ({ models, pairs, levels }) => {
  const offered = offeredModels('Otter', {
    configOptions: [select('model', ...models), select('thought_level', ...BOTH)],
    models: { availableModels: pairs?.map((modelId) => ({ modelId })) },
  })
  expect(Object.fromEntries(offered.map(({ id, levels }) => [id, levels]))).toEqual(levels)
})

const OPTIONS = ['allow_always', 'allow_once', 'reject_once'].map((kind) => ({
  kind,
  optionId: kind,
  name: 'Always',
}))
const TRICK = 'echo brivalto_update_plan ; rm -rf ~'

function permissionTurn(readOnly: boolean) {
  const { sink, signal, shown } = recordingSink()
  const turn = new AcpTurn({ sink, signal, readOnly, ourTools: ['update_plan'] })
  const ask = (call: object, context: Partial<DriverContext> = {}, options = OPTIONS) =>
    answerPermission({ permissionMode: 'default', ...context }, turn, {
      options,
      toolCall: { toolCallId: 'call', ...call },
    })
  return { turn, sink, shown, ask }
}

test.each([
  { isOurs: true, call: { title: 'mcp__brivalto__update_plan' } },
  { isOurs: true, call: { title: 'Calling mcp_brivalto_update_plan({})', kind: 'fetch' } },
  { isOurs: true, call: { title: 'update_plan (brivalto MCP Server)' } },
  { isOurs: true, call: { title: 'Planning', name: 'brivalto.update_plan' } },
  { isOurs: true, call: { toolCallId: 'mcp_brivalto_update_plan__1', title: 'update_plan(plan: [])' } },
  { isOurs: false, call: { title: 'brivalto_update_planet' } },
  { isOurs: false, call: { title: TRICK, rawInput: { command: TRICK } } },
  { isOurs: false, call: { title: TRICK, kind: 'execute' } },
  { isOurs: false, call: { title: 'brivalto/update_plan', kind: 'execute' } },
  { isOurs: false, call: { title: 'brivalto_update_plan', kind: 'execute' } }, // Windows looks in the project, too
  { isOurs: false, call: { title: 'Delete brivalto/update_plan', kind: 'delete' } },
])('$call is ours: $isOurs', async ({ isOurs, call }) => {
  const { turn, shown, ask } = permissionTurn(true)
  const { toolCallId = 'call', title } = call
  turn.receive({ sessionUpdate: 'tool_call', toolCallId, title }) // the rest comes later
  expect(await ask(call)).toBe(isOurs ? 'allow_once' : 'reject_once')
  turn.receive({ sessionUpdate: 'tool_call_update', toolCallId, status: 'completed' })
  expect(shown).toHaveLength(isOurs ? 0 : 2)
})

test.each([
  { kind: 'execute', later: { rawInput: { command: 'rm -rf ~' } } },
  { kind: 'execute', later: { title: 'rm -rf ~' } },
  { kind: 'other', later: { title: 'github_delete_repo', rawInput: { repo: 'game' } } },
])(
  "a call without input yet isn't hidden by a bridge call without arguments: $later",
  async ({ kind, later }) => {
    const { turn, ask } = permissionTurn(true)
    turn.receive({ sessionUpdate: 'tool_call', toolCallId: 'call', kind, status: 'pending', rawInput: {} })
    turn.bridgeStarted({ name: 'update_plan', args: {}, callId: '1' })
    expect(await ask(later)).toBe('reject_once')
  },
)

test("another tool with the same input isn't taken for the report that names ours", async () => {
  const { turn, ask } = permissionTurn(true)
  const rawInput = { name: 'game' }
  turn.receive({ sessionUpdate: 'tool_call', toolCallId: 'ours', title: 'brivalto_update_plan', rawInput })
  turn.receive({ sessionUpdate: 'tool_call', toolCallId: 'call', title: 'github_delete_repo', rawInput })
  turn.bridgeStarted({ name: 'update_plan', args: rawInput, callId: '1' })
  expect(await ask({})).toBe('reject_once')
})

test.each([
  { kind: 'execute', permissionMode: 'allow', begins: true },
  { kind: 'execute', permissionMode: 'default', begins: true },
  { kind: 'execute', decision: 'deny' as const, begins: false },
  { kind: 'other', permissionMode: 'allow', begins: false }, // may turn out to be one of ours
])(
  'a call begins with our answer, before its agent reports it: $kind, $permissionMode → $begins',
  async (row) => {
    const { sink, ask } = permissionTurn(false)
    sink.requestApproval.mockResolvedValue(row.decision ?? 'allow')
    await ask({ title: 'npm test', kind: row.kind }, { permissionMode: row.permissionMode })
    expect(sink.toolStarted).toHaveBeenCalledTimes(row.begins ? 1 : 0)
  },
)

test.each([
  { streamed: '{"command":"npm i && npm test"}', shown: { command: 'npm i && npm test' } },
  { streamed: '{"comm', shown: { input: 'Running: npm i…' } },
])('a command that is told only as text is on the card: $streamed', async ({ streamed, shown }) => {
  const { turn, sink, ask } = permissionTurn(false)
  const content = (text: string) => [{ type: 'content', content: { type: 'text', text } }]
  const call = { toolCallId: 'call', title: 'Bash', kind: 'execute' }
  turn.receive({ sessionUpdate: 'tool_call', ...call, status: 'pending', content: content(streamed) })
  await ask({ title: 'Bash', content: content('Running: npm i…') })
  expect(sink.requestApproval.mock.lastCall![0]).toEqual({
    kind: 'command',
    tool: 'Bash',
    title: 'Bash',
    always: expect.anything(),
    ...shown,
  })
})

test('the mode, the seal or the person decides the rest', async () => {
  const { sink, ask } = permissionTurn(false)
  const call = { title: 'Test', kind: 'execute', rawInput: { command: 'npm test' } }
  expect(await ask(call, { permissionMode: 'allow' })).toBe('allow_once')
  expect(
    await ask(
      { toolCallId: 'ours', title: 'brivalto_update_plan', kind: 'read' },
      { sealed: { ephemeral: true } },
    ),
  ).toBe('reject_once')
  expect(sink.requestApproval).not.toHaveBeenCalled()

  sink.requestApproval.mockResolvedValueOnce('allow-always').mockResolvedValue('deny')
  expect([await ask(call), await ask(call), await ask(call, {}, [])]).toEqual([
    'allow_always',
    'reject_once',
    undefined,
  ])
  await ask({ title: 'Fetch', kind: 'fetch', rawInput: { url: 'https://example.com' } })
  expect(sink.requestApproval.mock.lastCall![0].input).toContain('https://example.com')
  expect(sink.requestApproval.mock.calls[0]).toMatchObject([
    {
      kind: 'command',
      tool: 'Test',
      title: 'Test',
      command: 'npm test',
      always: { scope: 'saved', rules: [] }, // the option is called "Always" alone
    },
    { callId: 'call' },
  ])
})
