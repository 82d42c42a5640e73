import type { GameMetadata } from '#shared/publish/published-game.ts'
import { request } from '../request.ts'

/** What would be published: the files that a player downloads. */
export function getPublishContents(projectId: string, signal?: AbortSignal) {
  return request('GET /projects/:projectId/publish/contents', { params: { projectId }, signal })
}

export async function isPublishing(projectId: string) {
  const { publishing } = await request('GET /projects/:projectId/publish/state', { params: { projectId } })
  return publishing
}

export function publishProject(projectId: string, accessToken: string, metadata: GameMetadata) {
  return request('POST /projects/:projectId/publish', {
    params: { projectId },
    body: { ...metadata, accessToken },
  })
}
