/*
 * Builds the Express app that serves one set of game services over HTTP. A request first passes
 * the loopback check, then the JSON parser, then the sign-in, game and developer routes. Handlers
 * refuse by throwing, and `answerFailure`, registered last, turns what was thrown into a JSON body
 * with a status. The order of registration matters: a foreign request is refused before its body
 * is read.
 */
import type { IncomingMessage } from 'node:http'
import express, { type ErrorRequestHandler, type Express, type RequestHandler } from 'express'
import { BrivaltoError } from '../../../game-sdk/src/errors.ts'
import { isLoopbackUrl } from '../../../game-sdk/src/manifest.ts'
import { LIMITS } from '../../../game-sdk/src/protocol.ts'
import { failureOf, statusOf } from '../refusal.ts'
import { developerPage } from './developer-page.ts'
import { gameRoutes, type GameServices } from './game-routes.ts'
import { signInRoutes } from './sign-in.ts'

/**
 * Anchored at both ends, so `localhost:5173` matches and `localhost.example` doesn't.
 */
const LOOPBACK_HOST = /^(?:127\.0\.0\.1|localhost|\[::1\])(?::\d{1,5})?$/i

export function createApp(services: GameServices): Express {
  const app = express().disable('x-powered-by').disable('etag')
  app.use(admitLocalPages)
  // A larger body fails here with status 413, which `answerFailure` reports as "too_large".
  app.use(express.json({ limit: 3 * LIMITS.save + 1024 }))
  signInRoutes(app, services.identities)
  gameRoutes(app, services)
  developerPage(app, services)
  app.use(() => {
    throw new BrivaltoError('not_found', 'The game service has nothing at this address.')
  })
  return app.use(answerFailure)
}

/** Any web page can send requests to this port: under its own origin, or under its own host name by DNS rebinding. */
export function isLocalRequest({ headers: { host = '', origin } }: IncomingMessage): boolean {
  // A missing Host becomes an empty string and fails the pattern, while a missing Origin passes.
  // WebSocket upgrades bypass Express and are put through this same test.
  return LOOPBACK_HOST.test(host) && (origin === undefined || isLoopbackUrl(origin))
}

const admitLocalPages: RequestHandler = (request, response, next) => {
  response.set({ 'cache-control': 'no-store', 'x-content-type-options': 'nosniff' })
  if (!isLocalRequest(request))
    throw new BrivaltoError('not_allowed', 'The local game service answers only pages on this computer.')
  if (request.headers.origin) response.set('access-control-allow-origin', request.headers.origin)
  // A preflight ends in this handler with 204 and never reaches a route.
  if (request.method !== 'OPTIONS') return next()
  response.set({
    'access-control-allow-methods': 'GET, POST, PUT',
    'access-control-allow-headers': 'authorization, content-type',
    'access-control-max-age': '600',
  })
  response.status(204).end()
}

/**
 * Express recognises an error handler by its four parameters, so the unused ones have to stay.
 */
const answerFailure: ErrorRequestHandler = (
  error: Error & { status?: number },
  _request,
  response,
  _next,
) => {
  // Express marks what it could not read with a status.
  const unread =
    error.status === 413
      ? new BrivaltoError('too_large', 'The request is too large.')
      : new BrivaltoError('invalid_request', 'The request could not be read.')
  // Malformed JSON arrives with status 400 and becomes "invalid_request". An error without a
  // status, or with 500 and above, goes to `failureOf` unchanged.
  const failure = failureOf(error.status && error.status < 500 ? unread : error)
  response.status(statusOf(failure)).json(failure)
}
