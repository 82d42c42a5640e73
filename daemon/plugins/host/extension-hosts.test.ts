/*
 * Tests extension hosts with real child processes. `setUp` writes a small plugin to a temporary
 * folder whose tool evaluates the code it receives, so each test can make the plugin return,
 * throw, hang or exit as it needs. `run` makes a call, `begin` waits until the code is under way,
 * and `outcomeOf` turns a failure into text that can be compared. Short time limits and graces
 * bring on timeouts and kills quickly, while long ones show that a host answered by itself.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { HostPlugin } from '#shared/plugins/host/extension-host-protocol.ts'
import { isProcessRunning } from '../../../tests/support/processes.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { hostExecArgv } from './extension-host/host-child.ts'
import type { HostCall } from './extension-host/index.ts'
import { ExtensionHosts, type ExtensionHostsOptions } from './extension-hosts.ts'

/** Its tool runs the code that it is given, with `context`, `call` and `fs` at hand. */
const EVALUATOR = `import fs from 'node:fs'
export function activate(context) {
  context.registerTool('run', (code, call) => eval('(async () => {' + code + '})()'))
  context.onDispose(() => globalThis.onDispose?.())
}`
/**
 * Reports progress first, so `begin` can tell that it runs. The 1 that it returns after the abort
 * must not replace the failure with which the call was given up.
 */
const UNTIL_CANCELLED = `call.progress('running'); await new Promise((end) => call.signal.onabort = end); return 1`

/**
 * Gives each test its own folder, which serves as scope, project and plugin root at once.
 */
async function setUp(options: Partial<ExtensionHostsOptions> = {}, source = EVALUATOR) {
  const root = await temporaryFolder()
  await writeFile(join(root, 'main.js'), source)
  const log: string[] = []
  const hosts = new ExtensionHosts({
    environment: { BRIVALTO_TOKEN: 'private', KEPT: 'yes' },
    onLog: (_, { level, source, text }) => log.push(`${level} ${source}: ${text}`),
    ...options,
  })
  // Registered with the test, so the hosts are ended after a failed expectation too.
  onTestFinished(() => hosts.dispose())
  const plugin: HostPlugin = {
    id: 'acme/kit',
    version: '1.0.0',
    root,
    entry: './main.js',
    dataFolder: root,
    configuration: {},
    tools: ['run'],
    commands: [],
    projectTypes: ['world'],
    hooks: [],
    game: true,
    models: true,
    panels: true,
    sessions: false,
  }
  // `call` is spread last, so a test can override the plugin, the time limit or the signal.
  const run = (input: unknown, call: Partial<HostCall> = {}) =>
    hosts.invoke({ scope: root, project: root, plugin, tool: 'run', input, ...call })
  /** Resolves once the code has reported progress. */
  async function begin(code: string, call: Partial<HostCall> = {}) {
    const running = Promise.withResolvers<unknown>()
    // The failure is caught before the wait below, so a call that fails early causes no unhandled
    // rejection. Code that reports no progress would leave `begin` waiting.
    const outcome = outcomeOf(run(code, { ...call, onProgress: running.resolve }))
    await running.promise
    return { outcome }
  }
  return { hosts, root, plugin, log, run, begin }
}

/**
 * A value passes through unchanged; an error becomes its code and message, such as `failed: No
 * engine`.
 */
function outcomeOf(call: Promise<unknown>) {
  return call.catch(({ code, message }) => `${code}: ${message}`)
}

test('one host answers every call, whatever the plugin returns, throws or writes', async () => {
  const { hosts, root, run } = await setUp()
  // Two cases sit on a limit. 2 ** 23 - 1 characters plus two quotes make 8,388,609 bytes of JSON,
  // one more than 8 MB. An error text of 3000 characters comes back as 1999 and an ellipsis, 2000
  // in all.
  const cases: [code: string, outcome: unknown][] = [
    ['', undefined],
    ['return "a\u2028b"', 'a\u2028b'],
    ['return [process.env.BRIVALTO_TOKEN, process.env.KEPT, context.project.folder]', [null, 'yes', root]],
    ['return "x".repeat(2 ** 23 - 1)', 'failed: The result is 9 MB; results are limited to 8 MB'],
    ['return 1n', 'failed: Do not know how to serialize a BigInt'],
    ['throw "x".repeat(3000)', `failed: ${'x'.repeat(1999)}…`],
    ['throw Object.create(null)', 'failed: Plugin error'],
    ['throw new RangeError()', 'failed: RangeError'],
    [
      'context.registerTool("constructor", () => {})',
      'failed: acme/kit does not declare a tool named constructor',
    ],
    ['context.registerTool("run", () => {})', 'failed: The tool run is already registered'],
    ['context.registerProjectType("world", { fly() {} })', 'failed: fly is not a project type hook'],
    [
      'await context.panels.open("map", { state: "x".repeat(2e4) })',
      "failed: a panel's state is at most 16,000 characters of JSON",
    ],
    ['await context.browser.open("https://example.com")', 'failed: Browser access is unavailable here'],
    ['await context.models.list()', 'failed: AI models are unavailable here'],
    ['await context.game.open()', "failed: acme/kit can't play the game here"],
    [
      'await context.nativeSessions.start({ executable: " ", args: [] })',
      'failed: Invalid native engine start options',
    ],
    ['await context.nativeSessions.start({ executable: "/none", args: [] })', 'failed: spawn /none ENOENT'],
    [
      'for (const junk of [null, 7, { type: "constructor", id: 1 }, { type: "ready", protocol: 4 }]) process.send(junk)',
      undefined,
    ],
    ['fs.writeSync(4, "{junk}\\n\\xff\\n"); return 1', 1],
  ]
  // The cases run one after another in the same host, so each one also shows that those before it
  // did no lasting harm.
  for (const [code, outcome] of cases) expect(await outcomeOf(run(code)), code).toEqual(outcome)
  // Here the input can't be serialized, so the call fails while it is being sent. Only the start
  // is compared, as the rest is the runtime's own wording.
  expect(await outcomeOf(run(1n))).toMatch(/^failed: The request could not be sent to the extension host: /)
  // Still the first generation: none of the cases made the host end and start again.
  expect(hosts.generation(root)).toBe(1)
  expect(await hosts.status()).toMatchObject([{ pending: 0, stats: { plugins: ['acme/kit'] } }])
})

test("console output goes to the plugin's log, progress is thinned, and a flood of output keeps 50 lines", async () => {
  const { hosts, root, run, log } = await setUp()
  const onProgress = vi.fn()
  // The frozen clock makes the thinning predictable: the three reports come at the same moment,
  // and the middle one is dropped. The flood goes straight to standard output, not through the
  // console.
  await run(
    `await new Promise((done) => setTimeout(() => done(console.warn('%d rooms', 3))))
    performance.now = () => 0
    call.progress('one'); call.progress('two', { url: 'http://example.com' }); call.progress('three', { url: 'https://example.com' })
    process.stdout.write('x'.repeat(1e6) + '\\n'.repeat(1e5) + 'line\\n'.repeat(1e5) + 'last\\n')`,
    { onProgress },
  )
  // The flood isn't here: raw output belongs to the host's log, which is checked below.
  expect(log).toEqual(['warn native: 3 rooms'])
  expect(onProgress.mock.calls).toEqual([
    ['one', undefined],
    ['three', 'https://example.com'],
  ])
  // Polled, since the output may arrive after the call's answer. 49 lines and the last one make
  // the 50 that are kept.
  await expect.poll(() => hosts.log(root)).toEqual([...Array(49).fill('line'), 'last'])
})

test("an error that nothing catches ends the host and stands in the plugin's log", async () => {
  const { hosts, run, log } = await setUp()
  // The call itself succeeds; the rejection comes 10 ms later, when no call is left to carry it.
  await run('setTimeout(() => Promise.reject(new Error("No level")), 10)')
  await expect.poll(() => hosts.scopes()).toEqual([])
  expect(log).toEqual([expect.stringMatching(/^error native: Uncaught Error: No level\n +at .*main\.js/)])
})

test.each([
  { source: 'export const other = 1', failure: 'Plugin entry does not export activate()' },
  { source: 'export function activate() { throw new Error("No engine") }', failure: 'No engine' },
  { entry: '../main.js', failure: 'Plugin entry must be inside the plugin' },
])('an activation fails with "$failure"', async ({ source, entry = './main.js', failure }) => {
  // A row without `source` passes undefined, so `setUp` falls back to the evaluator and just the
  // entry is wrong.
  const { run, plugin, log } = await setUp({}, source)
  expect(await outcomeOf(run('', { plugin: { ...plugin, entry } }))).toBe(`failed: ${failure}`)
  expect(log).toEqual([`error call: Tool run failed: ${failure}`])
})

test.each([
  {
    program: `fs.writeSync(4, '{"type":"ready","protocol":4}\\n')`,
    failure: 'failed: Extension host protocol mismatch',
  },
  { program: '', activationTimeoutMs: 50, failure: 'failed: Extension host did not start' },
  { program: 'process.exit(3)', failure: 'crashed: Extension host exited (3)' },
])('a start fails with "$failure"', async ({ program, failure, activationTimeoutMs = 15_000 }) => {
  const hostEntry = join(await temporaryFolder(), 'host.mjs')
  // Stands in for the real host program. The interval keeps the process running, so that a
  // mismatch or a silent start is what fails, not an early exit.
  await writeFile(hostEntry, `import fs from 'node:fs'; ${program}; setInterval(() => {}, 1000)`)
  // These programs ignore a shutdown request, and the short grace keeps the stop from taking long.
  const { run } = await setUp({ hostEntry, activationTimeoutMs, cancelGraceMs: 10 })
  expect(await outcomeOf(run(''))).toBe(failure)
})

test('a call that is given up keeps that failure, and a host that answers the cancel goes on', async () => {
  // The grace is far longer than the test should take, so the outcomes below must come from the
  // host's answers to the cancels and not from a kill.
  const { hosts, root, run, begin, log } = await setUp({ cancelGraceMs: 20_000 })
  expect(await outcomeOf(run(UNTIL_CANCELLED, { timeoutMs: 20 }))).toBe(
    'timeout: Plugin call timed out after 20 ms',
  )

  const controller = new AbortController()
  const cancelled = await begin(UNTIL_CANCELLED, { signal: controller.signal })
  controller.abort()
  expect(await cancelled.outcome).toBe('cancelled: Plugin call cancelled')

  const turnedOff = await begin(UNTIL_CANCELLED)
  await hosts.deactivate(root, 'acme/kit')
  expect(await turnedOff.outcome).toBe('cancelled: acme/kit was turned off')
  // The host is still the first one and has no active plugin, yet it counts as an importer,
  // because a process keeps a module after the plugin is unloaded.
  expect([hosts.generation(root), hosts.active(root).size, hosts.importers('acme/kit')]).toEqual([
    1,
    0,
    [root],
  ])
  // The timeout is logged; the two cancelled calls leave no entry.
  expect(log).toEqual(['error call: Tool run failed: Plugin call timed out after 20 ms'])
})

test('a host that hangs is killed, and only the plugin that hung is blamed', async () => {
  // With a limit of 1, a single crash that is blamed on a plugin quarantines it.
  const { hosts, root, plugin, begin } = await setUp({ cancelGraceMs: 20, crashLimit: 1 })
  const other = await begin(UNTIL_CANCELLED, { plugin: { ...plugin, id: 'acme/other' } })
  // The endless loop keeps the process from answering a cancel, so the grace of 20 ms runs out and
  // the host is killed.
  const hung = await begin('call.progress("running"); for (;;);')
  await hosts.deactivate(root, 'acme/kit')
  // The call keeps the failure it was given up with, although the crash is what ended it. The
  // other plugin's call wasn't given up, so it reports the crash.
  expect(await hung.outcome).toBe('cancelled: acme/kit was turned off')
  expect(await other.outcome).toMatch(/^crashed: Extension host exited/)
  expect([hosts.quarantined('acme/kit'), hosts.quarantined('acme/other')]).toEqual([true, false])
})

test('a host that closes its channel and spins is ended', async () => {
  const { run } = await setUp({ cancelGraceMs: 20 })
  // The loop leaves the process no chance to notice the closed channel and exit by itself.
  expect(await outcomeOf(run('fs.closeSync(4); for (;;);'))).toMatch(/^crashed: Extension host exited/)
})

test('a plugin that exits while it is deactivated has let go', async () => {
  const { hosts, root, run } = await setUp()
  // The evaluator calls this global function when it is disposed of, so the process exits in the
  // middle of the deactivation.
  await run('globalThis.onDispose = () => process.exit(1)')
  // Must resolve: `#unload` ignores a failed deactivation once the host is gone.
  await hosts.deactivate(root, 'acme/kit')
  expect(hosts.scopes()).toEqual([])
})

test("a new version waits for the old one's calls", async () => {
  const { hosts, root, plugin, run, begin } = await setUp()
  // Holds back the models' answer, which keeps the old version's call open for as long as the test
  // needs.
  const answer = Promise.withResolvers<string>()
  hosts.serveModels({ handle: () => answer.promise })
  const old = await begin('call.progress("running"); return await context.models.list() + context.version')
  // Not awaited, because the new version can't load until the old call has ended.
  const next = run('return context.version', { plugin: { ...plugin, version: '2.0.0' } })
  // The wanted version is listed already, while `loaded: false` shows that the process still has
  // the old one.
  expect(hosts.active(root).get('acme/kit')).toEqual({ version: '2.0.0', root, loaded: false })
  answer.resolve('still ')
  expect([await old.outcome, await next]).toEqual(['still 1.0.0', '2.0.0'])
})

test("the service answers a plugin's requests, within limits, and lets go of them with the plugin", async () => {
  const { hosts, root, run } = await setUp()
  const asked: unknown[] = []
  const reasons: string[] = []
  // Resolves on an abort instead of rejecting, like a service that finishes its work anyway, and
  // records the reason for the comparison at the end.
  const untilAborted = (signal: AbortSignal) =>
    new Promise((resolve) =>
      signal.addEventListener('abort', () => resolve(reasons.push(signal.reason.message))),
    )
  const release = vi.fn()
  // With its two quotes, the JSON is larger than 8 MB.
  hosts.serveModels({ handle: async () => 'x'.repeat(2 ** 23) })
  hosts.serveBrowser((_folder, _plugin, _request, signal) => untilAborted(signal))
  hosts.serveGame({
    release,
    async handle(_, request, signal) {
      asked.push(request)
      if (request.path === 'slow') await untilAborted(signal)
      return { sessionId: request.path }
    },
  })

  expect(await outcomeOf(run('await context.models.list()'))).toBe("failed: The model's answer is too large")
  // Opens one game normally and gives up on a second while it is still opening.
  await run(`
    await (await context.game.open({ path: 'fast', networkControl: 1 })).setOnline(false)
    const controller = new AbortController()
    const opening = context.game.open({ path: 'slow', signal: controller.signal })
    controller.abort()
    await opening.catch(() => {})`)
  // The last entry is the point: the slow session was opened after the plugin had given up, so its
  // late answer is still delivered and the session gets closed.
  await expect
    .poll(() => asked)
    .toEqual([
      { operation: 'open', path: 'fast' },
      { operation: 'network', session: 'fast', online: false },
      { operation: 'open', path: 'slow' },
      { operation: 'close', session: 'slow' },
    ])

  // 64 requests stay open and the 65th is refused. As the others don't settle, that refusal
  // decides the race.
  const flood = 'await Promise.race(Array.from({ length: 65 }, () => context.panels.open("map")))'
  expect(await outcomeOf(run(flood))).toBe('failed: Too many panel requests')
  await hosts.deactivate(root, 'acme/kit')
  // The 64 reasons are those of `withdraw`, not the "stopped" of `release`, so the requests were
  // withdrawn before the plugin was released.
  expect(reasons).toEqual([
    'The plugin gave up on its game request',
    ...Array(64).fill('Browser request cancelled'),
  ])
  // One release, which names the plugin and so leaves other plugins' games alone.
  expect(release.mock.calls).toEqual([[{ scope: root, generation: 1, plugin: 'acme/kit' }]])
})

test('an engine keeps its host awake and its project and the application from closing', async () => {
  const { hosts, root, run } = await setUp({ idleMs: 500 })
  const { editors } = hosts
  // Returns the id of the host's process, not the engine's, so the test can watch the host end.
  const start = `globalThis.engine = await context.nativeSessions.start({ executable: process.execPath, args: ['-e', 'setInterval(() => {}, 1000)'], label: '' }); return process.pid`

  const pid = (await run(start)) as number
  expect(await outcomeOf(run(start))).toBe('failed: A native engine is already running for this plugin')
  expect(editors.prepareShutdown()).toBe('A native engine')
  await expect(editors.guardRemoval(join(root, '..'))).rejects.toMatchObject({ editor: 'A native engine' })
  // The root without its last character is a prefix of the text but not a parent folder, so its
  // removal isn't blocked.
  await editors.guardRemoval(root.slice(0, -1))

  await run('await engine.stop()')
  // With the engine gone, nothing keeps the host awake, and it ends after its 500 ms of idling.
  await expect.poll(() => isProcessRunning(pid)).toBe(false)
  // Undefined means that nothing stands in the way. From here until `cancelShutdown`, new engines
  // are refused.
  expect(editors.prepareShutdown()).toBeUndefined()
  expect(await outcomeOf(run(start))).toBe('failed: The project is closing')
  editors.cancelShutdown()
  await run(start)
  await hosts.dispose()
  // Disposing of the hosts has ended the engine started just before, so it no longer blocks a
  // shutdown.
  expect(editors.prepareShutdown()).toBeUndefined()
  expect(await outcomeOf(run(''))).toBe('failed: Extension hosts are shut down')
})

test("a host gets the service's flags, but none for watching, debugging or the heap", () => {
  const own = [
    '--import',
    './loader.js',
    '--watch-path',
    'daemon',
    '--inspect=9229',
    '--max-old-space-size=64',
  ]
  // `--watch-path` takes its value from the next argument, so `daemon` goes with it. The service's
  // own heap limit of 64 gives way to the 1024 passed in.
  expect(hostExecArgv(own, 1024)).toEqual(['--import', './loader.js', '--max-old-space-size=1024'])
})
