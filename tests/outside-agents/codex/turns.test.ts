import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { NativeSessionExpiredError } from '../../../daemon/agent-runtimes/session/driver.ts'
import { folderWith } from '../../support/temporary-folder.ts'
import { heard, recordingSink, startRig } from './driver-rig.ts'
import { fakeTurn, NEVER } from './fake-codex.ts'

const COMPLETED = { status: 'completed' }
const EXITED = 'Codex exited with code 3'
const refuse = (message: string) => () => Promise.reject(new Error(message))

test('a thread starts with our tools and settings, and a message carries its Skills and pictures', async () => {
  const { codex, open } = await startRig()
  codex.answers['config/read'] = () => ({ config: { mcp_servers: { 'brivalto-studio': {}, docs: {} } } })
  const skills = await folderWith({ 'maps/SKILL.md': 'Draw maps.' })
  const { run, directory } = await open({ skillDirectories: [join(skills, 'maps')], fastMode: true })
  await run({
    readOnly: true,
    skills: ['maps', 'gone'],
    projectSkills: [{ name: 'own', description: '', file: '/game/own.md' }],
    images: [{ type: 'image', mimeType: 'image/png', data: 'AAAA' }],
  }).outcome

  expect(codex.sent('skills/extraRoots/set')).toEqual([{ extraRoots: [join(directory, 'codex-skills')] }])
  expect(codex.sent('thread/start')).toEqual([
    {
      cwd: '/game',
      approvalPolicy: 'on-request',
      approvalsReviewer: 'user',
      permissions: ':workspace',
      model: 'sol',
      developerInstructions: 'Make games.',
      config: { 'mcp_servers.brivalto-studio.enabled': false, 'tools.update_plan.enabled': false },
      dynamicTools: [
        { type: 'function', name: 'brivalto_look', description: 'Looks', inputSchema: { type: 'object' } },
      ],
    },
  ])
  expect(codex.sent('turn/start')).toEqual([
    {
      threadId: 'thread-1',
      input: [
        {
          type: 'text',
          text: 'Load and follow these Skills before you answer: gone.\n\nHello',
          text_elements: [],
        },
        { type: 'skill', name: 'maps', path: join(directory, 'codex-skills/maps/SKILL.md') },
        { type: 'skill', name: 'own', path: '/game/own.md' },
        { type: 'image', url: 'data:image/png;base64,AAAA' },
      ],
      model: 'sol',
      serviceTierForTurn: 'priority',
      collaborationMode: {
        mode: 'plan',
        settings: { model: 'sol', reasoning_effort: null, developer_instructions: null },
      },
      permissions: ':read-only',
    },
  ])
})

test.each([
  { version: '0.149.0', config: {} }, // would refuse the thread
  { version: '0.150.0', config: { 'features.code_mode.default_exec_yield_time_ms': 3_600_000 } },
])(
  'Codex $version is told how long a script may wait for our tools, if it knows the setting',
  async (row) => {
    const { codex, open } = await startRig()
    codex.answers['initialize'] = () => ({ userAgent: `brivalto/${row.version} (Debian 12.0.0; x86_64)` })
    await (await open()).run().outcome
    const [{ config }] = codex.sent('thread/start')
    expect(config).toEqual({ 'tools.update_plan.enabled': false, ...row.config })
  },
)

test('a turn that is stopped before Codex has begun it is stopped again', async () => {
  const { codex, open } = await startRig()
  const { driver, begin } = await open()
  const { turn, outcome, abort } = await begin()
  const interrupt = codex.answers['turn/interrupt']!
  codex.answers['turn/interrupt'] = () => (codex.answers['turn/interrupt'] = interrupt) && {} // ignores the first
  abort()
  await driver.interrupt()
  turn.begin()
  expect(await outcome).toEqual({ status: 'aborted', resumable: true })
})

test('conversations share a server, hear only their own thread, and the last one takes it along', async () => {
  const { codex, open } = await startRig()
  const [fox, hare] = [await open(), await open()]
  const [first, second] = [await fox.begin(), await hare.begin()]
  const { server } = first.turn
  await heard(server)
  first.turn.say('Fox')
  second.turn.say('Hare')
  server.notify('account/rateLimits/updated', { rateLimits: { primary: { usedPercent: 130 } } })
  expect(await server.ask('attest', {})).toEqual({ error: 'No conversation is waiting for attest' })
  const limits = ['limits', [{ id: 'codex/primary', usedPercent: 100 }]]
  expect([first.shown, second.shown]).toEqual([
    [['text', 'message', 'Fox'], limits],
    [['text', 'message', 'Hare'], limits],
  ])

  await fox.driver.dispose()
  expect(await first.outcome).toEqual({ status: 'aborted' })
  expect(codex.sent('turn/interrupt')).toEqual([{ threadId: first.turn.threadId, turnId: first.turn.turnId }])
  second.turn.end()
  expect(await second.outcome).toEqual(COMPLETED)
  expect(codex.servers).toHaveLength(1)

  await hare.driver.dispose()
  expect(existsSync(hare.directory)).toBe(false)
  await expect.poll(() => server.isRunning).toBe(false)
})

test('the server of sealed turns waits for the next one, and its folder goes with it', async () => {
  const { codex, open } = await startRig()
  codex.answers['config/read'] = () => ({ config: { mcp_servers: { docs: {} } } })
  const sealedTurn = async () => {
    const { begin, driver, directory } = await open({ sealed: { ephemeral: true } }, 120_000)
    const { turn, outcome } = await begin()
    expect(await turn.ask('execCommandApproval')).toEqual({
      decision: { denied: { rejection: 'Only the tools Brivalto provides are available here.' } },
    })
    turn.end()
    await outcome
    await driver.dispose()
    return directory
  }
  const [, directory] = [await sealedTurn(), await sealedTurn()]
  expect(codex.servers).toHaveLength(1)
  expect(codex.sent('thread/unsubscribe')).toContainEqual({ threadId: 'thread-1' })
  expect(codex.sent('thread/start')[0]).toMatchObject({
    ephemeral: true,
    approvalPolicy: 'never',
    permissions: ':read-only',
    baseInstructions: 'Make games.',
    config: {
      'features.shell_tool': false,
      'features.image_generation': false,
      'mcp_servers.docs.enabled': false,
    },
  })

  codex.servers[0]!.die()
  await expect.poll(() => existsSync(directory)).toBe(false)
})

const notStarted = { resumable: true, inputAccepted: false }
test.each([
  { method: 'initialize', answer: 'die', error: `Local CLI check failed: ${EXITED}`, ...notStarted },
  { method: 'thread/resume', answer: 'die', error: `Local CLI check failed: ${EXITED}`, ...notStarted },
  {
    method: 'thread/resume',
    answer: () => ({}),
    error: expect.stringContaining('Update Codex'),
    ...notStarted,
  },
  { method: 'turn/start', answer: 'die', error: EXITED, ...notStarted },
  { method: 'turn/start', answer: refuse('Too long'), error: 'Too long', ...notStarted },
  { method: 'turn/start', answer: () => ({}), error: 'Codex did not identify the turn' },
] as const)(
  '$method fails the turn with $error, and the next message works',
  async ({ method, answer, ...failure }) => {
    const { codex, open } = await startRig()
    const { run } = await open({ resume: 'old' })
    const working = codex.answers[method]!
    codex.answers[method] = answer === 'die' ? (_params, server) => (server.die(), NEVER()) : answer
    expect(await run().outcome).toEqual({ status: 'failed', ...failure })
    codex.answers[method] = working
    expect(await run().outcome).toEqual(COMPLETED)
  },
)

test.each(['thread/resume', 'turn/start'])(
  '%s of a lost thread reports the session as expired',
  async (method) => {
    const { codex, open } = await startRig()
    codex.answers[method] = refuse('No rollout found for thread id old')
    await expect((await open({ resume: 'old' })).run().outcome).rejects.toThrow(NativeSessionExpiredError)
  },
)

test('junk is passed over; death in a turn, or a report that we fail on, closes its cards and costs only that turn', async () => {
  const { codex, open } = await startRig()
  const { begin, run } = await open()
  const dying = await begin()
  for (const line of ['null', '[1]', 'a log line', '{"method":"item/completed","params":7}'])
    dying.turn.server.write(line)
  dying.turn.complete({ id: 'odd', type: 'reasoning', summary: 7 })
  dying.turn.say('One\u2028line')
  void dying.turn.ask('item/tool/requestUserInput', { questions: [{ id: 'colour', question: 'Which?' }] })
  await heard(dying.turn.server)
  dying.turn.server.die()
  expect(await dying.outcome).toEqual({ status: 'failed', error: EXITED, resumable: true })
  expect(dying.shown).toContainEqual(['text', 'message', 'One\u2028line'])
  expect(dying.sink.requestUserInput.mock.lastCall![1].signal.aborted).toBe(true)

  const throwing = await begin()
  await heard(throwing.turn.server)
  throwing.sink.text = () => expect.fail('The disk is full')
  throwing.turn.say('Hello')
  expect(await throwing.outcome).toMatchObject({ error: expect.stringContaining('The disk is full') })

  expect(await run().outcome).toEqual(COMPLETED)
  expect(codex.sent('thread/resume')).toMatchObject(
    [1, 2].map(() => ({ threadId: 'thread-1', excludeTurns: true })),
  )
})

test('a shared server that has gone silent is replaced for the next message', async () => {
  const { codex, open } = await startRig()
  const { run } = await open()
  await run().outcome
  const working = { ...codex.answers, 'config/read': () => ({}) }
  const silence = Promise.withResolvers<void>()
  codex.answers['thread/resume'] = () => {
    codex.answers['config/read'] = NEVER
    silence.resolve()
    return NEVER()
  }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  onTestFinished(() => void vi.useRealTimers())
  const { outcome } = run()
  await silence.promise
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await outcome).toMatchObject({ error: 'Local CLI check failed: Codex did not answer thread/resume' })

  const next = run()
  await vi.advanceTimersByTimeAsync(10_000)
  Object.assign(codex.answers, working)
  expect(await next.outcome).toEqual(COMPLETED)
  expect(codex.servers).toHaveLength(2)
})

test.each(['interrupt', 'dispose'] as const)('%s reaches a turn that Codex names only later', async (end) => {
  const { codex, open } = await startRig()
  await (await open()).run().outcome // keeps the server alive
  const { driver, run } = await open()
  const answer = Promise.withResolvers<object>()
  codex.answers['turn/start'] = ({ threadId }, server) => {
    fakeTurn(server, threadId, 'late').say('Early')
    return answer.promise
  }
  const { outcome, shown } = run()
  await expect.poll(() => codex.sent('turn/start')).toHaveLength(2)
  const ended = driver[end]()
  answer.resolve({ turn: { id: 'late' } })
  await ended

  expect(await outcome).toMatchObject({ status: 'aborted' })
  await expect.poll(() => codex.sent('turn/interrupt')).toMatchObject([{ turnId: 'late' }])
  expect(shown).toEqual(end === 'interrupt' ? [['text', 'message', 'Early']] : [])
})

test("a hook of the person's own is reported, and fails a turn whose message it refused", async () => {
  const onHook = vi.fn()
  const { open } = await startRig()
  const { begin } = await open({ onHook })
  const { turn, outcome } = await begin()
  const hook = { id: 'hook-1', eventName: 'userPromptSubmit' }
  turn.notify('hook/started', { run: hook })
  turn.notify('hook/completed', { run: { ...hook, status: 'blocked', entries: [{ text: 'No hares' }] } })
  turn.end()
  expect(await outcome).toEqual({
    status: 'failed',
    error: 'UserPromptSubmit operation blocked by hook:\nNo hares',
    resumable: true,
    inputAccepted: false,
    isFinal: true,
  })
  expect(onHook.mock.calls.map(([event, , phase]) => [event, phase])).toEqual([
    ['userPromptSubmit', 'start'],
    ['userPromptSubmit', 'end'],
  ])
})

test('a refused compaction reports its end and throws', async () => {
  const { codex, open } = await startRig()
  codex.answers['thread/compact/start'] = refuse('Nothing to compact')
  const { sink, signal, shown } = recordingSink()
  await expect((await open()).driver.compact(sink, signal)).rejects.toThrow('Nothing to compact')
  expect(shown).toEqual([
    ['compaction', 'start'],
    ['compaction', 'end', { error: 'Nothing to compact' }],
  ])
})

test('a turn that Codex begins is left alone, shown when taken, or absorbed by a message', async () => {
  const { open } = await startRig()
  const { driver, begin } = await open()
  const first = await begin()
  first.turn.end()
  await first.outcome
  const { server, threadId } = first.turn
  const ownTurn = (id: string) => {
    const turn = fakeTurn(server, threadId, id)
    turn.begin()
    turn.say(id)
    return { ...turn, call: turn.ask('item/tool/call', { tool: 'look', callId: id }) }
  }
  expect(await ownTurn('unseen').call).toEqual({ error: 'No matching turn is running' })

  const offered = vi.fn(() => true)
  driver.onAgentTurn(offered)
  const [taken, absorbed] = [ownTurn('taken'), ownTurn('absorbed')]
  await heard(server)
  expect([offered.mock.calls.length, driver.hasBackgroundWork()]).toEqual([1, true])
  const { sink, signal, shown } = recordingSink()
  const outcome = driver.runAgentTurn(false, sink, signal)
  expect(await taken.call).toMatchObject({ success: true })
  taken.end()
  expect([await outcome, shown, offered.mock.calls.length]).toEqual([
    COMPLETED,
    [['text', 'message', 'taken']],
    2,
  ])

  const message = await begin()
  expect(await absorbed.call).toMatchObject({ success: true })
  absorbed.end()
  absorbed.say('too late')
  message.turn.say('reply')
  message.turn.end()
  await message.outcome
  expect(message.shown.map(([, , text]) => text)).toEqual(['absorbed', 'reply'])
  expect(driver.agentTurnPending()).toBe(false)
})

test('tokens are counted once, and not those from before a resume', async () => {
  const { codex, open } = await startRig()
  const tokens = (inputTokens: number, cachedInputTokens: number, outputTokens: number) => ({
    inputTokens,
    cachedInputTokens,
    outputTokens,
  })
  const resume = codex.answers['thread/resume']!
  codex.answers['thread/resume'] = (params, server) => {
    server.notify('thread/tokenUsage/updated', {
      threadId: 'old',
      tokenUsage: { total: tokens(1000, 0, 200) },
    })
    return resume(params, server)
  }
  const { turn, sink, outcome } = await (await open({ resume: 'old' })).begin()
  const report = (last: object, total: object) =>
    turn.notify('thread/tokenUsage/updated', { tokenUsage: { last, total, modelContextWindow: 9000 } })
  report(tokens(400, 100, 50), tokens(1500, 100, 260))
  report(tokens(400, 100, 50), tokens(1500, 100, 260))
  report(tokens(600, 500, 40), tokens(600, 500, 300)) // a total that shrinks is only the new base
  turn.end()
  await outcome

  expect(sink.spent.mock.calls).toEqual([[{ input: 400, output: 60, cacheRead: 100, cacheWrite: 0 }]])
  expect(sink.usage.mock.lastCall).toEqual([
    { input: 100, output: 40, cacheRead: 500, cacheWrite: 0 },
    9000,
    640,
    { tokensPerSecond: expect.any(Number), cacheHitPercent: 60 },
  ])
})
