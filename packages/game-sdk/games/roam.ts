import { defineRealtimeGame, type Rules, type RulesContext } from '../src/define-game.ts'
import { onCircle, parseDirection, walk, type Point } from './walking.ts'

export const WORLD_SIZE = 2000
/** Units a second. */
export const SPEED = 200
const START_RADIUS = 120

export interface RoamState {
  players: Record<string, Point>
}

const arrive = (ctx: RulesContext) => onCircle(ctx.random(), START_RADIUS, WORLD_SIZE)

/** Free movement without a goal or an end. */
export const roam: Rules<RoamState, RoamState, Point> = defineRealtimeGame<RoamState, Point>({
  players: { min: 1, max: 8 },
  parseInput: parseDirection,
  setup: (ctx) => ({ players: Object.fromEntries(ctx.players.map((id) => [id, arrive(ctx)])) }),
  onJoin(state, playerId, ctx) {
    state.players[playerId] = arrive(ctx)
  },
  onLeave(state, playerId) {
    delete state.players[playerId]
  },
  step(state, inputs, ctx) {
    for (const id of ctx.players) {
      const input = inputs[id]
      if (input) walk(state.players[id]!, input, SPEED * ctx.dt, WORLD_SIZE)
    }
  },
})
