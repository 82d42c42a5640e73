import { expect, test } from 'vitest'
import { gomoku } from './games/gomoku.ts'
import { roam } from './games/roam.ts'
import { stones } from './games/stones.ts'
import { defineRealtimeGame } from './src/define-game.ts'
import { isCloudConfig, isGameAccountConfig, isMultiplayerManifestConfig } from './src/manifest.ts'
import { createSmoother } from './src/smoother.ts'
import { simulateRoom } from './src/testing.ts'

const deployment = {
  enabled: true,
  mode: 'turn-based',
  gameId: 'game',
  deploymentId: 'rooms',
  protocolVersion: 1,
  serverUrl: 'https://games.example',
  authPolicy: 'anonymous',
  roomPolicy: 'invite-or-public',
  maxClients: 2,
  reconnectSeconds: 120,
  adapterId: 'gomoku',
}

test.each([
  { url: 'https://games.example/', published: true, local: true },
  { url: 'https://127.0.0.1:8443', published: true, local: true },
  { url: 'http://[::1]:43139', published: false, local: true },
  { url: 'http://games.example', published: false, local: false },
  { url: 'https://me:secret@games.example', published: false, local: false },
])('the address $url', ({ url, published, local }) => {
  const verdicts = (allowLocalhost: boolean) => [
    isMultiplayerManifestConfig({ ...deployment, serverUrl: url }, { allowLocalhost }),
    isCloudConfig({ serverUrl: url, gameId: 'game' }, { allowLocalhost }),
    isGameAccountConfig({ issuer: url }, { allowLocalhost }),
  ]
  expect([new Set(verdicts(false)), new Set(verdicts(true))]).toEqual([
    new Set([published]),
    new Set([local]),
  ])
})

test.each([
  { maxClients: 99 },
  { gameId: '..' },
  { roomPolicy: 'drop-in' },
  { mode: 'realtime', adapterId: 'owner' },
  { more: 1 },
])('a deployment with %o is not valid', (change) =>
  expect(isMultiplayerManifestConfig({ ...deployment, ...change })).toBe(false),
)

test.each([
  { points: '0,0 1,1 3,3 4,4 2,2', wins: true },
  { points: '0,4 1,3 2,2 3,1 4,0', wins: true },
  { points: '12,0 13,0 14,0 0,1 1,1', wins: false },
])('gomoku: $points', ({ points, wins }) => {
  const room = simulateRoom(gomoku)
  const [black, white] = room.state.order as [string, string]
  for (const [index, point] of points.split(' ').entries()) {
    const [x, y] = point.split(',').map(Number)
    expect(room.send(black, 'place', { x, y })).toEqual({ ok: true })
    expect(room.send(white, 'place', { x, y }).ok).toBe(false)
    room.send(white, 'place', { x: 2 * index, y: 14 })
  }
  expect(room.result?.winners).toEqual(wins ? [black] : undefined)
})

test('stones goes on without a player who left in their turn', () => {
  const room = simulateRoom(stones, { players: 3 })
  const [first, second] = room.state.order
  room.leave(first!)
  expect([room.status, room.state.turn]).toEqual(['playing', second])
})

test('in roam a forged input is no faster, and the world has edges', () => {
  const room = simulateRoom(roam)
  room.state.players.p1 = { x: 1700, y: 0 }
  room.setInput('p1', { x: 1e9, y: 0 })
  room.advance(1000)
  expect(room.state.players.p1).toEqual({ x: 1900, y: 0 })
  room.advance(1000)
  expect(room.state.players.p1).toEqual({ x: 2000, y: 0 })
})

let outside = 0
test.each([
  { value: () => Math.random(), error: 'Use ctx.random().' },
  { value: () => Date.now(), error: 'Use ctx.now.' },
  { value: () => outside++, error: 'two different states' },
  { value: () => new Set(), error: '"value" holds a Set' },
  { value: () => Number('x'), error: '"value" holds NaN' },
])('a simulated room finds: $error', ({ value, error }) => {
  const rules = defineRealtimeGame<{ value?: unknown }>({
    players: { min: 1, max: 1 },
    setup: () => ({}),
    step: (state) => (state.value = value()),
  })
  expect(() => simulateRoom(rules).tick()).toThrow(error)
})

test('the smoother glides between states, jumps over long distances, and starts afresh after a pause', () => {
  const smoother = createSmoother<{ x: number; y: number; name: string }>({ delayMs: 100, snapDistance: 50 })
  smoother.push({ x: 0, y: 0, name: 'a' }, 0)
  smoother.push({ x: 10, y: 300, name: 'b' }, 50)
  expect(smoother.sample(125)).toEqual({ x: 5, y: 300, name: 'b' })
  smoother.push({ x: 20, y: 300, name: 'b' }, 5000)
  expect([smoother.sample(5050)!.x, smoother.sample(9000)!.x]).toEqual([15, 20])
})
