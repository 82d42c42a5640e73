import type { FastifyRequest } from 'fastify'
import Type from 'typebox'
import { accountNameProblem, normalizeAccountName } from '#shared/core/account-names.ts'
import {
  AccountToken,
  GameDetails,
  LikeChange,
  NewComment,
  NewDisplayName,
  NewGameName,
} from '#shared/publish/api.ts'
import { hasGamePage } from '#shared/publish/publish-v1.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import { publishFailure, RemotePublishError, requireTitle } from '../errors.ts'
import type { Publisher } from './publisher.ts'

type Projects = Pick<ProjectManager, 'list' | 'setPublication' | 'renamePublication' | 'fillPublicationPage'>

const id = Type.String({ minLength: 1, maxLength: 200 })
const metrics = Type.Optional(Type.String())
const ListQuery = Type.Object({
  metrics,
  limit: Type.Optional(Type.String({ pattern: '^([1-9]|[1-4][0-9]|50)$' })),
  excludeGameId: Type.Optional(id),
})

/** Forwards to the publisher, and keeps the projects' publications in step with what changed there. */
export function registerCommunityRoutes(server: HttpServer, publisher: Publisher, projects: Projects) {
  readingRoutes(server, publisher)
  reactionRoutes(server, publisher)
  ownerRoutes(server, publisher, projects)
  accountRoutes(server, publisher)
}

function readingRoutes(server: HttpServer, publisher: Publisher) {
  route(server, 'GET /community/games', { query: ListQuery }, (request) => {
    const { metrics, limit, excludeGameId } = request.query
    const options = { limit: limit === undefined ? undefined : Number(limit), excludeGameId }
    return answer(publisher.community(metrics === 'true', optionalToken(request), options))
  })

  route(server, 'GET /community/games/:gameId', { query: Type.Object({ metrics }) }, (request) =>
    answer(
      publisher.communityGame(
        request.params.gameId,
        request.query.metrics === 'true',
        optionalToken(request),
      ),
    ),
  )

  route(server, 'GET /community/authors/:authorId', (request) =>
    answer(publisher.profile(request.params.authorId, optionalToken(request))),
  )

  route(server, 'GET /community/games/:gameId/deployments/:deploymentId/cover', async (request, reply) => {
    const { gameId, deploymentId } = request.params
    const token = optionalToken(request)
    const cover = await answer(publisher.communityGameCover(gameId, deploymentId, token))
    return reply
      .type('image/webp')
      .header('x-content-type-options', 'nosniff')
      .header('cache-control', token ? 'private, no-store' : 'private, max-age=31536000, immutable')
      .send(cover)
  })
}

function reactionRoutes(server: HttpServer, publisher: Publisher) {
  route(server, 'PUT /community/games/:gameId/like', { body: LikeChange }, ({ params, body }) =>
    answer(publisher.setLike(params.gameId, body.accessToken, body.liked)),
  )

  const query = Type.Object({ cursor: Type.Optional(id) })
  route(server, 'GET /community/games/:gameId/comments', { query }, (request) =>
    answer(publisher.comments(request.params.gameId, request.query.cursor)),
  )

  route(
    server,
    'POST /community/games/:gameId/comments',
    { body: NewComment, status: 201 },
    ({ params, body }) => answer(publisher.addComment(params.gameId, body.accessToken, body.body)),
  )

  route(server, 'DELETE /community/comments/:commentId', { body: AccountToken }, ({ params, body }) =>
    answer(publisher.deleteComment(params.commentId, body.accessToken)),
  )
}

function ownerRoutes(server: HttpServer, publisher: Publisher, projects: Projects) {
  const projectsOf = (gameId: string) =>
    projects.list().filter(({ publication }) => publication?.gameId === gameId)

  route(server, 'GET /community/me/games', (request) => answer(myGames(requiredToken(request))))
  route(server, 'PUT /community/games/:gameId', { body: GameDetails }, ({ params, body }) =>
    answer(edit(params.gameId, body)),
  )
  route(server, 'DELETE /community/games/:gameId', { body: AccountToken }, ({ params, body }) =>
    answer(unpublish(params.gameId, body)),
  )
  route(server, 'PUT /community/games/:gameId/name', { body: NewGameName }, ({ params, body }) =>
    answer(rename(params.gameId, body)),
  )
  route(server, 'GET /community/game-names/:name', { query: Type.Object({ gameId: id }) }, (request) =>
    answer(publisher.gameNameAvailability(request.params.name, request.query.gameId, requiredToken(request))),
  )

  /** Also gives publications from before games had pages their page. */
  async function myGames(token: string) {
    const profile = await publisher.myGames(token)
    for (const { id: gameId, name, pageUrl } of profile.games.filter(hasGamePage)) {
      for (const project of projectsOf(gameId)) {
        if (!hasGamePage(project.publication!))
          await projects.fillPublicationPage(project.id, { gameId, name, pageUrl })
      }
    }
    return profile
  }

  async function edit(gameId: string, { accessToken, title, description = '' }: GameDetails) {
    const metadata = { title: requireTitle(title), description: description.trim() }
    await publisher.updateCommunityGame(gameId, accessToken, metadata)
    for (const project of projectsOf(gameId))
      await projects.setPublication(project.id, { ...project.publication!, ...metadata })
    return metadata
  }

  async function unpublish(gameId: string, { accessToken }: AccountToken) {
    await publisher.unpublish(gameId, accessToken)
    for (const project of projectsOf(gameId)) await projects.setPublication(project.id, undefined)
  }

  async function rename(gameId: string, body: NewGameName) {
    const { id: renamedId, name, pageUrl } = await publisher.setGameName(gameId, body.accessToken, body.name)
    for (const project of projectsOf(gameId))
      await projects.renamePublication(project.id, { gameId: renamedId, name, pageUrl })
    return { name, pageUrl }
  }
}

function accountRoutes(server: HttpServer, publisher: Publisher) {
  route(server, 'GET /account/profile', (request) => answer(publisher.accountProfile(requiredToken(request))))

  route(server, 'PATCH /account/profile', { body: NewDisplayName }, (request) => {
    const name = normalizeAccountName(request.body.displayName)
    if (accountNameProblem(name)) throw new RemotePublishError('Choose another name', 400, 'invalid_name')
    return answer(publisher.renameAccount(requiredToken(request), name))
  })
}

/** Answers any failure that is not a publisher's refusal with 502. */
function answer<Answer>(work: Promise<Answer>): Promise<Answer> {
  return work.catch((error: unknown) => {
    throw publishFailure(error, 502)
  })
}

function optionalToken({ headers }: Pick<FastifyRequest, 'headers'>) {
  const token = headers['x-publish-access-token']
  return typeof token === 'string' && token ? token : undefined
}

function requiredToken(request: Pick<FastifyRequest, 'headers'>) {
  const token = optionalToken(request)
  if (!token) throw new RemotePublishError('Sign in to manage your games', 401, 'authentication_required')
  return token
}
