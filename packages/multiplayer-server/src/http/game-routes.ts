/*
 * Maps the HTTP API of a game onto the identity, room and data services. Routes that act for a
 * player first turn the Authorization header into a visitor of the game in the path, then check
 * names and bodies against schemas, and only then call a service. Seat and score requests also
 * pass a limit per player. Failures are thrown, and the app's error handler answers them.
 */
import type { Express, Request } from 'express'
import Type from 'typebox'
import { BrivaltoError } from '../../../game-sdk/src/errors.ts'
import { isGameId, MAX_TICK_MS, MIN_TICK_MS } from '../../../game-sdk/src/manifest.ts'
import { LIMITS, NAME_PATTERN, WINS_BOARD } from '../../../game-sdk/src/protocol.ts'
import type { MemoryGameDataStore } from '../game-data.ts'
import type { Identities, Visitor } from '../identities.ts'
import { RateLimit } from '../rate-limit.ts'
import { checker } from '../refusal.ts'
import type { RoomDirectory } from '../rooms/directory.ts'

export interface GameServices {
  identities: Identities
  rooms: RoomDirectory
  gameData: MemoryGameDataStore
}

const checkName = checker(Type.String({ pattern: NAME_PATTERN }), 'That is not a valid name.')
/**
 * Only `action` is required here. Whether the other fields suit that action is left to
 * `rooms.reserve`.
 */
const checkSeatRequest = checker(
  Type.Object({
    action: Type.Enum(['create', 'join', 'match', 'resume']),
    code: Type.Optional(Type.String()),
    name: Type.Optional(Type.String({ maxLength: 1000 })),
    isPublic: Type.Optional(Type.Boolean()),
    minPlayers: Type.Optional(Type.Integer({ minimum: 1 })),
    tickMs: Type.Optional(Type.Integer({ minimum: MIN_TICK_MS, maximum: MAX_TICK_MS })),
  }),
  'That is not a request for a seat.',
)
const checkSave = checker(
  Type.Object({ value: Type.Optional(Type.Unknown()), updatedAt: Type.Integer({ minimum: 1 }) }),
  'That is not a save.',
)
const checkScore = checker(
  Type.Object({ score: Type.Number(), order: Type.Enum(['desc', 'asc']) }),
  'A score is a finite number, and its order "desc" or "asc".',
)
const checkLimit = checker(
  Type.Integer({ minimum: 1, maximum: LIMITS.topEntries }),
  `The limit is a whole number from 1 to ${LIMITS.topEntries}.`,
)
const MAX_LIMITED_PLAYERS = 10_000

/** Guests, seats, saves and leaderboards. No route registers a deployment. */
export function gameRoutes(app: Express, { identities, rooms, gameData }: GameServices) {
  // Passing the game id makes a token issued for another game fail as "unauthorized".
  const visitorOf = (request: Request<{ gameId: string }>) =>
    identities.verify(request.headers.authorization, request.params.gameId)
  // Each limiter keeps its own counts for as long as the app lives, so seats and scores don't use
  // up each other's allowance. A player starts with 120 seat requests and regains 120 / 60,000 =
  // 0.002 per millisecond, or one every half second.
  const limitSeats = perPlayer(120, 'Rooms are joined too often.')
  const limitScores = perPlayer(
    LIMITS.scoresPerMinute,
    `A player submits at most ${LIMITS.scoresPerMinute} scores a minute.`,
  )

  app.post('/v1/games/:gameId/guests', ({ params }, response) => {
    // The id is signed into the guest's token, so it is checked before anything is issued.
    if (!isGameId(params.gameId)) throw new BrivaltoError('invalid_request', 'That is not a game id.')
    response.json(identities.newGuest(params.gameId))
  })

  app.get('/v1/games/:gameId/deployments/:deploymentId', ({ params }, response) => {
    response.json(rooms.deployment(params))
  })
  app.post('/v1/games/:gameId/deployments/:deploymentId/seats', async (request, response) => {
    // The allowance is spent before the deployment is looked up and the body checked, so a
    // malformed request counts too.
    const visitor = limitSeats(visitorOf(request))
    response.json(
      await rooms.reserve(rooms.deployment(request.params), visitor, checkSeatRequest(request.body)),
    )
  })

  app.get('/v1/games/:gameId/saves', (request, response) => {
    response.json({ saves: gameData.saves(visitorOf(request)) })
  })
  app.put('/v1/games/:gameId/saves/:key', (request, response) => {
    response.json(
      gameData.putSave(visitorOf(request), checkName(request.params.key), checkSave(request.body)),
    )
  })

  app.get('/v1/games/:gameId/leaderboards/:board', ({ params, query }, response) => {
    // Without a limit the answer has up to 10 entries. `limit=abc` becomes NaN and an empty limit
    // becomes 0, and the check refuses both.
    response.json({
      entries: gameData.top(params.gameId, params.board, checkLimit(Number(query.limit ?? 10))),
    })
  })
  app.get('/v1/games/:gameId/leaderboards/:board/me', (request, response) => {
    response.json({ entry: gameData.entry(visitorOf(request), request.params.board) })
  })
  app.post('/v1/games/:gameId/leaderboards/:board/scores', (request, response) => {
    // The token is verified first, then the score allowance is taken, then the board's name is
    // checked. A refused submission to the wins board therefore still counts towards the limit.
    const [visitor, board] = [limitScores(visitorOf(request)), checkName(request.params.board)]
    if (board === WINS_BOARD)
      throw new BrivaltoError('not_allowed', `The game service keeps the leaderboard "${WINS_BOARD}" itself.`)
    response.json(gameData.submit(visitor, board, checkScore(request.body)))
  })
}

/**
 * Returns a function that hands its visitor back, so it can wrap `visitorOf` in an expression.
 * When nothing is left it throws, and the caller goes no further.
 */
function perPlayer(countPerMinute: number, message: string) {
  const limits = new Map<string, RateLimit>()
  return (visitor: Visitor) => {
    // The game is part of the key because a test account's id comes from its name alone and is the
    // same in every game.
    const key = `${visitor.gameId}/${visitor.id}`
    const limit = limits.get(key) ?? new RateLimit(countPerMinute, 60_000)
    limits.set(key, limit)
    // Setting an existing key keeps its place in a Map, so the first key is the one added longest
    // ago. Player 10,001 pushes it out, which bounds the memory; the entry just added is last and
    // stays.
    if (limits.size > MAX_LIMITED_PLAYERS) limits.delete(limits.keys().next().value!)
    limit.take(message)
    return visitor
  }
}
