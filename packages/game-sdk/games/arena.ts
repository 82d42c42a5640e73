import { defineRealtimeGame, type Rules } from '../src/define-game.ts'
import { onCircle, parseDirection, walk, type Point } from './walking.ts'

export const WORLD_SIZE = 1000
export const GOAL_RADIUS = 40
/** Units a second. */
export const SPEED = 200
const START_RADIUS = 450

export interface ArenaState {
  players: Record<string, Point>
}

/** Players start on a ring, and the first to reach the centre wins. Those who arrive in the same tick share the win. */
export const arena: Rules<ArenaState, ArenaState, Point> = defineRealtimeGame<ArenaState, Point>({
  players: { min: 2, max: 8 },
  parseInput: parseDirection,
  setup: ({ players }) => ({
    players: Object.fromEntries(
      players.map((id, index) => [id, onCircle(index / players.length, START_RADIUS, WORLD_SIZE)]),
    ),
  }),
  onJoin(state, playerId, ctx) {
    state.players[playerId] = onCircle(ctx.random(), START_RADIUS, WORLD_SIZE)
  },
  onLeave(state, playerId) {
    delete state.players[playerId]
  },
  step(state, inputs, ctx) {
    const winners = ctx.players.filter((id) => {
      const [player, input] = [state.players[id]!, inputs[id]]
      if (input) walk(player, input, SPEED * ctx.dt, WORLD_SIZE)
      return Math.hypot(player.x - WORLD_SIZE / 2, player.y - WORLD_SIZE / 2) <= GOAL_RADIUS
    })
    if (winners.length > 0) ctx.finish({ winners, reason: 'reached_centre' })
  },
})
