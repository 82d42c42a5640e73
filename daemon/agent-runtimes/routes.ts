import { realpath } from 'node:fs/promises'
import Type from 'typebox'
import {
  AccountProfileChange,
  AccountProfileMove,
  AgentRuntimeChange,
  NewAccountProfile,
} from '#shared/agent/agent-runtimes-api.ts'
import { AGENT_RUNTIME_IDS, isAccountRuntimeId } from '#shared/agent/agent-runtimes.ts'
import { asRecord } from '#shared/core/record.ts'
import { isInside } from '../core/files/contained-path.ts'
import { RequestError } from '../core/http/error-reply.ts'
import type { EventStream, EventStreams } from '../core/http/event-stream.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { alwaysRefusedAs, refusedAs } from '../core/http/refused-as.ts'
import { route } from '../core/http/route.ts'
import { settlesWithin } from '../core/settles-within.ts'
import { canonicalPath } from './paths.ts'
import { BRIDGE_PATH, type BridgeRegistry } from './service/bridge-registry.ts'
import type { AgentRuntimeService } from './service/index.ts'
import { absoluteFolder } from './settings.ts'

const MAX_BRIDGE_BODY_BYTES = 8 * 1024 * 1024
const SLOW_ANSWER_MS = 15_000
const PROGRESS_INTERVAL_MS = 15_000
const RecheckQuery = Type.Object({ recheck: Type.Optional(Type.Unknown()) })
const LoginQuery = Type.Object({ profileId: Type.Optional(Type.String()) })

/** The conversations' open sessions. */
export interface OpenSessions {
  /** Lets go of an agent's idle sessions, so that their next message starts it with the settings as they are then. */
  releaseRuntimeSessions(runtime: string): void
  releaseAccountProfileSessions(runtime: string, profileId: string): Promise<void>
}

interface Services {
  service: AgentRuntimeService
  projects: { list(): readonly { workspacePath: string }[] }
  streams: EventStreams
  sessions: () => OpenSessions
}

export function registerAgentRuntimeRoutes(server: HttpServer, services: Services) {
  accountRoutes(server, services)
  agentRoutes(server, services)
  bridgeRoutes(server, services.service.bridges, services.streams)
}

function agentRoutes(server: HttpServer, { service, sessions }: Services) {
  const knownAgent = async ({ runtimeId }: { runtimeId: string }) => {
    if (!(await service.known(runtimeId))) throw new RequestError(404, 'Coding agent not found')
    return runtimeId
  }

  route(server, 'GET /agent-runtimes', { query: RecheckQuery }, ({ query }) =>
    service.statuses(query.recheck === '1'),
  )
  route(
    server,
    'PATCH /agent-runtimes/:runtimeId',
    { body: AgentRuntimeChange },
    async ({ params, body }) => {
      const status = await service.update(await knownAgent(params), body).catch(refusedAs(400))
      if ((body.permissionMode ?? body.binaryPath ?? body.identifyAsBrivalto) !== undefined)
        sessions().releaseRuntimeSessions(status.id)
      return status
    },
  )
  route(server, 'POST /agent-runtimes/:runtimeId/recheck', async ({ params }) =>
    service.status(await knownAgent(params), true),
  )
  route(server, 'POST /agent-runtimes/:runtimeId/login', { query: LoginQuery }, async ({ params, query }) =>
    service.login(await knownAgent(params), query.profileId).catch(refusedAs(409)),
  )
}

function accountRoutes(server: HttpServer, { service, projects, sessions }: Services) {
  const { settings, profiles } = service
  /** `systemRefusal` is for the routes that don't apply to the System default. */
  const knownProfile = (params: { runtimeId: string; profileId: string }, systemRefusal?: string) => {
    const [runtimeId, profileId] = [accountRuntime(params), params.profileId]
    if (systemRefusal && profileId === 'system') throw new RequestError(400, systemRefusal)
    if (!settings.profile(runtimeId, profileId))
      throw new RequestError(404, 'Account configuration not found')
    return {
      runtimeId,
      profileId,
      release: () => sessions().releaseAccountProfileSessions(runtimeId, profileId),
    }
  }
  const connected = (directory: string | undefined) =>
    connectedDirectory(directory, projects).catch(refusedAs(400))

  route(server, 'GET /agent-runtimes/:runtimeId/profiles', { query: RecheckQuery }, ({ params, query }) =>
    service.accountProfiles(accountRuntime(params), query.recheck === '1'),
  )
  route(
    server,
    'POST /agent-runtimes/:runtimeId/profiles',
    { body: NewAccountProfile, status: 201 },
    async ({ params, body }) => {
      const runtime = accountRuntime(params)
      const directory = await connected(body.configDirectory)
      const profile = await profiles.addAccountProfile(runtime, body.name, directory).catch(refusedAs(400))
      // Each agent's next session must protect the new account's folder too.
      for (const id of AGENT_RUNTIME_IDS) sessions().releaseRuntimeSessions(id)
      return profile
    },
  )
  route(
    server,
    'PATCH /agent-runtimes/:runtimeId/profiles/:profileId',
    { body: AccountProfileChange },
    async ({ params, body }) => {
      const { release, ...profile } = knownProfile(params)
      const change = { name: body.name, configDirectory: await connected(body.configDirectory) }
      return profiles.updateAccountProfile(profile, change, release).catch(alwaysRefusedAs(400))
    },
  )
  route(
    server,
    'POST /agent-runtimes/:runtimeId/profiles/:profileId/move',
    { body: AccountProfileMove },
    ({ params, body }) => {
      const { runtimeId, profileId } = knownProfile(params, 'System default stays first')
      return settings.moveProfile(runtimeId, profileId, body.direction)
    },
  )
  route(server, 'GET /agent-runtimes/:runtimeId/profiles/:profileId/directory', ({ params }) => {
    const { runtimeId, profileId } = knownProfile(params)
    return { path: profiles.accountDirectory(runtimeId, profileId) }
  })
  route(server, 'DELETE /agent-runtimes/:runtimeId/profiles/:profileId', ({ params }) => {
    const { runtimeId, profileId, release } = knownProfile(params, 'System default cannot be deleted')
    return profiles.removeAccountProfile(runtimeId, profileId, release).catch(alwaysRefusedAs(409))
  })
}

function accountRuntime({ runtimeId }: { runtimeId: string }) {
  if (isAccountRuntimeId(runtimeId)) return runtimeId
  throw new RequestError(404, 'Account configurations are not supported for this coding agent')
}

/** Agents read a project's folder, and publishing uploads from it, so no sign-in may lie there. */
async function connectedDirectory(directory: string | undefined, projects: Services['projects']) {
  if (directory === undefined) return undefined
  const folder = await realpath(absoluteFolder(directory))
  if (projects.list().some(({ workspacePath }) => isInside(folder, canonicalPath(workspacePath))))
    throw new Error('Keep account configurations outside project workspaces')
  return folder
}

/** Some agents give a call up after some minutes, unless they hear of its progress. */
function reportProgress(stream: EventStream, body: unknown): NodeJS.Timeout {
  const tokens = [body].flat().flatMap((message) => {
    const { progressToken } = asRecord(asRecord(asRecord(message).params)._meta)
    return progressToken === undefined ? [] : [progressToken]
  })
  let progress = 0
  const report = () => {
    progress++
    for (const progressToken of tokens)
      stream.send({
        data: { jsonrpc: '2.0', method: 'notifications/progress', params: { progressToken, progress } },
      })
  }
  report()
  return setInterval(report, PROGRESS_INTERVAL_MS)
}

/** An MCP endpoint for the agents, with tokens of its own; it is no part of the interface's API. */
export function bridgeRoutes(server: HttpServer, bridges: BridgeRegistry, streams: EventStreams) {
  server.post(BRIDGE_PATH, { bodyLimit: MAX_BRIDGE_BODY_BYTES }, async (request, reply) => {
    const answering = bridges.handleBridgeRequest(request.headers.authorization, request.body)
    const acceptsStream = request.headers.accept?.includes('text/event-stream')
    if (!acceptsStream || (await settlesWithin(answering, SLOW_ANSWER_MS))) {
      const { status, body } = await answering
      return reply.code(status).send(body)
    }
    // A generation can take ten minutes, but Node's `fetch` gives up after five without a byte.
    const stream = streams.open(request, reply)
    const progress = reportProgress(stream, request.body)
    stream.keepOpen(() => clearInterval(progress))
    try {
      for (const message of [(await answering).body].flat()) stream.send({ data: message })
    } finally {
      stream.end() // also after a failure, or the agent would wait for ever
    }
  })
  // The bridge never pushes events and has no sessions to end.
  server.route({
    method: ['GET', 'DELETE'],
    url: BRIDGE_PATH,
    handler: (_request, reply) => reply.code(405).header('allow', 'POST').send(),
  })
}
