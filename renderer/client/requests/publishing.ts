import { apiRequest } from '../api-request.ts'
import { json, route } from '../route.ts'

/** What would be published: the files that a player downloads. */
export function getPublishContents(projectId: string): Promise<unknown> {
  return apiRequest(route`/projects/${projectId}/publish/contents`)
}

export function publishProject(projectId: string, accessToken: string, fields: object): Promise<unknown> {
  return apiRequest(route`/projects/${projectId}/publish`, json('POST', { accessToken, ...fields }))
}
