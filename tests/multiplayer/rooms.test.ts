/*
 * Runs a multiplayer server inside the test process and drives its rooms with SDK clients and bare
 * sockets, from the first seat to the result. `deploy` starts the server on a free port and
 * returns the config that the other helpers connect with. `playing` brings two SDK clients into a
 * running match, while `reserve` and `rawPlayer` go below the SDK to a seat and its socket. What
 * one client does reaches another only after a while, so tests poll with `until` before they
 * compare the other side.
 */
import { once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import type { ArenaState } from '../../packages/game-sdk/games/arena.ts'
import type { StonesState } from '../../packages/game-sdk/games/stones.ts'
import { openSocket } from '../../packages/game-sdk/src/colyseus.ts'
import { defineGame, defineRealtimeGame, type Rules } from '../../packages/game-sdk/src/define-game.ts'
import type { MultiplayerManifestConfig } from '../../packages/game-sdk/src/manifest.ts'
import { createMultiplayerClient } from '../../packages/game-sdk/src/multiplayer.ts'
import type { ServerMessage } from '../../packages/game-sdk/src/protocol.ts'
import { gameUrl, request, type Identity } from '../../packages/game-sdk/src/session.ts'
import { createBuiltInAdapters } from '../../packages/multiplayer-server/src/adapters.ts'
import { createMultiplayerServer, MemoryGameDataStore } from '../../packages/multiplayer-server/src/index.ts'
import { newPlayer, outcome, until } from './players.ts'

async function deploy(settings: Partial<MultiplayerManifestConfig>) {
  const service = createMultiplayerServer({
    adapters: createBuiltInAdapters(),
    auth: { guestSecret: 'secret' },
    gameData: new MemoryGameDataStore(),
    host: '127.0.0.1',
    port: 0,
  })
  // The system picks the port while the server starts, so the address in the config below can only
  // be built afterwards.
  await service.start()
  onTestFinished(() => service.stop())
  // The defaults describe a turn-based room for two. `settings` is spread last, so a test names
  // only what differs. `reserve` has the id "rooms" in its path, so a test that overrides
  // `deploymentId` could not use it.
  const deployment: MultiplayerManifestConfig = {
    enabled: true,
    mode: 'turn-based',
    gameId: 'game',
    deploymentId: 'rooms',
    protocolVersion: 1,
    serverUrl: `http://127.0.0.1:${service.port}`,
    authPolicy: 'anonymous',
    roomPolicy: 'invite-or-public',
    maxClients: 2,
    reconnectSeconds: 120,
    adapterId: 'stones',
    ...settings,
  }
  service.registerLocalDeployment(deployment)
  return deployment
}

/** Two players in a public room for two, which starts by itself. */
async function playing<View>(deployment: MultiplayerManifestConfig, rules?: Rules<unknown, View>) {
  // Ann is created and seated before Bob, one await after the other. The host mode test relies on
  // this order when it expects her to be the first host.
  const [ann, bob] = [await newPlayer<View>(deployment, rules), await newPlayer<View>(deployment, rules)]
  await ann.quickMatch({ name: 'Ann' })
  await bob.quickMatch({ name: 'Bob' })
  await until(() => [ann.room?.status, bob.room?.status]).toEqual(['playing', 'playing'])
  return [ann, bob] as const
}

/**
 * Signs up a new guest on each call, so two calls never compete for one player's seat. The seat is
 * only reserved here: the caller has to open the socket with the ids that come back.
 */
async function reserve(deployment: MultiplayerManifestConfig) {
  const { token } = await request<Identity>(gameUrl(deployment, 'guests'), { method: 'POST' })
  const options = { token, body: { action: 'match' } }
  return request<Record<string, string>>(gameUrl(deployment, 'deployments/rooms/seats'), options)
}

/** A player who sends whatever they like, and does nothing by themselves. */
async function rawPlayer(deployment: MultiplayerManifestConfig) {
  const heard: ServerMessage[] = []
  const closed = Promise.withResolvers<number>()
  const events = { onText: (text: string) => heard.push(JSON.parse(text)), onClose: closed.resolve }
  const socket = await openSocket(deployment.serverUrl, await reserve(deployment), events)
  // The first message shows that the room has let the player in. Without this wait a test could go
  // on while the seat is still only reserved.
  await until(() => heard.length).toBeGreaterThan(0)
  return { ...socket, heard, closed: closed.promise }
}

test('a private room: invitation, start by the owner, a judged round, the win, and a restart', async () => {
  const deployment = await deploy({ maxClients: 3 })
  const [ann, bob, eve] = await Promise.all([1, 2, 3].map(() => newPlayer<StonesState>(deployment)))
  // The name carries a space and a line break on purpose: the player list below must show it as
  // plain "Ann".
  const { code } = await ann!.createRoom({ name: ' Ann\n' })
  expect(await outcome(ann!.start())).toBe('not_enough_players')
  // A quick match must not lead into a private room, so Eve gets another one. Bob then enters with
  // the code in lower case, which has to work as well.
  expect((await eve!.quickMatch()).code).not.toBe(code)
  expect(await outcome(bob!.joinRoom('NOROOM'))).toBe('room_not_found')
  const room = await bob!.joinRoom(code.toLowerCase(), { name: 'Bob' })
  expect(room.players.map(({ name, seat }) => `${seat} ${name}`)).toEqual(['0 Ann', '1 Bob'])
  expect(await outcome(bob!.start())).toBe('not_owner')
  expect(await outcome(bob!.send('take', { count: 1 }))).toBe('not_playing')

  await ann!.start()
  expect(await outcome(eve!.joinRoom(code))).toBe('room_started')
  await until(() => bob!.state?.remaining).toBe(21)
  // Who begins is not fixed, so the two are sorted by the turn in the state before any move is
  // made.
  const [first, second] = ann!.state!.turn === ann!.playerId ? [ann!, bob!] : [bob!, ann!]
  await expect(second.send('take', { count: 1 })).rejects.toThrow('It is not your turn.')
  // A take of 3 is accepted below, so 4 is just over the limit. The others have the wrong type or
  // no `count` at all, and none of them may use up the turn.
  for (const wrong of [{ count: 4 }, { count: '1' }, null, 'x'])
    expect(await outcome(first.send('take', wrong))).toBe('rejected')
  // Plain objects inherit a function of this name, so a careless lookup by command name would find
  // something to call.
  expect(await outcome(first.send('constructor'))).toBe('rejected')
  // Seven moves of 3 take all 21 stones. Moves 0, 2, 4 and 6 belong to `first`, who therefore
  // takes the last stone and wins.
  for (let move = 0; move < 7; move++) await (move % 2 ? second : first).send('take', { count: 3 })
  expect(first.room!.result).toEqual({ winners: [first.playerId], reason: 'last_stone' })
  expect(await first.game.leaderboards.me('wins')).toMatchObject({ rank: 1, score: 1 })

  await until(() => ann!.room!.status).toBe('finished')
  await ann!.restart()
  // Read without polling: once `restart` resolves, Ann's own client must already hold the new
  // round, with 21 stones and no result.
  expect([ann!.room!.round, ann!.state!.remaining, ann!.room!.result]).toEqual([2, 21, undefined])
  await ann!.leave()
  await until(() => bob!.room!.result).toEqual({ winners: [bob!.playerId], reason: 'player_left' })
  expect(bob!.isOwner).toBe(true)
})

test('players who press play at once fill one drop-in room before the next, and its rounds restart', async () => {
  const deployment = await deploy({
    adapterId: 'arena',
    mode: 'realtime',
    roomPolicy: 'drop-in',
    maxClients: 3,
  })
  const players = await Promise.all([1, 2, 3, 4].map(() => newPlayer<ArenaState>(deployment)))
  const codes = (await Promise.all(players.map((player) => player.play()))).map(({ code }) => code)
  // Replaces each code by the number of players who share it: codes A, A, B, A become 3, 3, 1, 3.
  // Sorted, four players in rooms for three must give 1, 3, 3, 3, whoever was fastest.
  const crowd = codes.map((code) => codes.filter((other) => other === code).length)
  expect(crowd.toSorted((a, b) => a - b)).toEqual([1, 3, 3, 3])
  const [runner, alone] = [players[crowd.indexOf(3)]!, players[crowd.indexOf(1)]!]
  expect(await outcome(alone.joinRoom(runner.room!.code))).toBe('room_full')
  expect(await outcome(runner.start())).toBe('not_allowed')

  await until(() => Object.keys(runner.state?.players ?? {})).toHaveLength(3)
  const { x, y } = runner.state!.players[runner.playerId!]!
  // The input is the way from the runner to the point (500, 500): from (200, 900) it is (300,
  // -400). It is set once and has to stay in force until the round is won.
  runner.setInput({ x: 500 - x, y: 500 - y })
  await until(() => runner.room!.result?.winners).toEqual([runner.playerId])
  await until(() => runner.room).toMatchObject({ status: 'playing', round: 2 })
})

test('a second tab takes over the seat, and a seat that nobody returns to is given up', async () => {
  const deployment = await deploy({ reconnectSeconds: 1 })
  const ann = await newPlayer<StonesState>(deployment)
  // Three ways in, started at the same moment. The reconnect finds no earlier room, and both quick
  // matches must end in the same one, which leaves the second seat to the raw player.
  const entered = await Promise.all([ann.reconnect(), ann.quickMatch({ name: 'Ann' }), ann.quickMatch()])
  expect(entered).toEqual([undefined, ann.room, ann.room])
  const other = await rawPlayer(deployment)

  // Built on Ann's `game`, the second client is the same player to the server, so it gets back
  // seat 0 instead of a new one.
  const tab = createMultiplayerClient<StonesState>(ann.game)
  expect((await tab.reconnect())!.players[0]).toEqual({
    id: ann.playerId,
    name: 'Ann',
    seat: 0,
    connected: true,
  })
  // The first client must stay idle after "replaced". If it reconnected, the two tabs would take
  // the seat from each other in turn.
  await until(() => [ann.errors, ann.connection, tab.state?.remaining]).toEqual([['replaced'], 'idle', 21])
  // A raw player never reconnects, so the one second of `reconnectSeconds` runs out and the match
  // goes to the player who remains.
  other.drop()
  await until(() => tab.room!.result).toEqual({ winners: [tab.playerId], reason: 'player_left' })
  await tab.leave()
})

test('messages reach everyone or one player, within their limits', async () => {
  const [ann, bob] = await playing(await deploy({}))
  const heard: unknown[] = []
  for (const player of [ann, bob])
    player.onMessage('chat', ({ data, from }) => heard.push([player.me!.name, data, from === ann.playerId]))
  ann.emit('chat', 'psst', { to: bob.playerId })
  ann.emit('chat', 'hello')
  // The private message reaches Bob alone and the open one both players, its sender included: 1 +
  // 2 = 3. The order between two clients is not fixed, hence the sorting.
  await until(() => heard.length).toBe(3)
  expect(heard.map(String).toSorted()).toEqual(['Ann,hello,true', 'Bob,hello,true', 'Bob,psst,true'])

  // The size is checked in the client, so `emit` throws at once. The rate limit is reported later
  // through `onError`, and only to the sender, who stays connected.
  expect(() => ann.emit('chat', 'x'.repeat(5000))).toThrow('over 4096')
  for (let count = 0; count < 200; count++) ann.emit('spam')
  await until(() => ann.errors).toContain('rate_limited')
  expect([ann.connection, bob.errors]).toEqual(['connected', []])
})

test('rubbish, forged messages and floods end no room', async () => {
  // Two players do not fill a room for eight, so it waits until Ann starts it.
  const deployment = await deploy({ maxClients: 8 })
  const ann = await newPlayer<StonesState>(deployment)
  await ann.quickMatch()
  const eve = await rawPlayer(deployment)
  await ann.start()
  // Among these are broken JSON, an inherited name as the type, deep nesting, an oversized text
  // and messages that would decide the match. The poll below waits for as many errors as there are
  // entries, so none may be dropped in silence or close the socket.
  const rubbish = [
    '',
    'null',
    '{"type":"constructor"}',
    `{"type":"emit","name":"a","data":${'['.repeat(2000)}${']'.repeat(2000)}}`,
    `{"type":"emit","name":"a","data":"${'x'.repeat(100_000)}"}`,
    '{"type":"finish","id":1,"round":1,"result":{"winners":[]}}',
    '{"type":"update","round":1,"outcomes":[],"match":{"frame":0,"now":0,"seed":0,"players":[],"inputs":{},"state":1}}',
    { not: 'text' } as unknown as string,
  ]
  for (const text of rubbish) eve.send(text)
  await until(() => eve.heard.filter((message) => 'error' in message)).toHaveLength(rubbish.length)
  // Unlike single bad messages, a flood costs the sender the connection. The seat is kept for
  // `reconnectSeconds`, so Ann still sees two players, one of them disconnected.
  for (let count = 0; count < 3000; count++) eve.send('{"type":"input"}')
  await eve.closed
  await until(() => ann.room!.players.map(({ connected }) => connected)).toEqual([true, false])

  // The second byte is 0xa0 plus the length of the name: "constructor" has 11 letters and gives
  // 0xab, "__proto__" has 9 and gives 0xa9.
  const named = (type: string) => [13, 0xa0 + type.length, ...Buffer.from(type), 1]
  const frames = [
    [],
    [13],
    [13, 0xdb, 255, 255, 255, 255],
    [13, 0, 0xc1],
    named('constructor'),
    named('__proto__'),
    [17],
    [19, 1],
    [21],
    [255],
  ]
  // Each frame gets a seat and a socket of its own, since the connection is expected to end after
  // it. The last one is large instead of malformed.
  for (const frame of [...frames.map((bytes) => Buffer.from(bytes)), Buffer.alloc(2_000_000)]) {
    const { processId, roomId, sessionId } = await reserve(deployment)
    const socket = new WebSocket(`${deployment.serverUrl}/${processId}/${roomId}?sessionId=${sessionId}`)
    // Node throws on an "error" event that nobody listens to, and neither `once` listens during
    // the sends.
    socket.on('error', () => {})
    await once(socket, 'message')
    for (const bytes of [Buffer.from([10]), frame, Buffer.from([12])]) socket.send(bytes)
    await once(socket, 'close')
  }
  expect([ann.room!.status, ann.state!.remaining, ann.errors]).toEqual(['playing', 21, []])
})

const secrets = defineGame({
  players: { min: 2, max: 3 },
  setup: (ctx) => ({ secrets: Object.fromEntries(ctx.players.map((id) => [id, ctx.random()])), total: 0 }),
  commands: {
    // The payload is destructured in the parameter list, so `null` throws before the total
    // changes. The host mode test uses this as its mistake in the rules.
    add(state, { amount }: { amount: number }) {
      state.total += amount
    },
    wait: (_state, _payload, ctx) => ctx.setTimer(30),
  },
  onTimer: (state, ctx) => ctx.finish({ data: state.total }),
  onLeave() {},
  // A player sees the shared total but only their own secret, which lets a test tell the views
  // apart.
  playerView: ({ secrets, total }, playerId) => ({ secret: secrets[playerId], total }),
})

test('host mode: each sees only their view, a mistake of the rules is undone, and the next player takes over', async () => {
  const [ann, bob] = await playing(await deploy({ adapterId: 'host' }), secrets)
  await bob.send('add', { amount: 2 })
  const { secret } = bob.state!
  expect(bob.state).toEqual({ secret: expect.any(Number), total: 2 })
  expect(ann.state!.secret).not.toBe(secret)
  // The rules run in Ann's client, as she is the host. The failed command is therefore reported to
  // her as well as to Bob, who sent it.
  expect([await outcome(bob.send('add', null)), ann.errors]).toEqual(['rules_error', ['rules_error']])

  expect(bob.room!.hostId).toBe(ann.playerId)
  await ann.leave()
  await bob.send('add', { amount: 3 })
  // The total goes on from 2 to 5 and Bob's secret is unchanged, so the new host continued the old
  // state and did not call `setup` again.
  expect([bob.room!.hostId, bob.state]).toEqual([bob.playerId, { secret, total: 5 }])
  // `onState` calls back at once with the current state. Neither the timer nor the end of the
  // round changes Bob's view, so no second call may follow.
  const drawn = vi.fn()
  bob.onState(drawn)
  await bob.send('wait')
  await until(() => bob.room!.result).toEqual({ winners: [], data: 5 })
  expect(drawn, 'only the call with the current state').toHaveBeenCalledOnce()
  expect(await bob.game.leaderboards.me('wins')).toBeNull()
})

test('a host that stays connected but never answers is replaced', async () => {
  const deployment = await deploy({ adapterId: 'host' })
  // The raw player has to enter first to become the host. Bob's command then stays open until he
  // has taken over and can run it himself.
  await rawPlayer(deployment)
  const bob = await newPlayer(deployment, secrets)
  await bob.quickMatch()
  await until(() => bob.room!.status).toBe('playing')
  await bob.send('add', { amount: 1 })
  expect([bob.room!.hostId, bob.state!.total]).toEqual([bob.playerId, 1])
})

/**
 * Rules whose state shows how often they ran and with which inputs and random numbers. `noise`
 * stands outside the state, so a client can be made to drift from the others.
 */
const counting = (noise: () => number) =>
  defineRealtimeGame({
    players: { min: 1, max: 4 },
    tickMs: 20,
    setup: () => ({ sum: 0, ticks: 0, lucky: 0 }),
    commands: { end: (state, _payload, ctx) => ctx.finish({ data: state }) },
    step(state, inputs: Record<string, { add: number } | undefined>, ctx) {
      // A missing input counts as 0. For a text, `add` is undefined and `valueOf` throws; without
      // that call the sum would silently become NaN.
      for (const id of ctx.players) state.sum += inputs[id] ? inputs[id].add.valueOf() : 0
      Object.assign(state, { ticks: ctx.tick, lucky: state.lucky + ctx.random() + noise() })
    },
  })

// `errors` lists what Bob's client reports. In lockstep he runs the rules himself and notices both
// the drift and the bad input; with Ann as the host neither concerns his client.
test.each([
  { adapterId: 'lockstep', tickMs: 20, errors: ['desync', 'rules_error'] },
  { adapterId: 'host', errors: [] },
])(
  'realtime rules as $adapterId: all end equal despite a late arrival, a drift and a bad input',
  async ({ errors, ...settings }) => {
    const deployment = await deploy({ ...settings, mode: 'realtime', roomPolicy: 'drop-in' })
    const ann = await newPlayer(
      deployment,
      counting(() => 0),
    )
    const noise = vi.fn(() => 0)
    const bob = await newPlayer(deployment, counting(noise))
    await ann.play()
    ann.setInput({ add: 1 })
    // The sum grows by 1 a tick, so Bob arrives after more than 30 ticks and has to catch up with
    // a state he did not see develop.
    await until(() => ann.state?.sum).toBeGreaterThan(30)
    await bob.play()
    await until(() => bob.state?.sum).toBeGreaterThan(30)

    noise.mockReturnValueOnce(1)
    const { ticks } = bob.state!
    // The value is `false` until 20 more ticks have passed, so the comparison cannot succeed
    // early, which matters in host mode, where no error is expected.
    await until(() => bob.state!.ticks > ticks + 20 && bob.errors).toEqual(errors.slice(0, 1))
    bob.setInput('rubbish')
    await until(() => ann.errors).toEqual(['rules_error'])
    await bob.send('end')
    await until(() => [ann.room!.status, bob.room!.status]).toEqual(['finished', 'finished'])
    expect([ann.state, bob.state, bob.errors]).toEqual([
      ann.room!.result!.data,
      ann.room!.result!.data,
      errors,
    ])
  },
)

test('an owner room passes states on, and of two who race for a value one wins', async () => {
  const deployment = await deploy({ adapterId: 'owner', mode: 'realtime', tickMs: 20 })
  const [ann, bob] = await playing<{ x: number }>(deployment)
  // Only the last of these 101 values has to arrive: states in between may be skipped, but Bob
  // must not be left with an older one.
  for (let x = 0; x <= 100; x++) ann.setPlayerState({ x })
  await until(() => bob.playerStates).toEqual({ [ann.playerId!]: { x: 100 } })

  await ann.setShared('food', { x: 1, y: 2 })
  // `expect` lets the change through only while the current value matches. Its keys are in another
  // order than above, so the comparison must go by content. Setting `null` removes the entry,
  // which is why only "door" is left later.
  const eat = (player: typeof ann) => player.setShared('food', null, { expect: { y: 2, x: 1 } })
  expect((await Promise.all([eat(ann), eat(bob)])).filter(Boolean)).toHaveLength(1)
  // Here `expect: null` means that the entry must not exist yet.
  expect(await bob.setShared('door', 'open', { expect: null })).toBe(true)
  expect(bob.shared).toEqual({ door: 'open' })

  const finished = await Promise.all(
    [ann, bob].map((player) => player.finishRound({ winners: [player.playerId!] })),
  )
  // `finished` has `true` for the call that was accepted, and its position tells whose result the
  // room must show.
  expect(ann.room!.result!.winners).toEqual([[ann, bob][finished.indexOf(true)]!.playerId])
  expect([finished.filter(Boolean).length, await ann.setShared('door', 'shut')]).toEqual([1, false])
  await ann.start()
  expect(ann.shared).toEqual({})
  await ann.leave()
  await until(() => bob.playerStates).toEqual({})
})
