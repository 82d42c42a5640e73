/*
 * Connects the HTTP routes for browser settings and project records to their stores. A project
 * route first turns the id in its path into the project's storage folder, then passes on the body
 * or the fields it needs from it. Errors thrown by the stores carry their own status code, so the
 * handlers have no error handling.
 */
import { asRecord } from '#shared/core/record.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { findProject } from '../../core/http/find-project.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { route } from '../../core/http/route.ts'
import type { BrowserSettingsStore, ProjectBrowserStore } from './index.ts'

interface Services {
  projects: { get(id: string): ProjectRecord | undefined }
  settings: BrowserSettingsStore
  records: ProjectBrowserStore
}

/** The stores check the bodies, by the same rules as their files. */
export function browserRoutes(server: HttpServer, { projects, settings, records }: Services) {
  // Runs on each request, so the folder comes from the project's current record.
  const folder = (params: { projectId: string }) => findProject(projects, params).storagePath

  route(server, 'GET /settings/browser', () => settings.get())
  route(server, 'PUT /settings/browser', ({ body }) => settings.set(body))
  route(server, 'GET /projects/:projectId/browser', ({ params }) => records.get(folder(params)))
  route(server, 'PUT /projects/:projectId/browser/tabs', ({ params, body }) =>
    records.setTabs(folder(params), body),
  )
  route(server, 'POST /projects/:projectId/browser/visits', ({ params, body }) =>
    records.visit(folder(params), asRecord(body).url, asRecord(body).title),
  )
  // The address to forget travels in the body, not in the path. The route ending in `/all` clears
  // the whole list.
  route(server, 'DELETE /projects/:projectId/browser/visits', ({ params, body }) =>
    records.forget(folder(params), asRecord(body).url),
  )
  route(server, 'DELETE /projects/:projectId/browser/visits/all', ({ params }) =>
    records.clearVisits(folder(params)),
  )
}
