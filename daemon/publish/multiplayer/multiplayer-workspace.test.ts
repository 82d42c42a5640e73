/*
 * Checks what multiplayer and SDK setup write into a game's folder, how local addresses and game
 * ids change when a service starts again or a game is copied, and how the results of a game's own
 * rules tests are worded. Most tests build a game in a temporary folder with `setUp`, act through
 * the services and then read the files back from disk. A further call of `startServices` inside a
 * test stands for a restarted application, or for another computer.
 */
import { execFile } from 'node:child_process'
import { mkdir, readdir, readFile, stat, symlink } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test } from 'vitest'
import { examples, writeFiles } from '../../../tests/multiplayer/guide-examples.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { createMultiplayerServices } from './index.ts'
import { installMultiplayerWorkspace } from './multiplayer-workspace.ts'
import { runWorkspaceRulesTests } from './rules-tests.ts'

const MANIFEST = 'public/manifest.json'

/**
 * Without a `dataDirectory` each call gets an empty one, so nothing that an earlier service stored
 * carries over. Passing the same folder twice keeps that state.
 */
async function startServices(projectIds = ['p1'], dataDirectory?: string) {
  const services = createMultiplayerServices({
    log: { debug() {} },
    dataDirectory: dataDirectory ?? (await temporaryFolder()),
    projects: new Map(projectIds.map((id) => [id, {}])),
    port: 0,
  })
  // Closing waits for the end of the test, so a service started earlier is still open when a later
  // one starts.
  onTestFinished(() => services.close())
  return services
}

/**
 * The game lies in `game` below the workspace, so paths in `files` count from there:
 * '../outside.ts' lands in the workspace but outside the game.
 */
async function setUp(files: Record<string, string> = {}) {
  const workspacePath = await temporaryFolder()
  const root = join(workspacePath, 'game')
  await writeFiles(root, { 'index.html': '', ...files })
  const project = { id: 'p1', type: 'web-game', workspacePath, startupDirectory: 'game' } as const
  const { gameSdk, multiplayer } = (await startServices()).forTools(project)
  const services = await gameSdk.localServices()
  const read = (path: string) => readFile(join(root, path), 'utf8')
  return {
    project,
    root,
    services,
    read,
    json: async (path: string) => JSON.parse(await read(path)) as Record<string, object>,
    setUpSdk: () => gameSdk.write(services),
    // Uses the same `services` as `setUpSdk`, so both setups write the same addresses and a test
    // can compare whole manifests.
    setUpRooms: async (adapterId = 'gomoku') => {
      const deployment = await multiplayer.configure(adapterId, {})
      await multiplayer.write(deployment, services)
      return deployment
    },
  }
}

// The order matters: SDK setup runs before and again after the rooms exist, and the second run
// must not bring back the short guide or drop the deployment.
test('SDK setup brings the short guide, and keeps what multiplayer setup adds', async () => {
  const { root, services, read, setUpSdk, setUpRooms } = await setUp()
  const files = () => readdir(join(root, 'src/brivalto'))
  const formatted = (value: object) => `${JSON.stringify(value, null, 2)}\n`
  expect(await setUpSdk()).toEqual({
    sdkPath: 'src/brivalto',
    manifestPath: MANIFEST,
    guidePath: 'src/brivalto/README.md',
  })
  // Compares text, not parsed JSON, which also pins the key order, the indentation and the final
  // line break.
  expect(await read(MANIFEST)).toBe(formatted({ version: 1, ...services }))
  expect(await read('src/brivalto/README.md')).toMatch(/^# Brivalto SDK[^]*\n\n## Saves and leaderboards/)
  // The testing files arrive only once multiplayer.json declares rooms.
  expect(await files()).not.toContain('testing.js')
  expect(await read('src/brivalto/colyseus.js')).toMatch(/@colyseus\/sdk\n[^]*Permission is hereby granted/)

  const multiplayer = await setUpRooms()
  await setUpSdk()
  // `multiplayer` comes last because the first setup had already placed `version` and the
  // services, and a spread keeps existing keys where they stand.
  expect(await read(MANIFEST)).toBe(formatted({ version: 1, ...services, multiplayer }))
  expect(await read('multiplayer.json')).toBe(formatted({ multiplayer }))
  expect(await read('src/brivalto/README.md')).toMatch(
    /^# Brivalto multiplayer[^]*\n\n## Saves and leaderboards/,
  )
  expect(await files()).toEqual(expect.arrayContaining(['testing.js', 'gomoku.js', 'multiplayer.d.ts']))
})

test.each(['bids', 'coins'])(
  'the example %s passes a strict TypeScript check against the declarations',
  async (name) => {
    const compilerOptions = { strict: true, noEmit: true, allowImportingTsExtensions: true, types: [] }
    // src/typed.ts calls `toFixed` on `hand[0]` or `coin.x`, so it compiles only if the client
    // takes its state type from the rules passed to it.
    const { root, setUpRooms } = await setUp({
      ...examples[name],
      'tsconfig.json': JSON.stringify({ compilerOptions, include: ['server', 'src'] }),
      'src/typed.ts': `import rules from '../server/rules.ts'
      import { createMultiplayerClient, init } from './brivalto/client.js'
      createMultiplayerClient(await init(), { rules }).onState((state) => state.${name === 'bids' ? 'hand[0]' : 'coin.x'}.toFixed())`,
    })
    await setUpRooms('arena')
    const compiler = new URL('../../../node_modules/typescript/bin/tsc', import.meta.url).pathname
    // The compiler exits with an error code when it finds type errors, which rejects the promise.
    // Taking `stdout` from that error lets the assertion below show the messages.
    const { stdout } = await promisify(execFile)(process.execPath, [compiler, '-p', root]).catch(
      (error: { stdout: string }) => error,
    )
    expect(stdout).toBe('')
  },
)

test('after a restart the local addresses move, and all else in the files stays', async () => {
  // The issuer isn't on this computer, so setup must keep it, while version 7 becomes 1.
  const own = { name: 'Mine', version: 7, account: { issuer: 'https://accounts.example' } }
  const { project, root, json, setUpRooms } = await setUp({ [MANIFEST]: JSON.stringify(own) })
  const deployment = await setUpRooms()
  const next = await startServices()
  // For a project that isn't a web game nothing is moved: the declaration still holds the first
  // service's address.
  await next.restoreLocalMultiplayer({ ...project, type: 'plugin' })
  expect(await json('multiplayer.json')).toEqual({ multiplayer: deployment })

  await next.restoreLocalMultiplayer(project)
  const serverUrl = await next.localMultiplayer.ensureService()
  const multiplayer = { ...deployment, serverUrl }
  const cloud = { serverUrl: `${serverUrl}/`, gameId: 'p1' }
  expect(await json(MANIFEST)).toEqual({ ...own, version: 1, multiplayer, cloud })
  expect(await json('multiplayer.json')).toEqual({ multiplayer })
  // An unchanged inode shows that a second restore, with nothing to move, did not replace the
  // file.
  const { ino } = await stat(join(root, MANIFEST))
  await next.restoreLocalMultiplayer(project)
  expect((await stat(join(root, MANIFEST))).ino).toBe(ino)

  // With `maxClients` edited, the manifest's deployment no longer equals the declared one, so it
  // stays with its old address. The cloud entry still moves, but keeps the id 'own'.
  const edited = { multiplayer: { ...multiplayer, maxClients: 3 }, cloud: { ...cloud, gameId: 'own' } }
  await writeFiles(root, { [MANIFEST]: JSON.stringify(edited) })
  const third = await startServices()
  await third.restoreLocalMultiplayer(project)
  const moved = { serverUrl: `${await third.localMultiplayer.ensureService()}/`, gameId: 'own' }
  expect(await json(MANIFEST)).toEqual({ ...edited, cloud: moved })
})

// The files declare p1, which is also a project of the new service, so the folder opened as 'copy'
// must take its own id everywhere.
test('a copied game gets rooms, saves and leaderboards of its own', async () => {
  const { project, services, json, setUpRooms } = await setUp()
  const deployment = await setUpRooms()
  const here = await startServices()
  await here.restoreLocalMultiplayer({ ...project, id: 'copy' })
  const serverUrl = await here.localMultiplayer.ensureService()
  const multiplayer = { ...deployment, gameId: 'copy', serverUrl }
  const cloud = { serverUrl: `${serverUrl}/`, gameId: 'copy' }
  expect(await json('multiplayer.json')).toEqual({ multiplayer })
  expect(await json(MANIFEST)).toEqual({
    ...services,
    version: 1,
    multiplayer,
    account: { issuer: serverUrl },
    cloud,
  })
  // Rewriting the files isn't enough: the server must also know the deployment under the new game
  // id.
  const registered = await fetch(`${serverUrl}/v1/games/copy/deployments/local-gomoku-2p-v1`)
  expect(await registered.json()).toEqual(multiplayer)

  // Without rooms there is no deployment to move, yet saves must still leave the id p1.
  const withoutRooms = await setUp()
  await withoutRooms.setUpSdk()
  await here.restoreLocalMultiplayer({ ...withoutRooms.project, id: 'copy' })
  expect(await withoutRooms.json(MANIFEST)).toMatchObject({ cloud })
})

test('a game that came through git keeps its id, but for a second copy of it, also after a restart', async () => {
  const { project, json, setUpRooms } = await setUp()
  await setUpRooms()
  const dataDirectory = await temporaryFolder()
  // Each call starts a new service on the same data folder, so what the first call decided about
  // p1 must be found on disk by the second. p1 itself is no project here, unlike in the test
  // above.
  const gameIds = async (id: string) => {
    const here = await startServices(['clone', 'second'], dataDirectory)
    await here.restoreLocalMultiplayer({ ...project, id })
    const { gameSdk, multiplayer } = here.forTools({ ...project, id })
    // Running setup again after the restore checks that it keeps the chosen id.
    await multiplayer.write(await multiplayer.configure('gomoku', {}), await gameSdk.localServices())
    const { multiplayer: rooms, cloud } = await json(MANIFEST)
    return [rooms, cloud, (await json('multiplayer.json')).multiplayer].map(
      (entry) => (entry as { gameId: string }).gameId,
    )
  }
  expect(await gameIds('clone')).toEqual(['p1', 'p1', 'p1'])
  expect(await gameIds('second')).toEqual(['second', 'second', 'second'])
})

// '[]' parses but isn't an object, while '{' already fails in the JSON parser, hence the two
// errors.
test.each([
  { manifest: '[]', error: 'This project does not have a supported Web Game manifest.' },
  { manifest: '{', error: /JSON/ },
])('a manifest $manifest fails both setups', async ({ manifest, error }) => {
  const { project, services, setUpSdk, setUpRooms } = await setUp({ [MANIFEST]: manifest })
  await expect(setUpSdk()).rejects.toThrow(error)
  await expect(setUpRooms()).rejects.toThrow(error)
  // The deployment is checked before the manifest is read, so its error wins over the manifest's.
  await expect(installMultiplayerWorkspace(project, {}, services)).rejects.toThrow(
    'Invalid multiplayer deployment.',
  )
})

test.each(['public', MANIFEST, 'src', 'src/brivalto/client.js', 'multiplayer.json'])(
  'nothing is written through a link at %s',
  async (path) => {
    const { project, root, setUpRooms } = await setUp()
    const outside = await temporaryFolder()
    // A local issuer is just what a restore would rewrite, so following the link would change this
    // text.
    const text = JSON.stringify({ account: { issuer: 'http://localhost:1' } })
    await writeFiles(outside, { 'manifest.json': text })
    await mkdir(dirname(join(root, path)), { recursive: true })
    // Paths with a dot are linked to the outside file, the others to the outside folder.
    await symlink(path.includes('.') ? join(outside, 'manifest.json') : outside, join(root, path))
    await expect(setUpRooms()).rejects.toThrow('not a link')
    // Setup fails on a link, but a restore must pass over it without an error.
    await (await startServices()).restoreLocalMultiplayer(project)
    expect([await readdir(outside), await readFile(join(outside, 'manifest.json'), 'utf8')]).toEqual([
      ['manifest.json'],
      text,
    ])
  },
)

// The cases cover an error cut from 900 to 600 characters, an exit with code 0 that still counts
// as a failure, and a timeout of 100 ms shown as 0.1 seconds.
test.each([
  {
    code: '',
    text: '0 passed, 0 failed.\nNo tests ran. Register them with test(name, fn) from src/brivalto/testing.js.',
  },
  {
    code: "test('a', async () => {}); test('b', () => assertEqual([1], [2])); test('c', () => { throw 'x'.repeat(900) })",
    text: `1 passed, 2 failed.\nok - a\nFAILED - b: expected [2], got [1] (server/rules.test.ts:2)\nFAILED - c: ${'x'.repeat(600)}`,
  },
  {
    code: "test('a', () => process.exit(0)); test('b', () => {})",
    text: '0 passed, 1 failed.\nFAILED - a: It ended the process with exit code 0, so the tests after it did not run.',
  },
  {
    code: "test('a', () => { for (;;); }); test('b', () => {})",
    testTimeout: 100,
    text: '0 passed, 0 failed, 1 timed out.\nTIMED OUT - a: still running after 0.1 seconds, so the tests after it did not run. Look for a loop that never ends in the rules or the test.',
  },
])('rules tests: $code', async ({ code, text, testTimeout }) => {
  const file = `import { test, assertEqual } from '../src/brivalto/testing.js'\n${code}`
  const { project } = await setUp({ 'server/rules.test.ts': file })
  expect((await runWorkspaceRulesTests(project, undefined, { testTimeout })).text).toBe(
    `server/rules.test.ts: ${text}`,
  )
})

test('a test file must exist inside the game, and a run can be cancelled', async () => {
  const { project, root } = await setUp({ '../outside.ts': '', 'loop.ts': 'for (;;);' })
  await symlink(join(root, '../outside.ts'), join(root, 'link.ts'))
  // The first path leaves the folder by its name, the second only through its link.
  for (const file of ['../outside.ts', 'link.ts'])
    await expect(runWorkspaceRulesTests(project, file)).rejects.toThrow(
      "The test file must be inside the game's folder.",
    )
  await expect(runWorkspaceRulesTests(project, 'a.ts')).rejects.toThrow(
    'Write a.ts first: import { test, simulateRoom }',
  )
  // The loop runs while the file loads, before any test could be registered.
  await expect(
    runWorkspaceRulesTests(project, 'loop.ts', { signal: AbortSignal.timeout(300) }),
  ).rejects.toThrow(/aborted/)
})
