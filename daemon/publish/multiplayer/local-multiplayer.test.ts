/*
 * Runs `LocalMultiplayerRuntime` and the inspection of game rules on real rules files in temporary
 * folders. The helpers write the source of turn-based or realtime rules, and the tables pass it,
 * or the name of other rules, to `configure`. The tests cover the deployments this gives, their
 * return in a second runtime, refusals, limits on what rules may do, and the choice of port.
 */
import { readdir } from 'node:fs/promises'
import { createServer } from 'node:http'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { inspectGameRules } from '../../../packages/multiplayer-server/src/rules/index.ts'
import { writeFiles } from '../../../tests/multiplayer/guide-examples.ts'
import { startRuntime } from '../../../tests/multiplayer/players.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { closeServer, listen } from '../../core/http/loopback.ts'
import { LocalMultiplayerRuntime } from './local-multiplayer.ts'

/** In a game that doesn't have the SDK yet, and whose package.json would make its files CommonJS. */
async function rulesFile(code: string) {
  const folder = await temporaryFolder()
  // The imported `define-game.js` isn't written, so loading has to supply it. The enum needs real
  // compilation, since removing types alone wouldn't give it a value. `code` begins on the third
  // line, which is why errors below name `server/rules.ts:3`.
  await writeFiles(folder, {
    'package.json': '{"type":"commonjs"}',
    'src/tuning.ts': 'export enum Tick { Fast = 40 }',
    'server/rules.ts': `import { defineGame, defineRealtimeGame } from '../src/brivalto/define-game.js'
      import { Tick } from '../src/tuning'
      ${code}`,
  })
  return join(folder, 'server/rules.ts')
}

const turns = (min: number, max: number) =>
  `export default defineGame({ players: { min: ${min}, max: ${max} }, setup() {}, commands: {} })`
/**
 * `more` adds members to the definition. A `playerView` there means that players see different
 * things, which rules out lockstep.
 */
const realtime = (more = '') =>
  `export default defineRealtimeGame({ players: { min: 1, max: 3 }, tickMs: Tick.Fast, setup() {}, step() {}, ${more} })`

// The id is made of who runs the rules, the tick where there is one, the seats and the room
// policy. Seats default to 4, moved into the range that both the rules and local rooms allow:
// `turns(5, 12)` is cut to 5 to 8 and gives 5, while `realtime()` allows at most 3 and gives 3.
// Only `roam` is drop-in unless asked otherwise.
test.each([
  { asked: 'gomoku', id: 'local-gomoku-2p-v1', has: { mode: 'turn-based', reconnectSeconds: 120 } },
  { asked: 'roam', id: 'local-roam-4p-dropin-v1', has: { roomPolicy: 'drop-in', reconnectSeconds: 15 } },
  {
    asked: 'roam',
    options: { dropIn: false },
    id: 'local-roam-4p-v1',
    has: { roomPolicy: 'invite-or-public' },
  },
  { asked: 'owner', id: 'local-owner-100ms-4p-v1', has: { tickMs: 100 } },
  {
    asked: 'owner',
    options: { tickMs: 50, maxClients: 8 },
    id: 'local-owner-50ms-8p-v1',
    has: { tickMs: 50 },
  },
  { rules: turns(5, 12), id: 'local-host-turn-based-5p-v1', has: { adapterId: 'host' } },
  { rules: realtime(), id: 'local-lockstep-40ms-3p-v1', has: { adapterId: 'lockstep', tickMs: 40 } },
  {
    rules: realtime(),
    options: { lockstep: false },
    id: 'local-host-realtime-3p-v1',
    has: { adapterId: 'host' },
  },
  { rules: realtime('playerView() {}'), id: 'local-host-realtime-3p-v1', has: { adapterId: 'host' } },
])(
  '$id is registered, and comes back after a restart',
  async ({ asked = 'custom', options, rules, id, has }) => {
    const file = rules && (await rulesFile(rules))
    const deployment = await startRuntime().configure('game', asked, options, file)
    expect(deployment).toMatchObject({ deploymentId: id, ...has })
    // `toMatchObject` ignores extra keys, so a tick on a deployment that should have none would go
    // unnoticed without this.
    expect('tickMs' in deployment).toBe('tickMs' in has)

    // A second runtime knows nothing of the first, as after a restart. Its address may differ, so
    // the expected deployment takes the new one.
    const next = startRuntime()
    const serverUrl = await next.ensureService()
    expect(await next.restore('game', deployment, file)).toEqual({ ...deployment, serverUrl })
    // Asks the service itself, since `restore` could return a deployment without having registered
    // it.
    const registered = await fetch(`${serverUrl}/v1/games/game/deployments/${id}`)
    expect(await registered.json()).toEqual({ ...deployment, serverUrl })
  },
)

// Each row fails at another point: 2.5 lies within the range but isn't whole, and `turns(9, 12)`
// leaves no seat count at all, as its least is above the local most of 8. The last rows fail while
// the rules file is loaded.
test.each([
  { asked: 'custom', error: 'Write server/rules.ts first: defineGame for turn-based rules' },
  { asked: 'chess', error: 'Unknown rules: chess.' },
  { asked: 'gomoku', options: { maxClients: 4 }, error: 'Local gomoku rooms hold 2 players.' },
  { asked: 'arena', options: { maxClients: 2.5 }, error: 'Local arena rooms hold 2 to 8 players.' },
  { asked: 'stones', options: { dropIn: true }, error: 'Drop-in rooms need realtime rules' },
  { asked: 'owner', options: { tickMs: 5 }, error: 'from 20 to 1000' },
  { rules: turns(9, 12), error: 'These rules need 9 to 12 players; local rooms hold 2 to 8.' },
  {
    rules: 'export default {}',
    error: 'server/rules.ts could not be loaded: its default export must be made by',
  },
  {
    rules: 'export default defineGame({})',
    error: /need players and a setup function.*\(server\/rules.ts:3\)$/,
  },
  { rules: 'export default {{', error: /could not be loaded: .*\(server\/rules.ts:3\)$/ },
  { rules: "import './missing.ts'", error: "Cannot find module 'server/missing.ts'" },
  { rules: "import '../../outside.js'", error: "is outside the game's folder" },
  { rules: "import 'node:child_process'", error: '"node:child_process" can\'t be imported' },
  { rules: 'process.exit(3)', error: 'could not be loaded: it ended the process with exit code 3.' },
])('refused: $error', async ({ asked = 'custom', options, rules, error }) => {
  const file = rules && (await rulesFile(rules))
  await expect(startRuntime().configure('game', asked, options, file)).rejects.toThrow(error)
})

test('rules that loop or hoard memory are ended', async () => {
  await expect(inspectGameRules(await rulesFile('for (;;);'), { loadTimeout: 200 })).rejects.toThrow(
    'still loading after 0.2 seconds',
  )
  // The first kind fills the JavaScript heap with about 8 MB a step, the second takes 20 MB a step
  // outside it, which is tested on Linux alone.
  const hoards = [
    'new Array(1e6).fill(1.5)',
    ...(process.platform === 'linux' ? ['new Uint8Array(2e7).fill(1)'] : []),
  ]
  for (const value of hoards) {
    // The endless loop at the end makes rules that escape the memory limit run into the timeout,
    // whose message is another one. The timeout is long so that memory runs out first.
    const file = await rulesFile(`for (const kept = []; kept.length < 150; ) kept.push(${value}); for (;;);`)
    await expect(inspectGameRules(file, { loadTimeout: 50_000 })).rejects.toThrow('used too much memory')
  }
})

test('rules that get hold of Node’s modules still write no file, start no program and read nothing else', async () => {
  // Each attempt gives its error code, or an empty entry if it succeeds, which the pattern below
  // wouldn't match. The names of the environment variables follow directly, so one extra variable
  // would show as well.
  const file = await rulesFile(`import { fs, child } from '../src/node.cjs'
    const tries = [() => fs.writeFileSync(import.meta.dirname + '/x', ''), () => child.execSync('true'), () => fs.readdirSync('/')]
    throw new Error(tries.map((run) => { try { run() } catch (error) { return error.code } }) + Object.keys(process.env))`)
  // The hook resolves each name to itself, which gets round the check on imports and leaves the
  // process's own permissions as the barrier.
  await writeFiles(join(file, '../..'), {
    'src/node.cjs': `const Module = module.constructor
      Module.registerHooks({ resolve: (name) => ({ url: name, shortCircuit: true }) })
      exports.fs = require('node:fs')
      exports.child = require('node:child_process')`,
  })
  await expect(inspectGameRules(file)).rejects.toThrow(/: (?:ERR_ACCESS_DENIED,?){3}ELECTRON_RUN_AS_NODE /)
  // The folder is looked at too, so the test doesn't rest on the error codes alone.
  expect(await readdir(join(file, '..'))).toEqual(['rules.ts'])
})

test('restore leaves alone what it did not make, and what the rules no longer fit', async () => {
  const runtime = startRuntime()
  const made = await runtime.configure('game', 'custom', {}, await rulesFile(realtime()))
  // These three are turned down before any rules are loaded: an address that isn't loopback, an id
  // without the `local-` prefix, and `custom`, which a caller may ask for but a deployment doesn't
  // carry.
  expect(await runtime.restore('game', { ...made, serverUrl: 'https://rooms.example' })).toBeUndefined()
  expect(await runtime.restore('game', { ...made, deploymentId: 'cloud-1' })).toBeUndefined()
  expect(await runtime.restore('game', { ...made, adapterId: 'custom' })).toBeUndefined()
  // The rules now have a `playerView`, so they would run on a host, and the result no longer
  // equals the saved lockstep deployment.
  expect(await runtime.restore('game', made, await rulesFile(realtime('playerView() {}')))).toBeUndefined()
})

test('one service starts, on another port while the preferred one is taken', async () => {
  // Holds a port for the whole test, so the runtime's preferred one is certain to be taken.
  const holder = createServer()
  const preferred = await listen(holder, 0)
  onTestFinished(() => closeServer(holder))
  const runtime = new LocalMultiplayerRuntime(Number(new URL(preferred).port))
  onTestFinished(() => runtime.close())
  // Both calls need the service before it runs. The same address in both answers shows that they
  // shared one start.
  const [{ serverUrl }, services] = await Promise.all([
    runtime.configure('a', 'arena'),
    runtime.gameServices('b'),
  ])
  expect(serverUrl).not.toBe(preferred)
  expect(services).toEqual({
    account: { issuer: serverUrl },
    cloud: { serverUrl: `${serverUrl}/`, gameId: 'b' },
  })
  await runtime.close()
  await expect(fetch(serverUrl)).rejects.toThrow()
})
