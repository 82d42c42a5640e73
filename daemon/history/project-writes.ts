import { randomUUID } from 'node:crypto'
import type { FastifyBaseLogger, RouteHandlerMethod } from 'fastify'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { KnownError } from '#shared/core/known-errors.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { settlesWithin } from '../core/settles-within.ts'
import { untilAborted } from '../core/until-aborted.ts'

/** The longest a request waits for a snapshot or a restore before it is refused. */
export const ENTER_WAIT_MS = 120_000
/** What a plugin does is mostly the save of one file. Requests wait for it, and are refused once it takes longer. */
export const SHORT_WORK_MS = 2000

export class ProjectWriteError extends Error {
  readonly statusCode = 409
  readonly code: 'generation_running' | 'plugin_working' | 'workspace_busy' | 'workspace_stale'
  readonly values?: KnownError['values']

  constructor(message: string, code: ProjectWriteError['code'], values?: KnownError['values']) {
    super(message)
    this.name = 'ProjectWriteError'
    this.code = code
    if (values) this.values = values
  }
}

/** Whoever holds a workspace for longer is logged. */
const LONG_HOLD_MS = 10_000

interface Workspace {
  version: string
  /** Admitted requests and service writes that have not finished. */
  admitted: Set<Admission>
  lock?: Lock
}

type Lock = { since: number; done: Promise<void> } & Hold

interface Admission {
  isRead: boolean
  ended: Promise<void>
}

/**
 * A snapshot only reads the workspace, so it and other reads go on side by side. They also do while a plugin works, for
 * up to an hour, as they do during a turn. A mutation, such as a restore, is exclusive.
 */
type Hold = { kind: 'snapshot' | 'mutation' } | { kind: 'plugin'; titles: Titles }

type Titles = Record<InterfaceLocale, string>

export interface Access {
  isRead: boolean
  /** Reads files that must fit together, such as those of an export, and so not while a plugin works on them. */
  isWhole?: boolean
  /** The version that a write was made from. */
  version?: string
  /** For the log. */
  route?: string
}

/** The one gate that every request and every service write passes on its way to a project's files. */
export class ProjectWrites {
  #log: Pick<FastifyBaseLogger, 'warn'>
  #workspaces = new Map<string, Workspace>()
  #releases = new WeakMap<object, () => void>()

  constructor(log: Pick<FastifyBaseLogger, 'warn'>) {
    this.#log = log
  }

  /**
   * Ends each admission with its route's handler, not with its client: a handler whose client went away still writes.
   * Routes registered before this call are not covered.
   */
  install(server: HttpServer): void {
    server.addHook('onRoute', (route) => {
      route.handler = this.#releasing(route.handler)
    })
    // An answer comes from memory or an open file, which no restore changes, and a client may stop reading it or go. A
    // handler that returned Fastify's reply then never settles.
    server.addHook('onSend', (request, _reply, _payload, done) => {
      this.release(request)
      done()
    })
  }

  #releasing(handler: RouteHandlerMethod): RouteHandlerMethod {
    const release = (request: object) => this.release(request)
    return function (request, reply) {
      const result: unknown = handler.call(this, request, reply)
      return result instanceof Promise ? result.finally(() => release(request)) : result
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
    return isMutation(this.#workspace(projectId).lock)
  }

  /** Waits for a plugin's short work. Throws while anything else has the workspace to itself. */
  async untilFree(projectId: string): Promise<void> {
    const workspace = this.#workspace(projectId)
    while (workspace.lock && isMutation(workspace.lock))
      await this.#outwait(projectId, workspace.lock, refusedFrom(workspace.lock))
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
  async enter(
    projectId: string,
    { isRead, isWhole, version, route = 'a request' }: Access,
  ): Promise<() => void> {
    const workspace = this.#workspace(projectId)
    const deadline = performance.now() + ENTER_WAIT_MS
    while (workspace.lock && !(isRead && allowsReads(workspace.lock, isWhole))) {
      const message = 'The workspace is being checkpointed or restored. Try again when it finishes.'
      const until = Math.min(deadline, refusedFrom(workspace.lock, isRead))
      await this.#outwait(projectId, workspace.lock, until, message)
    }
    if (!isRead) this.assertVersion(projectId, version)
    return this.#admit(projectId, isRead, route)
  }

  /** Runs a write of the service itself. No client is waiting, so it waits for the lock without a timeout. */
  async write<T>(projectId: string, operation: () => Promise<T> | T, signal?: AbortSignal): Promise<T> {
    const workspace = this.#workspace(projectId)
    signal?.throwIfAborted()
    while (workspace.lock) await unlessAborted(workspace.lock.done, signal)
    const release = this.#admit(projectId, false, 'a write of the service')
    try {
      return await operation()
    } finally {
      release()
    }
  }

  /**
   * Runs an operation that changes the workspace and must have it alone; refused while another one holds it. A plugin's
   * work has `titles`, for whoever is refused meanwhile.
   */
  async exclusive<T>(projectId: string, operation: () => Promise<T> | T, titles?: Titles): Promise<T> {
    if (this.#workspace(projectId).lock) throw this.#refusal(projectId)
    return await this.#hold(projectId, titles ? { kind: 'plugin', titles } : { kind: 'mutation' }, operation)
  }

  /**
   * Runs an operation during which nothing writes to the workspace; waits for its turn. The signal ends the wait, but
   * not an operation that has begun.
   */
  async snapshot<T>(projectId: string, operation: () => Promise<T> | T, signal?: AbortSignal): Promise<T> {
    const workspace = this.#workspace(projectId)
    signal?.throwIfAborted()
    while (workspace.lock) await unlessAborted(workspace.lock.done, signal)
    return await unlessAborted(this.#hold(projectId, { kind: 'snapshot' }, operation, signal), signal)
  }

  /** Waits for the end of a lock, after which there may be another. Refuses when that takes too long. */
  async #outwait(projectId: string, lock: Lock, until: number, message?: string): Promise<void> {
    const left = until - performance.now()
    if (left <= 0) throw this.#refusal(projectId, message)
    await settlesWithin(lock.done, left)
  }

  #refusal(projectId: string, message = 'Another workspace operation is running.'): ProjectWriteError {
    const { lock } = this.#workspace(projectId)
    if (lock?.kind !== 'plugin') return new ProjectWriteError(message, 'workspace_busy')
    return new ProjectWriteError(
      `"${lock.titles.en}" is running. Stop it, or try again when it is done.`,
      'plugin_working',
      { title: lock.titles['zh-CN'] },
    )
  }

  #admit(projectId: string, isRead: boolean, holder: string): () => void {
    const { admitted } = this.#workspace(projectId)
    const { promise: ended, resolve: end } = Promise.withResolvers<void>()
    const admission = { isRead, ended }
    const stopWatching = this.#watchHold(projectId, holder)
    admitted.add(admission)
    return () => {
      stopWatching()
      admitted.delete(admission)
      end()
    }
  }

  async #hold<T>(
    projectId: string,
    hold: Hold,
    operation: () => Promise<T> | T,
    signal?: AbortSignal,
  ): Promise<T> {
    const workspace = this.#workspace(projectId)
    const { promise: done, resolve: unlock } = Promise.withResolvers<void>()
    workspace.lock = { ...hold, since: performance.now(), done }
    let stopWatching = () => {}
    try {
      const inTheWay = [...workspace.admitted].filter(({ isRead }) => isMutation(hold) || !isRead)
      await unlessAborted(Promise.all(inTheWay.map(({ ended }) => ended)), signal)
      stopWatching = this.#watchHold(projectId, `a ${hold.kind}`)
      return await operation()
    } finally {
      stopWatching()
      workspace.lock = undefined
      unlock()
    }
  }

  #watchHold(projectId: string, holder: string): () => void {
    const report = () =>
      this.#log.warn({ projectId, holder }, "A project's files have been held for more than 10 seconds")
    const timer = setTimeout(report, LONG_HOLD_MS).unref()
    return () => clearTimeout(timer)
  }

  #workspace(projectId: string): Workspace {
    let workspace = this.#workspaces.get(projectId)
    if (!workspace) {
      workspace = { version: '0', admitted: new Set() }
      this.#workspaces.set(projectId, workspace)
    }
    return workspace
  }
}

function isMutation(hold: Hold | undefined): boolean {
  return hold !== undefined && hold.kind !== 'snapshot'
}

/** From when on a request that can't go on beside the lock is refused instead of waiting. */
function refusedFrom({ kind, since }: Lock, isRead = false): number {
  if (kind === 'plugin') return since + SHORT_WORK_MS
  return kind === 'snapshot' || isRead ? Infinity : since
}

function allowsReads({ kind }: Hold, isWhole = false): boolean {
  return kind === 'snapshot' || (kind === 'plugin' && !isWhole)
}

function unlessAborted<T>(work: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  return signal ? untilAborted(work, signal) : work
}
