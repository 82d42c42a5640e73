import type { FastifyRequest } from 'fastify'
import type { Route } from '#shared/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import type { CheckpointRouteServices } from './services.ts'

const VERSION_HEADER = 'x-workspace-version'
/**
 * Route sections that skip the gate: they lock the workspace themselves, run inside the operation that holds it, or
 * touch no workspace file. Matched on the route's pattern, since a file may have any of these names.
 */
const EXEMPT_SECTIONS = new Set([
  'checkpoints',
  'plugin-assistant',
  'plugin-browser-open',
  'plugin-changes',
  'plugin-commands',
  'plugin-data',
  'plugin-library',
  'plugin-media',
  'plugin-models',
  'plugin-net',
  'plugin-page-tools',
  'plugin-panel-captures',
  'plugin-panel-open',
  'plugin-panels',
  'plugin-storage',
  'tuning',
])
const EXEMPT_ENDINGS = new Set(['events', 'cancel'])
/**
 * Routes that wait for a model, a vendor, an upload, packages, a build or a game. They pass the gate without holding the
 * workspace, and write to it through `ProjectWrites.write`.
 */
const WAITING_ROUTES = new Set<string>([
  'POST /projects/:projectId/asset-sources/search',
  'POST /projects/:projectId/assets/source',
  'POST /projects/:projectId/attachments',
  'POST /projects/:projectId/build',
  'POST /projects/:projectId/canvas/boards/:boardId/nodes/:nodeId/generate',
  'POST /projects/:projectId/canvas/boards/:boardId/nodes/:nodeId/regenerate',
  'POST /projects/:projectId/canvas/documents/:id/generate',
  'POST /projects/:projectId/canvas/media',
  'POST /projects/:projectId/canvas/tables/:id/generate',
  'POST /projects/:projectId/canvas/text/generate',
  'POST /projects/:projectId/preview',
  'DELETE /projects/:projectId/preview',
  'POST /projects/:projectId/publish',
] satisfies Route[])
/** Requests that read the workspace as it is, also from a project list that doesn't know its version. */
const READING_POSTS = new Set(['duplicate', 'export'])

type Services = Pick<CheckpointRouteServices, 'store' | 'writes' | 'projects' | 'agents'>

/** Puts the write gate in front of every route of a project. */
export function admitProjectRequests(server: HttpServer, services: Services) {
  const { writes } = services

  server.addHook('preHandler', async (request, reply) => {
    const projectId = projectOf(request)
    if (projectId === undefined) return
    reply.header(VERSION_HEADER, writes.version(projectId))
    if (isExempt(request)) return
    await admit(request, projectId, services).catch(refusedAs(409))
  })

  server.addHook('onSend', async (request, reply) => {
    const projectId = projectOf(request)
    // A restore may have started or ended meanwhile. Other replies keep the version that their content belongs to.
    if (projectId !== undefined && isExempt(request)) {
      reply.header(VERSION_HEADER, writes.version(projectId))
    }
  })
}

function projectOf({ params }: FastifyRequest): string | undefined {
  return (params as { projectId?: string } | undefined)?.projectId
}

/** The pattern's names after "/projects/:projectId". */
function routeNames({ routeOptions }: FastifyRequest): string[] {
  return routeOptions.url?.split('/').slice(3) ?? []
}

function isExempt(request: FastifyRequest): boolean {
  const names = routeNames(request)
  const [section, ...rest] = names
  if (section === undefined) return request.method === 'DELETE' // removing the project
  if (EXEMPT_SECTIONS.has(section) || EXEMPT_ENDINGS.has(names.at(-1)!)) return true
  if (section === 'conversations') return rest.includes('checkpoints')
  if (section === 'publish' && request.method === 'DELETE') return true // cancelling it
  if (section === 'plugins') return rest.at(-1) === 'fork'
  return section === 'plugin-files' && request.method !== 'GET'
}

async function admit(request: FastifyRequest, projectId: string, services: Services): Promise<void> {
  const { writes, projects, agents } = services
  const names = routeNames(request)
  const [section] = names
  const header = request.headers[VERSION_HEADER]
  const version = typeof header === 'string' ? header : undefined

  const project = projects.get(projectId)
  const mayWrite = request.method !== 'GET' || section === 'canvas' || section === 'preview'
  if (project && mayWrite && (await isInterrupted(project, services))) throw new UnfinishedRestoreError()

  // Exempt to avoid a deadlock: a turn's closing snapshot would wait for a message that waits for the closing.
  if (section === 'conversations') {
    if (request.method === 'GET') return
    if (!agents.isProjectBusy(projectId)) await writes.untilFree(projectId)
    writes.assertVersion(projectId, version)
    return
  }
  // What a build writes must not count as the last turn's.
  if (['publish', 'build'].includes(names.at(-1)!)) await agents.turnsClosed(projectId)
  const isWhole = READING_POSTS.has(section!)
  // The game that a lease starts or keeps running writes beside the gate anyway.
  const isRead = request.method === 'GET' || isWhole || names.includes('leases')
  const route = `${request.method} ${request.routeOptions.url}`
  const leave = await writes.enter(projectId, { isRead, isWhole, version, route })
  if (WAITING_ROUTES.has(route)) leave()
  else writes.track(request, leave)
}

/** While a restore is under way, it isn't interrupted: the gate makes requests wait for it, or refuses them. */
async function isInterrupted(project: ProjectRecord, { store, writes }: Services): Promise<boolean> {
  const isUnderWay = () => writes.isMutating(project.id)
  return !isUnderWay() && (await store.unfinished(project)) !== undefined && !isUnderWay()
}

class UnfinishedRestoreError extends Error {
  readonly statusCode = 409
  readonly code = 'workspace_recovery'

  constructor() {
    super('Recover the interrupted file restore before changing this workspace.')
  }
}
