import { symlink, writeFile } from 'node:fs/promises'
import sharp from 'sharp'
import { afterEach, expect, test, vi } from 'vitest'
import { WEB_GAME_USE_CAPABILITIES, type GameUseRequest, type GameUseResult } from '#shared/game/playtest.ts'
import type { GameUseSpec } from '../../projects/project-types/game-hooks.ts'
import { PluginGameBridge, type Game } from './bridge.ts'
import { captureThrough } from './capture.ts'
import { PluginGameRuntime } from './runtime.ts'

const provider = 'acme/engine:game'
const target = { runtime: 'plugin', provider, projectPath: '/game' } as const
const signal = new AbortController().signal
// The idle test switches to fake timers, which would stall the waiting in later tests.
afterEach(() => vi.useRealTimers())

function engine() {
  const spec: GameUseSpec = { operations: ['inspect', 'captureFrame'], maxFrame: 9 }
  // The runtime reads these fields through its hooks at each use, so a test can restart the host,
  // delay an open or change the spec by assigning to them.
  const host = { generation: 1, holds: 0, calls: [] as string[], opened: Promise.resolve(), spec }
  const runtime = new PluginGameRuntime(
    { provider, version: '1.0.0', spec },
    {
      async call(input) {
        const { operation } = input as { operation: string }
        host.calls.push(operation)
        if (operation === 'open') await host.opened
        if (operation === 'captureFrame') throw new Error('No GPU')
        // This width is out of range, so a snapshot keeps the viewport that was asked for.
        return { session: 's', viewport: { width: 10_000, height: 100 } }
      },
      generation: async () => host.generation,
      // Each release takes back one hold, so `holds` equals the number of sessions that still keep
      // the host.
      hold: async () => (host.holds++, () => host.holds--),
      current: async () => host.spec,
    },
  )
  async function open(stop?: AbortSignal) {
    const result = await runtime.request(
      { operation: 'open', target, viewport: { width: 300, height: 240 } },
      stop,
    )
    return (result as Extract<GameUseResult, { snapshot: unknown }>).snapshot
  }
  return { host, runtime, open }
}

test('opens under way count toward the limit, and an abandoned one closes its own session', async () => {
  const { host, open } = engine()
  const [first] = await Promise.all([open(), open(), open()])
  expect(first.viewport).toEqual({ width: 300, height: 240 })

  const slow = Promise.withResolvers<void>()
  host.opened = slow.promise
  const stop = new AbortController()
  // This open is stuck in the host, yet it counts: three sessions and one opening make four, so
  // the next open is refused.
  const abandoned = open(stop.signal)
  await expect(open()).rejects.toThrow('At most 4 game sessions can be open in a project; close one first')
  stop.abort(new Error('Stopped'))
  await expect(abandoned).rejects.toThrow('Stopped')
  slow.resolve()
  // The host answers only after the caller has given up. The runtime then takes a fourth hold,
  // sees the abort, closes the session and is back at three holds, all without a promise to await
  // here.
  await vi.waitFor(() => expect([host.calls.at(-1), host.holds]).toEqual(['close', 3]))
})

test('a session ends when it is idle, and when its host restarts', async () => {
  vi.useFakeTimers()
  const { host, runtime, open } = engine()
  const inspect = (sessionId: string) => runtime.request({ operation: 'inspect', sessionId })
  const [idle, used] = [await open(), await open()]
  await vi.advanceTimersByTimeAsync(9 * 60_000)
  // Using one session at minute 9 restarts its ten minutes, so at minute 10 only the other one has
  // expired.
  await inspect(used.sessionId)
  await vi.advanceTimersByTimeAsync(60_000)
  await expect(inspect(idle.sessionId)).rejects.toThrow('Game session not found')

  host.generation++
  await expect(inspect(used.sessionId)).rejects.toThrow(`ended because ${provider}'s plugin restarted`)
  // The failed inspect has already removed this session, and closing it again still succeeds.
  await runtime.request({ operation: 'close', sessionId: used.sessionId })
  // The one close is that of the idle session. After the restart neither the refused inspect nor a
  // close reaches the host, but its hold is released all the same.
  expect(host).toMatchObject({ calls: ['open', 'open', 'inspect', 'close'], holds: 0 })
})

test.each([
  [{ operation: 'reload' }, `${provider} does not support reload`],
  [{ operation: 'capture' }, `${provider} does not support capture in game_use`],
  [{ operation: 'inspect' }, `${provider} no longer supports inspect in game_use; start a new conversation`],
  [{ operation: 'captureFrame', frame: 6 }, 'frame must be a whole number from 1 to 5'],
  [{ operation: 'captureFrame', frame: 5 }, `${provider} could not captureFrame the game: No GPU`],
  [
    { operation: 'open', target, viewport: { width: 200, height: 300 } },
    'Playtest viewport dimensions must be integers between 240 and 4096',
  ],
])('the runtime refuses %j', async (request, message) => {
  const { host, runtime, open } = engine()
  const { sessionId } = await open()
  // The plugin's spec changes after the runtime was made with inspect and a `maxFrame` of 9.
  // Inspect therefore passes the first check and fails the current one, and frame 6 is refused
  // although the old limit allowed it. Frame 5 gets through to the host, whose error is wrapped.
  host.spec = { operations: ['captureFrame'], maxFrame: 5 }
  // Given an Error, `toThrow` compares the whole message; given a string, it would accept a part
  // of it.
  await expect(runtime.request({ ...request, sessionId } as GameUseRequest)).rejects.toThrow(
    new Error(message),
  )
})

/**
 * Half as high as wide and fully transparent, so PNGs made from it look blank while a JPEG comes
 * out opaque.
 */
const picture = (width: number) =>
  sharp({ create: { width, height: width / 2, channels: 4, background: '#0000' } })

// An object is matched against part of the capture, and a string against the error. The PNG cut to
// 200 bytes still has its header, so it passes the format check and fails only when its pixels are
// decoded.
test.each<[write: (path: string) => unknown, expected: string | object]>([
  [
    (path) => picture(2000).png().toFile(path),
    { width: 1568, height: 784, sourceWidth: 2000, sourceHeight: 1000, analysis: { likelyBlank: true } },
  ],
  [(path) => picture(800).greyscale().jpeg().toFile(path), { width: 800, analysis: { opaqueRatio: 1 } }],
  [() => {}, 'The plugin did not write the capture'],
  [(path) => writeFile(path, ''), 'The capture is empty'],
  [(path) => symlink(import.meta.filename, path), 'The capture could not be read: ELOOP'],
  [(path) => picture(8).gif().toFile(path), 'The capture is not a PNG or JPEG image'],
  [
    async (path) => writeFile(path, (await picture(800).png().toBuffer()).subarray(0, 200)),
    'The capture could not be decoded',
  ],
])('capture %#', async (write, expected) => {
  const captured = captureThrough(async ({ output }) => (await write(output), {}), 's')
  if (typeof expected === 'string') await expect(captured).rejects.toThrow(expected)
  else expect(await captured).toMatchObject(expected)
})

function webGame(changes: Partial<Game> = {}) {
  const requests: GameUseRequest[] = []
  const acting = Promise.withResolvers<void>()
  let sessions = 0
  const runtime = {
    available: true,
    capabilities: WEB_GAME_USE_CAPABILITIES,
    close() {},
    async request(request: GameUseRequest) {
      requests.push(request)
      const { operation } = request
      // Keeps this one operation under way until the test resolves `acting`, so that others can be
      // seen waiting or passing it.
      if (operation === 'actTogether') await acting.promise
      return {
        operation,
        snapshot: { sessionId: operation === 'open' ? `s${++sessions}` : '' },
      } as GameUseResult
    },
  }
  const game = {
    projectId: 'p',
    runtime,
    target: async () => ({ runtime: 'web' as const, url: 'http://game/' }),
  }
  const bridge = new PluginGameBridge(async () => ({ ...game, ...changes }))
  const ask = (operation: string, fields = {}, plugin = 'acme/kit') =>
    bridge.handle({ folder: '/game', plugin, generation: 1 }, { operation, ...fields }, signal)
  return { bridge, ask, requests, acting }
}

test("a plugin's requests take turns by session, and its sessions are its own until it is released", async () => {
  const { bridge, ask, requests, acting } = webGame()
  await Promise.all([ask('open', { path: '?level=2' }), ask('open'), ask('open')])
  // `splice(0)` also empties the record, so the list checked at the end starts after the three
  // opens.
  expect(requests.splice(0)[0]).toMatchObject({
    target: { url: expect.stringMatching(/^http:\/\/game\/\?level=2&.*=playtest$/) },
    viewport: { width: 1280 },
  })
  await expect(ask('inspect', { session: 's1' }, 'acme/other')).rejects.toThrow('does not belong')

  const actions = [{ type: 'press', key: 'd' }]
  const players = ['s1', 's2'].map((session) => ({ session, actions }))
  // The first request occupies s1 and s2, so the reload of s2 has to wait for it.
  const waiting = [ask('actTogether', { players }), ask('reload', { session: 's2' })]
  // This would never return if s3 had to wait too, since `acting` is resolved only afterwards.
  await ask('inspect', { session: 's3' })
  acting.resolve()
  await Promise.all(waiting)
  bridge.release({ folder: '/game', generation: 1, plugin: 'acme/kit' })
  // Releasing closes the three sessions without being awaited. The list also shows that the other
  // plugin's inspect never reached the runtime.
  await vi.waitFor(() =>
    expect(requests.map(({ operation }) => operation).join()).toBe(
      'actTogether,inspect,reload,close,close,close',
    ),
  )
})

// The fourth value overrides parts of the game. Session "s" was never opened, yet the errors are
// about the operation or its fields, so those are checked before the session's owner.
test.each<[operation: string, fields: object, message: string, game?: Partial<Game>]>([
  ['open', {}, "acme/kit runs this project's game itself", { provider: 'acme/kit:game' }],
  ['open', { networkControl: true }, "This project's game can't control the network", { provider }],
  ['open', { path: '//elsewhere' }, 'Playtest path must stay inside the current project preview'],
  ['closeAll', {}, "This project's game can't closeAll"],
  ['captureFrame', { session: 's' }, "This project's game can't captureFrame"],
  [
    'actTogether',
    { players: [{ session: 's' }, { session: 's' }] },
    'actTogether takes 2 to 4 different sessions',
  ],
  ['inspect', {}, 'session is required'],
  ['network', { session: 's' }, 'online must be true or false'],
])('the bridge refuses %s with %j', async (operation, fields, message, game?) => {
  await expect(webGame(game).ask(operation, fields)).rejects.toThrow(new Error(message))
})
