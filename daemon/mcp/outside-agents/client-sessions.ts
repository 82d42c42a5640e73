import { randomUUID } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { parseJson } from '#shared/core/parse-json.ts'
import { asList } from '#shared/core/record.ts'
import type { RecentClient } from '#shared/mcp/api.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { isInside } from '../../core/files/contained-path.ts'

const IDLE_LIFETIME = 6 * 60 * 60 * 1000
const MAX_RECENT_CLIENTS = 8

export interface ClientSession {
  readonly id: string
  /** The name that the client gave. */
  readonly client: string | undefined
  projectId?: string
  /** The client opened its project by name, so its folders no longer choose one. */
  isExplicit: boolean
  usedAt: number
}

interface Options {
  /** In the order of the project list. */
  projects: () => readonly ProjectRecord[]
  /** Ends what a session owns in a project. */
  release: (projectId: string, sessionId: string) => Promise<unknown>
  now: () => number
}

/** The sessions of outside agents, and the project on which each works. */
export class ClientSessions {
  readonly #options: Options
  readonly #sessions = new Map<string, ClientSession>()
  /** By name, the least recently used first. They outlast their sessions. */
  readonly #clients = new Map<string, { usedAt: number; calls: number }>()

  constructor(options: Options) {
    this.#options = options
  }

  open(client: string | undefined): ClientSession {
    const session = { id: randomUUID(), client, isExplicit: false, usedAt: this.#options.now() }
    this.#sessions.set(session.id, session)
    return session
  }

  get(id: string): ClientSession | undefined {
    return this.#sessions.get(id)
  }

  /** `calls` is the number of tool calls in the request. */
  use(session: ClientSession, calls: number) {
    const usedAt = this.#options.now()
    session.usedAt = usedAt
    const { client } = session
    if (client === undefined) return
    const earlier = this.#clients.get(client)?.calls ?? 0
    this.#clients.delete(client)
    this.#clients.set(client, { usedAt, calls: earlier + calls })
    const [oldest] = this.#clients.keys()
    if (this.#clients.size > MAX_RECENT_CLIENTS) this.#clients.delete(oldest!)
  }

  async end({ id, projectId }: ClientSession) {
    this.#sessions.delete(id)
    if (projectId !== undefined) await this.#options.release(projectId, id)
  }

  async endAll() {
    await Promise.allSettled([...this.#sessions.values()].map((session) => this.end(session)))
  }

  endIdle() {
    const oldest = this.#options.now() - IDLE_LIFETIME
    for (const session of this.#sessions.values())
      if (session.usedAt < oldest) void this.end(session).catch(() => {})
  }

  recentClients(): RecentClient[] {
    this.endIdle()
    const active = new Set([...this.#sessions.values()].map(({ client }) => client))
    return [...this.#clients]
      .map(([name, { usedAt, calls }]) => ({
        name,
        lastUsedAt: new Date(usedAt).toISOString(),
        calls,
        active: active.has(name),
      }))
      .toReversed()
  }

  project({ projectId }: ClientSession): ProjectRecord | undefined {
    return this.#options.projects().find(({ id }) => id === projectId)
  }

  async bind(session: ClientSession, projectId: string) {
    const earlier = session.projectId
    if (earlier === projectId) return
    session.projectId = projectId
    if (earlier !== undefined) await this.#options.release(earlier, session.id)
  }

  /** Follows the client's folders until it opens a project by name. */
  async followRoots(session: ClientSession, header: string | undefined) {
    if (session.isExplicit || header === undefined) return
    for (const location of asList(parseJson(header))) {
      const project = typeof location === 'string' ? await this.projectAt(location) : undefined
      if (session.isExplicit) return // another request has opened a project meanwhile
      if (project) return this.bind(session, project.id)
    }
  }

  /** The first project whose folder holds the location, which is a path or a "file:" address. */
  async projectAt(location: string): Promise<ProjectRecord | undefined> {
    const path = await realLocation(location)
    if (path === undefined) return undefined
    for (const project of this.#options.projects()) {
      const folder = await realLocation(project.workspacePath)
      if (folder !== undefined && isInside(path, folder)) return project
    }
    return undefined
  }
}

async function realLocation(location: string) {
  try {
    return await realpath(location.startsWith('file:') ? fileURLToPath(location) : location)
  } catch {
    return undefined // missing, or no address of a file on this computer
  }
}
