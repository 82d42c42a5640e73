/*
 * Reads and changes what is kept for the browser of one project: its open tabs and its visited
 * pages.
 */
import type { SavedTab } from '#shared/game/api.ts'
import { request } from '../request.ts'

/** The tabs and visited pages of the browser in a project's window. */
export function getProjectBrowser(projectId: string) {
  return request('GET /projects/:projectId/browser', { params: { projectId } })
}

/**
 * Sends the whole list of tabs, not a difference. Without an active tab the field is missing from
 * the JSON body.
 */
export function saveBrowserTabs(projectId: string, tabs: SavedTab[], active: string | undefined) {
  return request('PUT /projects/:projectId/browser/tabs', { params: { projectId }, body: { tabs, active } })
}

export function recordBrowserVisit(projectId: string, url: string, title: string) {
  return request('POST /projects/:projectId/browser/visits', { params: { projectId }, body: { url, title } })
}

/**
 * The page is named in the body by its address. Clearing every visit has a route of its own, so
 * this one always names a page.
 */
export function deleteBrowserVisit(projectId: string, url: string) {
  return request('DELETE /projects/:projectId/browser/visits', { params: { projectId }, body: { url } })
}

export function clearBrowserVisits(projectId: string) {
  return request('DELETE /projects/:projectId/browser/visits/all', { params: { projectId } })
}
