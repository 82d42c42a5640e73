import type { CommunityListOptions } from '#shared/publish/community.ts'
import type { GameMetadata } from '#shared/publish/published-game.ts'
import { ifNotFound, request, requestBytes } from '../request.ts'

// Requests for published games and the person's account. A signed-in person also sees their own likes and unlisted
// games.

/** Reads carry the account's token in a header; changes carry it in their body. */
export function publishTokenHeader(accessToken?: string): Record<string, string> {
  return accessToken ? { 'x-publish-access-token': accessToken } : {}
}

export function listCommunityGames(
  accessToken?: string,
  { limit, excludeGameId }: CommunityListOptions = {},
) {
  return request('GET /community/games', {
    query: { metrics: 'true', limit, excludeGameId },
    headers: publishTokenHeader(accessToken),
  })
}

export function getCommunityGame(gameId: string, accessToken?: string) {
  return request('GET /community/games/:gameId', {
    params: { gameId },
    query: { metrics: 'true' },
    headers: publishTokenHeader(accessToken),
  })
}

export function getCommunityDeploymentCover(gameId: string, deploymentId: string, accessToken?: string) {
  return requestBytes('GET /community/games/:gameId/deployments/:deploymentId/cover', {
    params: { gameId, deploymentId },
    headers: publishTokenHeader(accessToken),
  }).catch(ifNotFound)
}

export function getCommunityAuthor(authorId: string, accessToken?: string) {
  return request('GET /community/authors/:authorId', {
    params: { authorId },
    headers: publishTokenHeader(accessToken),
  })
}

export function listMyCommunityGames(accessToken?: string) {
  return request('GET /community/me/games', { headers: publishTokenHeader(accessToken) })
}

/** Whether a name is valid and free for a game's page. */
export function checkCommunityGameName(name: string, gameId: string, accessToken?: string) {
  return request('GET /community/game-names/:name', {
    params: { name },
    query: { gameId },
    headers: publishTokenHeader(accessToken),
  })
}

export function listCommunityComments(gameId: string, cursor?: string) {
  return request('GET /community/games/:gameId/comments', { params: { gameId }, query: { cursor } })
}

export function setCommunityGameLike(gameId: string, accessToken: string, liked: boolean) {
  return request('PUT /community/games/:gameId/like', { params: { gameId }, body: { accessToken, liked } })
}

export function postCommunityComment(gameId: string, accessToken: string, body: string) {
  return request('POST /community/games/:gameId/comments', {
    params: { gameId },
    body: { accessToken, body },
  })
}

export function deleteCommunityComment(commentId: string, accessToken: string) {
  return request('DELETE /community/comments/:commentId', { params: { commentId }, body: { accessToken } })
}

export function unpublishCommunityGame(gameId: string, accessToken: string) {
  return request('DELETE /community/games/:gameId', { params: { gameId }, body: { accessToken } })
}

export function updateCommunityGame(gameId: string, accessToken: string, metadata: GameMetadata) {
  return request('PUT /community/games/:gameId', { params: { gameId }, body: { accessToken, ...metadata } })
}

export function setCommunityGameName(gameId: string, accessToken: string, name: string) {
  return request('PUT /community/games/:gameId/name', { params: { gameId }, body: { accessToken, name } })
}

export function getAccountProfile(accessToken?: string) {
  return request('GET /account/profile', { headers: publishTokenHeader(accessToken) })
}

export function updateAccountProfile(accessToken: string | undefined, displayName: string) {
  return request('PATCH /account/profile', {
    body: { displayName },
    headers: publishTokenHeader(accessToken),
  })
}
