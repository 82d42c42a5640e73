import type { FastifyRequest } from 'fastify'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import { refusedAs } from '../../core/http/refused-as.ts'
import { ADMISSIONS, type Admission } from './route-admissions.ts'
import type { CheckpointRouteServices } from './services.ts'

const VERSION_HEADER = 'x-workspace-version'

type Services = Pick<CheckpointRouteServices, 'store' | 'writes' | 'projects' | 'agents'>

/** Puts the write gate in front of every route of a project. */
export function admitProjectRequests(server: HttpServer, services: Services) {
  const { writes } = services

  server.addHook('preHandler', async (request, reply) => {
    const projectId = projectOf(request)
    if (projectId === undefined) return
    reply.header(VERSION_HEADER, writes.version(projectId))
    if (admissionOf(request) === 'free') return
    await admit(request, projectId, services).catch(refusedAs(409))
  })

  server.addHook('onSend', async (request, reply) => {
    const projectId = projectOf(request)
    // A restore may have started or ended meanwhile. Other replies keep the version that their content belongs to.
    if (projectId !== undefined && admissionOf(request) === 'free') {
      reply.header(VERSION_HEADER, writes.version(projectId))
    }
  })
}

function projectOf({ params }: FastifyRequest): string | undefined {
  return (params as { projectId?: string } | undefined)?.projectId
}

/** Decided by the route's pattern, since a file may have any name. */
function admissionOf({ method, routeOptions }: FastifyRequest): Admission {
  return (ADMISSIONS as Partial<Record<string, Admission>>)[`${method} ${routeOptions.url}`] ?? 'reads'
}

async function admit(request: FastifyRequest, projectId: string, services: Services): Promise<void> {
  const { writes, projects, agents } = services
  const admission = admissionOf(request)
  const { url = '' } = request.routeOptions
  const header = request.headers[VERSION_HEADER]
  const version = typeof header === 'string' ? header : undefined

  const project = projects.get(projectId)
  // Opening a canvas may write what it lacks.
  const mayWrite = request.method !== 'GET' || url.startsWith('/projects/:projectId/canvas')
  if (project && mayWrite && (await isInterrupted(project, services))) throw new UnfinishedRestoreError()

  if (admission === 'talks') {
    if (request.method === 'GET') return
    if (!agents.isProjectBusy(projectId)) await writes.untilFree(projectId)
    writes.assertVersion(projectId, version)
    return
  }
  if (admission === 'builds') await agents.turnsClosed(projectId)
  const isWhole = admission === 'copies'
  const isRead = admission === 'reads' || isWhole
  const leave = await writes.enter(projectId, {
    isRead,
    isWhole,
    version,
    route: `${request.method} ${url}`,
  })
  if (admission === 'waits' || admission === 'builds') leave()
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
