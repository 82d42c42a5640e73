import { apiRequest } from '../api-request.ts'
import { getBytesIfAny, json, query, route } from '../route.ts'

// Requests for published games and the person's account. A signed-in person also sees their own likes and unlisted
// games.

/** Reads carry the account's token in a header; changes carry it in their body. */
export function publishTokenHeader(accessToken?: string): Record<string, string> {
  return accessToken ? { 'x-publish-access-token': accessToken } : {}
}

export function listCommunityGames(
  accessToken?: string,
  { limit, excludeGameId }: { limit?: number; excludeGameId?: string } = {},
): Promise<unknown> {
  return read(`/community/games${query({ metrics: 'true', limit, excludeGameId })}`, accessToken)
}

export function getCommunityGame(gameId: string, accessToken?: string): Promise<unknown> {
  return read(route`/community/games/${gameId}` + query({ metrics: 'true' }), accessToken)
}

export function getCommunityDeploymentCover(
  gameId: string,
  deploymentId: string,
  accessToken?: string,
): Promise<Blob | undefined> {
  const path = route`/community/games/${gameId}/deployments/${deploymentId}/cover`
  return getBytesIfAny(path, publishTokenHeader(accessToken))
}

export function getCommunityAuthor(authorId: string, accessToken?: string): Promise<unknown> {
  return read(route`/community/authors/${authorId}`, accessToken)
}

export function listMyCommunityGames(accessToken?: string): Promise<unknown> {
  return read('/community/me/games', accessToken)
}

/** Whether a name is valid and free for a game's page. */
export function checkCommunityGameName(name: string, gameId: string, accessToken?: string): Promise<unknown> {
  return read(route`/community/game-names/${name}` + query({ gameId }), accessToken)
}

export function listCommunityComments(gameId: string, cursor?: string): Promise<unknown> {
  return apiRequest(route`/community/games/${gameId}/comments` + query({ cursor }))
}

export function setCommunityGameLike(gameId: string, accessToken: string, liked: boolean): Promise<unknown> {
  return apiRequest(route`/community/games/${gameId}/like`, json('PUT', { accessToken, liked }))
}

export function postCommunityComment(gameId: string, accessToken: string, body: string): Promise<unknown> {
  return apiRequest(route`/community/games/${gameId}/comments`, json('POST', { accessToken, body }))
}

export function deleteCommunityComment(commentId: string, accessToken: string): Promise<unknown> {
  return apiRequest(route`/community/comments/${commentId}`, json('DELETE', { accessToken }))
}

export function unpublishCommunityGame(gameId: string, accessToken: string): Promise<unknown> {
  return apiRequest(route`/community/games/${gameId}`, json('DELETE', { accessToken }))
}

export function updateCommunityGame(gameId: string, accessToken: string, fields: object): Promise<unknown> {
  return apiRequest(route`/community/games/${gameId}`, json('PUT', { accessToken, ...fields }))
}

export function setCommunityGameName(gameId: string, accessToken: string, name: string): Promise<unknown> {
  return apiRequest(route`/community/games/${gameId}/name`, json('PUT', { accessToken, name }))
}

export function getAccountProfile(accessToken?: string): Promise<unknown> {
  return read('/account/profile', accessToken)
}

export function updateAccountProfile(accessToken: string | undefined, displayName: string): Promise<unknown> {
  const headers = publishTokenHeader(accessToken)
  return apiRequest('/account/profile', { ...json('PATCH', { displayName }), headers })
}

function read(path: string, accessToken: string | undefined): Promise<unknown> {
  return apiRequest(path, { headers: publishTokenHeader(accessToken) })
}
