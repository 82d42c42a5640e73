import { defineGame, type Rules } from '../src/define-game.ts'

export const BOARD_SIZE = 15

export interface GomokuState {
  /** Row by row: the point (x, y) is at `y * BOARD_SIZE + x`. 0 is empty, 1 black, 2 white. */
  board: number[]
  /** Black's id, then white's. Colours are drawn by lot each round, and black begins. */
  order: string[]
  /** The id of the player to move. */
  turn: string
  lastMove: { x: number; y: number } | null
  /** The winning stones, as indexes into `board`. */
  line: number[]
}

const DIRECTIONS = [
  [1, 0],
  [0, 1],
  [1, 1],
  [1, -1],
] as const

/** Five or more in a row win. The game service runs these rules; a page needs only the constants and types. */
export const gomoku: Rules<GomokuState> = defineGame<GomokuState>({
  players: { min: 2, max: 2 },
  setup(ctx) {
    const order = ctx.shuffle(ctx.players)
    const board = Array.from({ length: BOARD_SIZE ** 2 }, () => 0)
    return { board, order, turn: order[0]!, lastMove: null, line: [] }
  },
  commands: {
    place(state, point: { x: number; y: number } | undefined, ctx) {
      if (ctx.playerId !== state.turn) return ctx.reject('It is not your turn.')
      if (!point || !isOnBoard(point.x, point.y)) return ctx.reject('That point is not on the board.')
      const { x, y } = point
      if (state.board[y * BOARD_SIZE + x] !== 0) return ctx.reject('That point is taken.')

      const colour = state.order.indexOf(ctx.playerId) + 1
      state.board[y * BOARD_SIZE + x] = colour
      state.lastMove = { x, y }
      state.turn = state.order[colour % 2]!
      state.line = winningLine(state.board, x, y)
      if (state.line.length > 0) ctx.finish({ winners: [ctx.playerId], reason: 'five_in_a_row' })
      else if (!state.board.includes(0)) ctx.finish({ reason: 'draw' })
    },
  },
})

function isOnBoard(x: number, y: number) {
  return [x, y].every((value) => Number.isInteger(value) && value >= 0 && value < BOARD_SIZE)
}

function winningLine(board: number[], x: number, y: number) {
  const colour = board[y * BOARD_SIZE + x]
  const run = (dx: number, dy: number, px = x + dx, py = y + dy): number[] =>
    isOnBoard(px, py) && board[py * BOARD_SIZE + px] === colour
      ? [py * BOARD_SIZE + px, ...run(dx, dy, px + dx, py + dy)]
      : []
  const lines = DIRECTIONS.map(([dx, dy]) => [...run(-dx, -dy).reverse(), y * BOARD_SIZE + x, ...run(dx, dy)])
  return lines.find((line) => line.length >= 5) ?? []
}
