/*
 * Sends the requests for publishing a project through `request`, with the id in `params` for the
 * route's `:projectId`; the two reads can be aborted, cancelling and publishing can't.
 */
import type { GameMetadata } from '#shared/publish/published-game.ts'
import { request } from '../request.ts'

/** What would be published: the files that a player downloads. */
export function getPublishContents(projectId: string, signal?: AbortSignal) {
  return request('GET /projects/:projectId/publish/contents', { params: { projectId }, signal })
}

export function getPublishState(projectId: string, signal?: AbortSignal) {
  return request('GET /projects/:projectId/publish/state', { params: { projectId }, signal })
}

export function cancelPublishing(projectId: string) {
  return request('DELETE /projects/:projectId/publish', { params: { projectId } })
}

export function publishProject(projectId: string, accessToken: string, metadata: GameMetadata) {
  // The token comes after the spread, so it wins over a metadata field of the same name.
  return request('POST /projects/:projectId/publish', {
    params: { projectId },
    body: { ...metadata, accessToken },
  })
}
