import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { SessionManager } from '@earendil-works/pi-coding-agent'
import Type from 'typebox'
import { expect, onTestFinished, test } from 'vitest'
import { installFakeCli, type CliBehaviour } from '../../../tests/outside-agents/fake-cli.ts'
import { isProcessRunning } from '../../../tests/support/processes.ts'
import { folderWith } from '../../../tests/support/temporary-folder.ts'
import { setPluginAgentDefinitions } from '../definitions.ts'
import { DRIVERS } from '../drivers.ts'
import type { DriverContext, NativeDriver } from '../session/driver.ts'
import { AgentRuntimeService } from './index.ts'
import { signInCommand } from './sign-in-command.ts'

const CLAUDE = 'claude-code-cli'
const CODEX = 'codex-cli'
const QUESTION = { runtime: CLAUDE, model: 'sonnet', instructions: 'Be brief.', prompt: 'Name it' }
const PING = {
  name: 'ping',
  label: 'Ping',
  description: 'Answers.',
  parameters: Type.Object({}),
  execute: async () => ({ content: [{ type: 'text' as const, text: 'pong' }], details: undefined }),
}

type Turn = (
  context: DriverContext,
  ...turn: Parameters<NativeDriver['runTurn']>
) => ReturnType<NativeDriver['runTurn']>

interface Setup {
  tool?: CliBehaviour
  turn?: Turn
  files?: Record<string, string>
}

/** The service with fake tools for its probes, and a driver that runs `turn`. */
async function start({ tool, turn = async () => ({ status: 'completed' }), files = {} }: Setup = {}) {
  const folder = await folderWith(files)
  const [codex, claude] = [
    await installFakeCli(join(folder, 'bin/codex'), tool),
    await installFakeCli(join(folder, 'bin/claude'), tool),
  ]
  const drivers: { context: DriverContext; events: string[] }[] = []
  const createDriver = (context: DriverContext): NativeDriver => {
    const events: string[] = []
    const disposed = Promise.withResolvers<{ status: 'aborted' }>()
    drivers.push({ context, events })
    return {
      warm: async () => void events.push('warm'),
      runTurn: (...input) => (events.push('turn'), Promise.race([turn(context, ...input), disposed.promise])),
      interrupt: async () => void events.push('interrupt'),
      dispose: async () => (events.push('dispose'), disposed.resolve({ status: 'aborted' })),
    }
  }
  const service = new AgentRuntimeService({
    dataDirectory: folder,
    bridgeUrl: () => 'http://127.0.0.1:1',
    host: {
      home: folder,
      platform: 'linux',
      environment: { BRIVALTO_AGENT_PATH: join(folder, 'bin'), CLAUDE_CODE_OAUTH_TOKEN: 'made-up' },
    },
    drivers: {
      ...DRIVERS,
      claudeCode: createDriver,
      acp: createDriver,
      acpModels: async () => ({ models: [], signedOut: true }),
    },
    onLimitsReported() {},
    warn: console.warn,
  })
  onTestFinished(() => service.close())
  await service.load()
  return {
    service,
    folder,
    codex,
    claude,
    drivers,
    enable: (id: string) => service.settings.update(id, { enabled: true }),
  }
}

test('an agent that is off is probed once for all callers, and never asked for its models', async () => {
  const { service, codex } = await start({ tool: { status: 'Not logged in' } })
  const [status] = await Promise.all([service.status(CODEX), service.status(CODEX), service.models()])
  await service.status(CODEX)
  expect(status).toMatchObject({
    installed: true,
    version: '2.5.0',
    binarySource: 'path',
    diagnostics: [{ code: 'signed-out', command: `env -u CODEX_HOME '${codex.path}' login` }],
  })
  expect(
    codex
      .calls()
      .map(({ call }) => call)
      .toSorted(),
  ).toEqual(['--version', 'login status'])
})

test('a failed catalog is remembered until the executable changes', async () => {
  const { service, codex, enable } = await start({ tool: { answers: { initialize: null } } })
  await enable(CODEX)
  expect(await service.models({}, { background: true })).toEqual({ models: [], loading: [CODEX] })
  expect((await service.status(CODEX)).diagnostics).toMatchObject([{ code: 'runtime-incompatible' }])
  expect(await service.offeredModels(CODEX)).toBeUndefined()
  expect(await service.models({}, { background: true })).toEqual({ models: [], loading: [] })
  expect(codex.calls('app-server')).toHaveLength(1)

  await installFakeCli(codex.path)
  expect(await service.model(CODEX, 'sol')).toMatchObject({ standalone: true })
  expect(service.cachedModel(CODEX, 'sol', 'removed-account')).toMatchObject({ id: 'sol' })
  expect([(await service.status(CODEX)).diagnostics, await readdir(join(service.root, 'probes'))]).toEqual([
    [],
    [],
  ])
})

test('a status starts over when its account is invalidated meanwhile', async () => {
  const { service, folder } = await start()
  const other = await installFakeCli(join(folder, 'other/codex'), { version: '9.0.0' })
  const early = service.status(CODEX)
  void service.settings.update(CODEX, { binaryPath: other.path })
  service.forget(CODEX)
  expect(await early).toMatchObject({ version: '9.0.0', binarySource: 'manual' })
})

test("an older limits file loses the System defaults' reports", async () => {
  const limits = [{ id: 'a', usedPercent: 5 }]
  const file = { [CODEX]: limits, 'opencode-cli': [...limits, { id: 1 }] }
  const { service } = await start({ files: { 'agent-runtimes/limits.json': JSON.stringify(file) } })
  expect([service.cachedLimits(CODEX), service.cachedLimits('opencode-cli')]).toEqual([undefined, limits])
})

test("a plugin's agent counts once its update has ended, and runs sealed only if it says how", async () => {
  const { service, codex, drivers, enable } = await start()
  const id = 'agent.acme.tools.coder'
  const coder = {
    id,
    name: 'Coder',
    binaries: ['codex'],
    versionArgs: ['--version'],
    acp: { plugin: 'acme/tools', args: ['acp', 'a b', ''] },
  }
  onTestFinished(() => void setPluginAgentDefinitions([]))
  service.pluginAgentsChanging(enable(id).then(() => setPluginAgentDefinitions([coder])))
  expect((await service.statuses()).at(-1)).toMatchObject({
    launch: 'codex acp "a b" ""',
    auth: { status: 'signed-out' },
    diagnostics: [{ code: 'signed-out', command: `'${codex.path}'` }],
  })
  await expect(service.run({ ...QUESTION, runtime: id })).rejects.toThrow(
    'Coder can only be used in conversations',
  )

  setPluginAgentDefinitions([{ ...coder, acp: { ...coder.acp, sealed: { args: [], env: { BARE: '1' } } } }])
  await service.run({ ...QUESTION, runtime: id, tools: [PING] })
  expect(drivers[0]!.context.env.BARE).toBe('1')
})

test('a second sign-in stops the first, and one without an address answers with the command', async () => {
  const { service, codex } = await start({
    tool: { answers: { 'account/login/start': { authUrl: 'https://a.test/1' } } },
  })
  expect(
    await Promise.all(
      [service.login(CODEX), service.login(CODEX)].map((login) => login.catch(() => 'replaced')),
    ),
  ).toContainEqual({ url: 'https://a.test/1' })
  expect(codex.calls('app-server').filter(({ pid }) => isProcessRunning(pid))).toHaveLength(1)
  expect(await service.login(CLAUDE)).toEqual({
    command: expect.stringMatching(/^env -u CLAUDE_CONFIG_DIR .* auth login$/),
  })
  await service.close()
  expect(codex.calls('app-server').filter(({ pid }) => isProcessRunning(pid))).toEqual([])
})

test.each([
  ['linux', String.raw`CODEX_HOME='/jo'\''s' '/bin/codex' login`],
  ['win32', "$env:CODEX_HOME = '/jo''s'; & '/bin/codex' login"],
] as const)('the sign-in command is quoted for %s', (platform, command) => {
  expect(signInCommand(CODEX, '/bin/codex', { CODEX_HOME: "/jo's" }, platform)).toBe(command)
})

test('a managed account is out of use while it is removed, and stays whole when its agent is busy', async () => {
  const { service, claude } = await start()
  const { id, configDirectory } = await service.profiles.addAccountProfile(CLAUDE, 'Work')
  const remove = (release: () => Promise<void>) => service.profiles.removeAccountProfile(CLAUDE, id, release)
  await expect(remove(() => Promise.reject(new Error('Busy')))).rejects.toThrow('Busy')
  await service.update(CLAUDE, { defaultProfileId: id })

  await remove(() =>
    expect(service.status(CLAUDE, false, id)).rejects.toThrow('Account configuration is being changed'),
  )
  const { env } = claude.calls('auth logout')[0]!
  expect([env.CLAUDE_CONFIG_DIR, env.CLAUDE_CODE_OAUTH_TOKEN]).toEqual([configDirectory, undefined])
  expect([existsSync(configDirectory!), service.settings.get(CLAUDE).defaultProfileId]).toEqual([
    false,
    'system',
  ])
})

test('a sealed turn gives its last text and summed tokens, and nobody is asked', async () => {
  const spent = { input: 1, output: 2, cacheRead: 3, cacheWrite: 4 }
  const { service, drivers, enable } = await start({
    async turn(_context, _input, sink) {
      sink.nativeSession('kept')
      sink.text('a', 'Thinking aloud')
      sink.text('b', await sink.requestApproval({ kind: 'command', tool: 'bash' }))
      sink.textDone('b', 'Fox Run')
      sink.textDone('c', '')
      sink.spent(spent)
      sink.spent(spent)
      sink.limits?.([{ id: 'week', usedPercent: 40 }])
      return { status: 'completed' }
    },
  })
  await expect(service.run(QUESTION)).rejects.toThrow('Claude Code is turned off.')
  await enable(CLAUDE)
  const heard: string[] = []
  expect(
    await service.run({ ...QUESTION, resume: 'kept', keepSession: true, onText: (text) => heard.push(text) }),
  ).toEqual({
    text: 'Fox Run',
    usage: { input: 2, output: 4, cacheRead: 6, cacheWrite: 8 },
    stopReason: 'stop',
    nativeSession: 'kept',
  })
  expect(heard).toEqual(['Thinking aloud', 'deny', 'Fox Run'])
  expect(drivers).toMatchObject([
    {
      context: {
        instructions: 'Be brief.',
        sealed: { ephemeral: false },
        env: { CLAUDE_CODE_ENTRYPOINT: 'brivalto' },
      },
      events: ['turn', 'dispose'],
    },
  ])
  await service.close()
  expect(await readFile(join(service.root, 'limits.json'), 'utf8')).toBe(
    '{"version":2,"limits":{"claude-code-cli":[{"id":"week","usedPercent":40}]}}\n',
  )
})

test('plain answers take an agent that was started ahead; three are kept, until the settings change', async () => {
  const { service, drivers, enable } = await start()
  await enable(CLAUDE)
  const withEvents = (text: string) =>
    drivers
      .filter(({ events }) => events.join() === text)
      .map(({ context }) => context.model)
      .toSorted()
  for (const model of ['a', 'a', 'b', 'c', 'd']) await service.run({ ...QUESTION, model })
  await expect
    .poll(() => [withEvents('warm,turn,dispose'), withEvents('warm')])
    .toEqual([['a'], ['b', 'c', 'd']])
  await service.update(CLAUDE, { autoContinue: false })
  await expect.poll(() => readdir(join(service.root, 'sessions'))).toEqual([])
})

test('a cancelled sealed turn whose agent ignores the interrupt loses its process', async () => {
  const cancel = new AbortController()
  const { service, drivers, enable } = await start({
    turn: () => new Promise(() => queueMicrotask(() => cancel.abort())),
  })
  await enable(CLAUDE)
  expect(await service.run({ ...QUESTION, tools: [PING], signal: cancel.signal })).toEqual({
    text: '',
    stopReason: 'aborted',
  })
  expect(drivers[0]!.events.slice(0, 3)).toEqual(['turn', 'interrupt', 'dispose'])
})

test("a session's token calls tools only during a turn, and goes with the session and its folder", async () => {
  let token = ''
  let isActive = true
  const { service, folder, drivers, enable } = await start({
    async turn(context) {
      ;({ token } = context.httpBridge({
        signal: new AbortController().signal,
        active: () => isActive,
        observe() {},
      }))
      return { status: 'completed' }
    },
  })
  await enable(CLAUDE)
  const request = {
    ...QUESTION,
    workspacePath: folder,
    sessionManager: SessionManager.inMemory(folder),
    tools: [PING],
    skillDirectories: [],
    requestUserInput: async () => ({ answers: [], cancelled: true }),
    requestApproval: async () => 'deny' as const,
    snapshotBeforeMessage: async () => 'a'.repeat(40),
    turnNotice: async () => undefined,
    skills: () => [],
    projectSkills: [],
    toolHooks: { before: async () => {}, after() {} },
  }
  const session = await service.createSession(request)
  await session.prompt('Make it jump')
  const ask = (body: unknown, given = token) => service.bridges.handleBridgeRequest(`bearer  ${given}`, body)
  const call = { id: 1, method: 'tools/call', params: { name: 'ping' } }
  expect(await ask(call)).toMatchObject({ status: 200, body: { result: { content: [{ text: 'pong' }] } } })
  expect([
    await ask([{ method: 'notifications/initialized' }, null]),
    (await ask(call, 'x'.repeat(43))).status,
  ]).toEqual([{ status: 202 }, 401])
  isActive = false
  expect((await ask([call, { id: 2, method: 'tools/list' }])).body).toMatchObject([
    { error: { code: -32001 } },
    { result: { tools: [{ name: 'ping' }] } },
  ])

  await session.dispose()
  await expect.poll(() => existsSync(drivers[0]!.context.privateDirectory)).toBe(false)
  expect((await ask(call)).status).toBe(401)

  // The agent looks for the files of its Skills where they were.
  const sessionManager = SessionManager.inMemory(folder)
  for (const next of [request, { ...request, sessionManager }])
    await (await service.createSession(next)).prompt('Go on')
  const [before, again, other] = drivers.map(({ context }) => context.privateDirectory)
  expect(again).toBe(before)
  expect(existsSync(again!)).toBe(true)
  expect(other).not.toBe(before)
})
