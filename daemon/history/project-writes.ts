import { randomUUID } from 'node:crypto'
import type { RouteHandlerMethod } from 'fastify'
import type { HttpServer } from '../core/http/http-server.ts'
import { settlesWithin } from '../core/settles-within.ts'
import { untilAborted } from '../core/until-aborted.ts'

/** The longest a request waits for a snapshot or a restore before it is refused. */
export const ENTER_WAIT_MS = 120_000

export class ProjectWriteError extends Error {
  readonly statusCode = 409
  readonly code: 'workspace_busy' | 'workspace_stale'

  constructor(message: string, code: 'workspace_busy' | 'workspace_stale') {
    super(message)
    this.name = 'ProjectWriteError'
    this.code = code
  }
}

interface Workspace {
  version: string
  /** Admitted requests and service writes that have not finished. */
  active: number
  lock?: { kind: LockKind; done: Promise<void> }
  /** Set while the lock's holder waits for `active` to reach 0. */
  drained?: () => void
}

/** A snapshot only reads the workspace, so reads continue during it; a mutation is exclusive. */
type LockKind = 'snapshot' | 'mutation'

/** The one gate that every request and every service write passes on its way to a project's files. */
export class ProjectWrites {
  #workspaces = new Map<string, Workspace>()
  #releases = new WeakMap<object, () => void>()
  #running = new WeakSet<object>()

  /**
   * Ends each admission with its route's handler, not with its client: a handler whose client went away still writes.
   * Routes registered before this call are not covered.
   */
  install(server: HttpServer): void {
    server.addHook('onRoute', (route) => {
      route.handler = this.#releasing(route.handler)
    })
    const releaseUnlessRunning = async (request: object) => {
      if (!this.#running.has(request)) this.release(request)
    }
    server.addHook('onResponse', releaseUnlessRunning)
    server.addHook('onError', releaseUnlessRunning)
  }

  #releasing(handler: RouteHandlerMethod): RouteHandlerMethod {
    const started = (request: object) => this.#running.add(request)
    const finished = (request: object) => {
      this.#running.delete(request)
      this.release(request)
    }
    return function (request, reply) {
      started(request)
      let result: unknown
      try {
        result = handler.call(this, request, reply)
      } catch (error) {
        finished(request)
        throw error
      }
      if (result instanceof Promise) return result.finally(() => finished(request))
      finished(request)
      return result
    }
  }

  track(request: object, release: () => void): void {
    this.#releases.set(request, release)
  }

  release(request: object): void {
    this.#releases.get(request)?.()
    this.#releases.delete(request)
  }

  isMutating(projectId: string): boolean {
    return this.#workspace(projectId).lock?.kind === 'mutation'
  }

  version(projectId: string): string {
    return this.#workspace(projectId).version
  }

  initialize(projectId: string, version: string): void {
    this.#workspace(projectId).version = version
  }

  /** Makes what editors hold of the project stale, and returns the new version. */
  changed(projectId: string): string {
    return (this.#workspace(projectId).version = randomUUID())
  }

  assertVersion(projectId: string, version: string | undefined): void {
    if ((version ?? '0') === this.version(projectId)) return
    throw new ProjectWriteError(
      'The workspace was restored. Reload it before saving changes.',
      'workspace_stale',
    )
  }

  /** Admits one request; a lock that starts later waits until the returned function is called. */
  async enter(projectId: string, read: boolean, version?: string): Promise<() => void> {
    const workspace = this.#workspace(projectId)
    const deadline = performance.now() + ENTER_WAIT_MS
    while (workspace.lock && !(read && workspace.lock.kind === 'snapshot')) {
      const left = deadline - performance.now()
      if ((workspace.lock.kind === 'mutation' && !read) || left <= 0) {
        throw new ProjectWriteError(
          'The workspace is being checkpointed or restored. Try again when it finishes.',
          'workspace_busy',
        )
      }
      await settlesWithin(workspace.lock.done, left)
    }
    if (!read) this.assertVersion(projectId, version)
    return admit(workspace)
  }

  /** Runs a write of the service itself. No client is waiting, so it waits for the lock without a timeout. */
  async write<T>(projectId: string, operation: () => Promise<T> | T, signal?: AbortSignal): Promise<T> {
    const workspace = this.#workspace(projectId)
    signal?.throwIfAborted()
    while (workspace.lock) {
      await (signal ? untilAborted(workspace.lock.done, signal) : workspace.lock.done)
    }
    const release = admit(workspace)
    try {
      return await operation()
    } finally {
      release()
    }
  }

  /** Runs an operation that changes the workspace and must have it alone; refused while another one holds it. */
  async exclusive<T>(projectId: string, operation: () => Promise<T> | T): Promise<T> {
    const workspace = this.#workspace(projectId)
    if (workspace.lock) {
      throw new ProjectWriteError('Another workspace operation is running.', 'workspace_busy')
    }
    return await hold(workspace, 'mutation', operation)
  }

  /** Runs an operation during which nothing writes to the workspace; waits for its turn. */
  async snapshot<T>(projectId: string, operation: () => Promise<T> | T): Promise<T> {
    const workspace = this.#workspace(projectId)
    while (workspace.lock) await workspace.lock.done
    return await hold(workspace, 'snapshot', operation)
  }

  #workspace(projectId: string): Workspace {
    let workspace = this.#workspaces.get(projectId)
    if (!workspace) {
      workspace = { version: '0', active: 0 }
      this.#workspaces.set(projectId, workspace)
    }
    return workspace
  }
}

function admit(workspace: Workspace): () => void {
  workspace.active++
  let released = false
  return () => {
    if (released) return
    released = true
    workspace.active--
    if (workspace.active === 0) workspace.drained?.()
  }
}

async function hold<T>(workspace: Workspace, kind: LockKind, operation: () => Promise<T> | T): Promise<T> {
  const { promise: done, resolve: unlock } = Promise.withResolvers<void>()
  workspace.lock = { kind, done }
  try {
    if (workspace.active > 0) await new Promise<void>((resolve) => (workspace.drained = resolve))
    return await operation()
  } finally {
    workspace.drained = undefined
    workspace.lock = undefined
    unlock()
  }
}
