import { createHash } from 'node:crypto'
import { mkdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { optionalText } from '#shared/core/outside-values.ts'
import { removeFolder } from '../../core/files/remove-folder.ts'
import { AgentRuntimeCompatibilityError } from '../compatibility.ts'
import type { RpcId } from '../processes/json-rpc-process.ts'
import { leaseAgentDirectory, type DirectoryLease } from '../processes/process-recovery.ts'
import { stageSkills } from '../skills.ts'
import { CodexAppServer, codexLimits, CodexRequestError } from './app-server.ts'
import { idOf, type Params } from './protocol.ts'

const SIDE_REQUEST_MS = 5000
const LIVENESS_MS = 10_000
const SILENT = 'Codex stopped answering'

interface CodexTool {
  binaryPath: string
  env: Record<string, string>
  skillDirectories: readonly string[]
}

export interface CodexServerOptions extends CodexTool {
  key: string
  /** The server's working folder, where Skills are staged. */
  directory: string
  /** The pool owns the folder and removes it. */
  shared: boolean
  /** How long the server outlives its last lease. */
  idleMs?: number
  processDirectory: string
}

export interface LeaseHandlers {
  notification(method: string, params: Params): void
  request(method: string, params: Params, id: RpcId): Promise<unknown>
  exit(failure: string): void
}

export interface CodexLease {
  server: PooledServer
  /** Present when at least one Skill was staged. */
  skillsRoot?: string
  readonly limits: UsageLimit[]
  /** Routes the thread's notifications and requests to this lease. */
  bind(threadId: string): void
  release(): Promise<void>
}

/** By identity key. */
const pool = new Map<string, PoolEntry>()
const stopping = new Map<string, Promise<void>>()

/** Names the server that conversations share. Editing a Skill sends the next conversation to a new one. */
export async function codexServerIdentity(root: string, { binaryPath, env, skillDirectories }: CodexTool) {
  const skills = await Promise.all(
    skillDirectories.map(async (folder) => {
      const file = await stat(join(folder, 'SKILL.md')).catch(() => undefined)
      return [folder, file?.mtimeMs ?? 0, file?.size ?? 0]
    }),
  )
  const key = createHash('sha256')
    .update(JSON.stringify([binaryPath, env, skills]))
    .digest('hex')
    .slice(0, 24)
  return { key, directory: join(root, 'sessions', `codex-shared-${key}`) }
}

/** A lease on the key's server, which is started if none runs. */
export async function acquireCodexServer(
  options: CodexServerOptions,
  handlers: LeaseHandlers,
): Promise<CodexLease> {
  const { key } = options
  await pool.get(key)?.dropIfDead()
  while (stopping.has(key)) await stopping.get(key)
  const entry = pool.get(key) ?? new PoolEntry(options)
  pool.set(key, entry)
  return entry.lease(handlers, options.idleMs)
}

/** A server that ends itself when it hangs. It outlives its conversations, so it would fail every later one too. */
class PooledServer extends CodexAppServer {
  isSilent = false
  #isWatched = false
  #liveness?: Promise<void>

  /** From now on, a request that times out starts a liveness check. */
  watch() {
    this.#isWatched = true
  }

  /** Waits for a liveness check in progress. When the answer is no, the exit has been reported. */
  async isAlive(): Promise<boolean> {
    await this.#liveness
    if (this.process.running) return true
    await this.process.exited()
    return false
  }

  override async request(method: string, params?: unknown, timeoutMs?: number): Promise<unknown> {
    try {
      return await super.request(method, params, timeoutMs)
    } catch (error) {
      if (this.isSilent) throw new Error(SILENT, { cause: error })
      if (this.#isWatched && this.#isTimeout(error)) this.#liveness ??= this.#checkLiveness()
      throw error
    }
  }

  async #checkLiveness() {
    this.isSilent = await super.request('config/read', {}, LIVENESS_MS).then(
      () => false,
      (error: unknown) => this.#isTimeout(error),
    )
    if (this.isSilent) await this.stop()
    this.#liveness = undefined
  }

  #isTimeout(error: unknown) {
    const isRefusal = error instanceof CodexRequestError || error instanceof AgentRuntimeCompatibilityError
    return !isRefusal && this.process.running
  }
}

interface Holder {
  handlers: LeaseHandlers
}

class PoolEntry {
  readonly #options: CodexServerOptions
  readonly #holders = new Set<Holder>()
  /** By thread id. */
  readonly #threads = new Map<string, Holder>()
  readonly #ready: Promise<Pick<CodexLease, 'server' | 'skillsRoot'>>
  #limits: UsageLimit[] = []
  #server?: PooledServer
  #folderLease?: DirectoryLease
  #idleTimer?: NodeJS.Timeout

  constructor(options: CodexServerOptions) {
    this.#options = options
    this.#ready = this.#start().catch(async (error: unknown) => {
      await this.#server?.stop()
      this.#leavePool()
      throw error
    })
  }

  async dropIfDead() {
    if (this.#server && !(await this.#server.isAlive())) this.#leavePool()
  }

  async lease(handlers: LeaseHandlers, idleMs: number | undefined): Promise<CodexLease> {
    const holder = { handlers }
    this.#clearIdleTimer()
    this.#holders.add(holder)
    const started = await this.#ready.catch((error: unknown) => {
      this.#holders.delete(holder)
      throw error
    })
    const limits = () => this.#limits
    return {
      ...started,
      get limits() {
        return limits()
      },
      bind: (threadId) => {
        if (this.#holders.has(holder)) this.#threads.set(threadId, holder)
      },
      release: () => this.#release(holder, idleMs),
    }
  }

  async #start() {
    const { directory, shared, binaryPath, env, processDirectory, skillDirectories } = this.#options
    await mkdir(directory, { recursive: true, mode: 0o700 })
    if (shared) this.#folderLease = leaseAgentDirectory(directory)
    const server = (this.#server = new PooledServer(
      { binaryPath, cwd: directory, env },
      {
        processDirectory,
        notification: (method, params) => this.#notify(method, params),
        request: (method, params, id) => this.#serve(method, params, id),
        exit: (failure) => this.#exited(this.#server?.isSilent ? SILENT : failure),
      },
    ))
    await server.initialize()
    // Refused when Codex runs on an API key.
    this.#limits = await server
      .request('account/rateLimits/read', {}, SIDE_REQUEST_MS)
      .then(codexLimits, () => [])
    server.watch()

    const skillsRoot = join(directory, 'codex-skills')
    const staged = skillDirectories.length > 0 ? await stageSkills(skillDirectories, skillsRoot) : []
    if (staged.length === 0) return { server }
    // Without the root, a message can still name a Skill by its path.
    await server.request('skills/extraRoots/set', { extraRoots: [skillsRoot] }).catch(() => {})
    return { server, skillsRoot }
  }

  #notify(method: string, params: Params) {
    if (method === 'account/rateLimits/updated') this.#limits = codexLimits(params)
    const threadId = threadOf(params)
    if (threadId) this.#threads.get(threadId)?.handlers.notification(method, params)
    else for (const { handlers } of this.#holders) handlers.notification(method, params)
  }

  async #serve(method: string, params: Params, id: RpcId) {
    const threadId = threadOf(params)
    const [only] = this.#holders.size === 1 ? this.#holders : []
    const holder = threadId ? this.#threads.get(threadId) : only
    if (!holder) throw new Error(`No conversation is waiting for ${method}`)
    return holder.handlers.request(method, params, id)
  }

  #exited(failure: string) {
    if (this.#idleTimer) void this.#stop()
    this.#leavePool()
    for (const { handlers } of this.#holders) handlers.exit(failure)
  }

  async #release(holder: Holder, idleMs: number | undefined) {
    if (!this.#holders.delete(holder)) return
    const threadIds = [...this.#threads.keys()].filter((id) => this.#threads.get(id) === holder)
    for (const threadId of threadIds) this.#threads.delete(threadId)
    if (pool.get(this.#options.key) !== this) return

    if (idleMs === undefined) return this.#holders.size === 0 ? this.#stop() : undefined
    // Such a server may stay up for long, and would keep every finished thread loaded.
    for (const threadId of threadIds)
      this.#server?.request('thread/unsubscribe', { threadId }, SIDE_REQUEST_MS).catch(() => {})
    if (this.#holders.size === 0) this.#idleTimer = setTimeout(() => void this.#stop(), idleMs).unref()
  }

  /** Never rejects. The key's next server starts only afterwards, since it uses the same folder. */
  #stop(): Promise<void> {
    const { key } = this.#options
    this.#leavePool()
    const stopped = this.#removeServer().finally(() => stopping.delete(key))
    stopping.set(key, stopped)
    return stopped
  }

  async #removeServer() {
    await this.#server?.stop()
    if (!this.#folderLease) return
    await this.#folderLease.release()
    await removeFolder(this.#options.directory).catch(() => {}) // the recovery at the next start removes what is left
  }

  #leavePool() {
    this.#clearIdleTimer()
    if (pool.get(this.#options.key) === this) pool.delete(this.#options.key)
  }

  #clearIdleTimer() {
    clearTimeout(this.#idleTimer)
    this.#idleTimer = undefined
  }
}

/** Older versions name the thread of an approval request as `conversationId`. */
function threadOf({ threadId, thread, conversationId }: Params): string | undefined {
  return optionalText(threadId) || idOf(thread) || optionalText(conversationId) || undefined
}
