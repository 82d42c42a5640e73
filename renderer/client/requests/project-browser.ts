import { apiRequest } from '../api-request.ts'
import { json, route } from '../route.ts'

export interface BrowserRecord<Tab = unknown, Visit = unknown> {
  tabs: Tab[]
  active?: string
  visits: Visit[]
  problem?: string
}

/** The tabs and visited pages of the browser in a project's window. */
export function getProjectBrowser(projectId: string): Promise<BrowserRecord> {
  return apiRequest(route`/projects/${projectId}/browser`)
}

export function saveBrowserTabs(
  projectId: string,
  tabs: readonly unknown[],
  active: string | undefined,
): Promise<void> {
  return apiRequest(route`/projects/${projectId}/browser/tabs`, json('PUT', { tabs, active }))
}

export function recordBrowserVisit(projectId: string, url: string, title?: string): Promise<void> {
  return apiRequest(route`/projects/${projectId}/browser/visits`, json('POST', { url, title }))
}

export function deleteBrowserVisit(projectId: string, url: string): Promise<void> {
  return apiRequest(route`/projects/${projectId}/browser/visits`, json('DELETE', { url }))
}

export function clearBrowserVisits(projectId: string): Promise<void> {
  return apiRequest(route`/projects/${projectId}/browser/visits/all`, { method: 'DELETE' })
}
