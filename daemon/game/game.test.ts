/*
 * Tests the shell request clients, the session owner and the `game_use` tool without a real shell
 * or game. `shellChannel` plays the shell: it records what is sent and lets a test answer by
 * position. `runtime` plays a driver that answers at once with a fixed snapshot, so what the tests
 * see beyond that is the work of the tool or the owner. `call` runs the tool against a fixed
 * preview address.
 */
import { EventEmitter } from 'node:events'
import { expect, test, vi } from 'vitest'
import {
  WEB_GAME_USE_CAPABILITIES,
  type GameUseCapabilities,
  type GameUseDriver,
  type GameUseRequest,
  type GameUseResult,
} from '#shared/game/playtest.ts'
import { ProcessBrowserDriver } from './browser-driver.ts'
import { OwnedPlaytestDriver } from './owned-playtest.ts'
import { ProcessPlaytestDriver } from './playtest-driver.ts'
import { checkedActions } from './playtest-tools/actions.ts'
import { createGameUseTool } from './playtest-tools/index.ts'

const INSPECT = { operation: 'inspect', sessionId: 'a' } as const
/**
 * Declares `capture` as an operation but no way to observe, and takes the keyboard alone. The
 * tests below rely on both gaps.
 */
const ENGINE: GameUseCapabilities = {
  ...WEB_GAME_USE_CAPABILITIES,
  runtime: 'plugin',
  input: ['keyboard'],
  observation: [],
  operations: ['open', 'act', 'capture', 'close'],
}

function shellChannel() {
  const sent: { channel: string; id: string }[] = []
  const channel = Object.assign(new EventEmitter(), {
    connected: true,
    sent,
    // Records the message and leaves the callback alone, so sending doesn't fail here.
    send: (message: object) => sent.push(message as (typeof sent)[0]),
  })
  // `index` is the position among all sent messages, cancels included.
  const answer = (index: number, reply: object) =>
    channel.emit('message', { channel: 'brivalto:playtest-response', id: sent[index]!.id, ...reply })
  return { channel, answer, names: () => sent.map((message) => message.channel.replace('brivalto:', '')) }
}

/** Answers every request with this snapshot. */
function runtime(capabilities = WEB_GAME_USE_CAPABILITIES, snapshot: object = {}) {
  const request = vi.fn(
    async ({ operation }: GameUseRequest) =>
      ({ operation, snapshot: { sessionId: 'a', ...snapshot }, snapshots: [] }) as GameUseResult,
  )
  return { available: true, capabilities, request, close() {} }
}

function call(driver: GameUseDriver, input: object) {
  // No project id is passed, which is why `recordStart` is refused further down.
  const tool = createGameUseTool(driver, async () => ({ runtime: 'web', url: 'http://127.0.0.1:5000/' }))
  return tool.execute('call', input, undefined, undefined, undefined as never)
}

test('answers are matched by id, and every other end of a request has its sentence', async () => {
  const { channel, answer, names } = shellChannel()
  const driver = new ProcessPlaytestDriver(channel)
  const cancel = new AbortController()
  // One signal per request. The first three and the fifth have none, the fourth is aborted midway,
  // and the sixth has aborted before the start.
  const signals = [undefined, undefined, undefined, cancel.signal, undefined, AbortSignal.abort()]
  // An async method runs up to its first await at once, so the messages are recorded before the
  // first answer is given.
  const ends = signals.map((signal) => driver.request(INSPECT, signal).catch((error: Error) => error.message))
  // Answered out of order, so that matching by position would fail.
  answer(1, { error: 'No' })
  answer(0, { result: { operation: 'inspect' }, error: '' })
  answer(2, { result: null })
  cancel.abort()
  // Comes after the abort and finds no pending entry, so the result `late` must not show up.
  answer(3, { result: { operation: 'late' } })
  // Ends the fifth request, the one still pending.
  channel.emit('disconnect')
  expect(await Promise.all(ends)).toEqual([
    { operation: 'inspect' },
    'No',
    'Desktop playtest service returned an empty response',
    'Game use request aborted',
    'Desktop playtest service disconnected',
    'Game use request aborted',
  ])
  // Six requests give five messages, as the sixth had aborted beforehand. The one cancel belongs
  // to the fourth.
  expect(names()).toEqual([...Array<string>(5).fill('playtest-request'), 'playtest-cancel'])
})

test('a time-out cancels in the shell; of the closing clients only the browser does', async () => {
  const { channel, names } = shellChannel()
  // The shell doesn't answer, so the limit of 1 ms ends the request.
  await expect(new ProcessPlaytestDriver(channel, 1).request(INSPECT)).rejects.toThrow(
    'Game use request timed out after 1ms',
  )
  // Both drivers listen on the same channel and differ in their message family.
  for (const driver of [new ProcessPlaytestDriver(channel), new ProcessBrowserDriver(channel)]) {
    const pending = driver.request(INSPECT as never)
    driver.close()
    await expect(pending).rejects.toThrow('use driver closed')
    await expect(driver.request(INSPECT as never)).rejects.toThrow('is not available in this environment')
  }
  // The first pair comes from the time-out. Then the closed playtest client leaves its request
  // without a cancel, while the browser client sends one. Requests made after closing leave no
  // message.
  expect(names()).toEqual([
    'playtest-request',
    'playtest-cancel',
    'playtest-request',
    'browser-use-request',
    'browser-use-cancel',
  ])
})

test("an owner can't use another's session, and cleans up one that is still opening", async () => {
  const shared = runtime()
  const [mine, other] = [new OwnedPlaytestDriver(shared), new OwnedPlaytestDriver(shared)]
  // Deliberately not awaited: cleanup starts while the session is still opening.
  void mine.request({ operation: 'open', target: { runtime: 'web', url: '' } })
  await mine.cleanup()
  // The session id is known only from the answer to `open`, so cleanup has to wait for that before
  // it can close `a`.
  expect(shared.request.mock.lastCall![0]).toEqual({ operation: 'close', sessionId: 'a' })
  // Session `a` belongs to neither: `other` didn't open it, and `mine` has cleaned it up.
  for (const owner of [mine, other])
    await expect(owner.request(INSPECT)).rejects.toThrow('Game session does not belong to this conversation')
})

/**
 * Two players, the fewest that `actTogether` takes. Both get the same action, so a bad one is
 * reported for the first, at `/players/0/actions/0`.
 */
const players = (action: object) => ['a', 'b'].map((sessionId) => ({ sessionId, actions: [action] }))

// The path `//elsewhere.test/` begins with a slash like a local one, but resolved against a base
// address it would lead to another host.
test.each([
  [{ operation: 'captureFrame' }, "This project's game runtime does not support captureFrame"],
  [
    { operation: 'open', path: '//elsewhere.test/' },
    'Playtest path must stay inside the current project preview',
  ],
  [{ operation: 'inspect' }, 'sessionId is required for inspect'],
  [{ operation: 'act', sessionId: 'a' }, 'actions are required for act'],
  [{ operation: 'recordStart', sessionId: 'a' }, 'Recording needs a project to keep it'],
  [{ operation: 'actTogether' }, 'players are required for actTogether: 2 to 4 open sessions'],
  [
    { operation: 'actTogether', players: players({ type: 'fly' }) },
    'Invalid actions for player a: /players/0/actions/0',
  ],
])('game_use refuses %j', async (input, message) => {
  await expect(call(runtime(), input)).rejects.toThrow(message)
})

// The path keeps its own query and fragment, with the two added parameters placed between them.
// The text `100` arrives as a number, and a viewport is filled in although none was given.
test.each([
  [
    { operation: 'open', path: '/two?seed=3#debug' },
    {
      target: {
        url: expect.stringMatching(
          /^http:\/\/127\.0\.0\.1:5000\/two\?seed=3&__brivalto_client=[\w-]+&__brivalto_view=playtest#debug$/,
        ),
      },
      viewport: { width: 1280, height: 720 },
    },
  ],
  [
    { operation: 'actTogether', players: players({ type: 'wait', milliseconds: '100' }) },
    { players: players({ type: 'wait', milliseconds: 100 }) },
  ],
  [
    { operation: 'actTogether', players: players({ type: 'press', key: 'w' }) },
    { players: players({ type: 'press', key: 'w' }) },
  ],
])('game_use sends %j', async (input, request) => {
  // `toMatchObject` compares the listed fields and lets the request have more.
  const driver = runtime()
  await call(driver, input)
  expect(driver.request.mock.lastCall![0]).toMatchObject(request)
})

// `capture` is missing from the offered operations although the engine lists it, because it
// declares no observation. Calling it anyway is refused with that reason.
test("an engine's runtime offers and takes only what it declares", async () => {
  const driver = runtime(ENGINE)
  const { description, parameters } = createGameUseTool(driver, vi.fn())
  expect(description).toContain('open a session, send input, and close the session')
  expect(parameters).toMatchObject({ properties: { operation: { enum: ['open', 'act', 'close'] } } })
  await expect(call(driver, { operation: 'capture' })).rejects.toThrow(
    'Game runtime does not support screenshot observation',
  )
  expect(() => checkedActions(driver, [])).toThrow('act takes 1 to 20 actions of the kinds game_use takes')
  expect(() => checkedActions(driver, [{ type: 'click', target: { x: 1, y: 1 } }])).toThrow(
    'Game runtime does not support pointer input for click',
  )
})

test('the model gets a compact snapshot, the details keep all of it', async () => {
  // Larger than the limits in each respect: 50 log lines of 2000 characters, 120 elements and a
  // game state of 25,000 characters.
  const logs = Array.from({ length: 50 }, (_, line) => ({ line, message: 'x'.repeat(2000) }))
  const snapshot = {
    url: '',
    elements: Array<object>(120).fill({}),
    logs,
    failedRequests: [],
    gameState: 'x'.repeat(25_000),
  }
  const { content, details } = await call(runtime(undefined, snapshot), INSPECT)
  const shown = JSON.parse((content[0] as { text: string }).text)
  expect([
    shown.elements.length,
    shown.logs[0].line,
    shown.logs[0].message.length,
    shown.gameState.preview.length,
  ]).toEqual([80, 20, 1000, 20_000])
  // The details still match the snapshot as the runtime gave it, with nothing cut.
  expect(details).toMatchObject({ playtest: snapshot })
})
