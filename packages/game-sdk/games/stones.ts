import { defineGame, type Rules } from '../src/define-game.ts'

export const STONES = 21
export const MAX_TAKE = 3

export interface StonesState {
  remaining: number
  /** Player ids in the order of their turns, drawn by lot each round. */
  order: string[]
  turn: string
  lastMove: { playerId: string; count: number } | null
}

/** Players take one to three stones in turn, and whoever takes the last one wins. */
export const stones: Rules<StonesState> = defineGame<StonesState>({
  players: { min: 2, max: 8 },
  setup(ctx) {
    const order = ctx.shuffle(ctx.players)
    return { remaining: STONES, order, turn: order[0]!, lastMove: null }
  },
  commands: {
    take(state, move: { count: number } | undefined, ctx) {
      if (ctx.playerId !== state.turn) return ctx.reject('It is not your turn.')
      const [count, most] = [move?.count ?? 0, Math.min(MAX_TAKE, state.remaining)]
      if (!Number.isInteger(count) || count < 1 || count > most)
        return ctx.reject(`Take 1 to ${most} stones.`)
      state.remaining -= count
      state.lastMove = { playerId: ctx.playerId, count }
      passTurn(state)
      if (state.remaining === 0) ctx.finish({ winners: [ctx.playerId], reason: 'last_stone' })
    },
  },
  onLeave(state, playerId, ctx) {
    if (state.turn === playerId) passTurn(state)
    state.order = state.order.filter((id) => id !== playerId)
    if (state.order.length < 2) ctx.finish({ winners: state.order, reason: 'player_left' })
  },
})

function passTurn(state: StonesState) {
  state.turn = state.order[(state.order.indexOf(state.turn) + 1) % state.order.length]!
}
