import { randomUUID } from 'node:crypto'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { GameTuningValue } from '#shared/preview/game-tuning.ts'
import type { GamepadKeyMap } from '#shared/preview/preview-input.ts'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { DependencyInstalls } from '../project-dependencies/index.ts'
import { ProjectPreview, type PreviewServices } from './project-preview.ts'
import { WebBuilds, type BuildWebVersion } from './web-builds.ts'

const LEASE_TERM = 75_000
const IDLE_SWEEP = 10_000
/** How many unwatched previews keep running, so that going back to a project is quick. */
const MAX_UNUSED_PREVIEWS = 1

export interface PreviewManagerOptions {
  tuning: PreviewServices['tuning']
  beforeAutomaticStart: PreviewServices['beforeAutomaticStart']
  webBuild: BuildWebVersion
  installs: DependencyInstalls
  isAgentWorking: PreviewServices['isAgentWorking']
  leaseTimeoutMs?: number
  /** Instead of each project's own idle minutes. */
  idleTimeoutMs?: number
  installTimeoutMs?: number
  /** Where the application's own pages are served. */
  interfaceOrigins?: string[]
}

/** Runs the games of the projects: at most one preview of a project, and few that nobody looks at. */
export class PreviewManager {
  #services: PreviewServices
  #previews = new Map<string, ProjectPreview>()
  #sweep: NodeJS.Timeout
  #sweptAt = Date.now()

  constructor(
    events: Pick<RuntimeEventBus, 'publish'>,
    {
      webBuild,
      leaseTimeoutMs = LEASE_TERM,
      installTimeoutMs = 10 * 60_000,
      interfaceOrigins = [],
      ...options
    }: PreviewManagerOptions,
  ) {
    const left = () => {
      this.#passOverSleep()
      void this.collectIdle().catch(() => {})
    }
    this.#services = {
      ...options,
      events,
      webBuilds: new WebBuilds(webBuild),
      leaseTimeoutMs,
      installTimeoutMs,
      isTaken: (port) =>
        interfaceOrigins.some((origin) => URL.parse(origin)?.port === port) ||
        [...this.#previews.values()].some((preview) => preview.hasPort(port)),
      left,
    }
    this.#sweep = setInterval(left, IDLE_SWEEP).unref()
  }

  /** Takes or renews a lease. Only a new one starts or pauses the preview. */
  acquire(project: ProjectRecord, lease: string, automatic = false, paused = false) {
    const preview = this.#of(project)
    const isNew = preview.take(lease)
    // A window's first lease asks for a start. One that only renews was open before this service was.
    const isRecovered = !automatic && preview.hasNeverRun
    if (isNew && (paused || isRecovered)) preview.pause()
    if (isNew && automatic) void preview.startAutomatically()
  }

  release({ id }: ProjectRecord, lease: string) {
    this.#previews.get(id)?.release(lease)
  }

  touch(project: ProjectRecord, lease: string, active = true) {
    if (active) this.#of(project).take(lease)
    else this.release(project, lease)
  }

  /** Keeps the preview in use while `work` runs, and long enough after it for a page to take its own lease. */
  async holdWhile<T>(
    project: ProjectRecord,
    purpose: string,
    work: () => Promise<T>,
    signal?: AbortSignal,
  ): Promise<T> {
    signal?.throwIfAborted()
    const lease = `${purpose}:${randomUUID()}`
    const renew = () => this.touch(project, lease)
    renew()
    const renewal = setInterval(renew, this.#services.leaseTimeoutMs / 3).unref()
    const cancel = () => {
      clearInterval(renewal)
      this.release(project, lease)
    }
    signal?.addEventListener('abort', cancel, { once: true })
    try {
      const result = await work()
      if (!signal?.aborted) renew()
      return result
    } finally {
      clearInterval(renewal)
      signal?.removeEventListener('abort', cancel)
    }
  }

  /** While the computer sleeps, the windows that show games do too. */
  #passOverSleep() {
    const hasSlept = Date.now() - this.#sweptAt > LEASE_TERM
    this.#sweptAt = Date.now()
    if (hasSlept) for (const { leases } of this.#previews.values()) leases.renewAll()
  }

  /** Stops previews that nobody has looked at for long enough, and those of too many that were left. */
  async collectIdle(now = Date.now()): Promise<void> {
    for (const preview of this.#previews.values()) {
      const { leases, idleTimeout } = preview
      leases.expire(now)
      if (leases.isUsed) continue
      preview.endWatch()
      leases.idleSince ??= now
      if (idleTimeout > 0 && preview.isRunningUnused && now - leases.idleSince >= idleTimeout)
        await preview.stop('idle')
    }
    const stopped = new Set<ProjectPreview>()
    for (;;) {
      const unused = [...this.#previews.values()]
        .filter((preview) => preview.idleTimeout > 0 && preview.isRunningUnused)
        .sort((a, b) => (b.leases.idleSince ?? 0) - (a.leases.idleSince ?? 0))
      const earliest = unused.at(-1)
      if (unused.length <= MAX_UNUSED_PREVIEWS || !earliest || stopped.has(earliest)) return
      stopped.add(earliest)
      await earliest.stop('idle')
    }
  }

  /** Starts the preview if it may start automatically. Never throws. */
  automatic(project: ProjectRecord, changedOnly = false): Promise<void> {
    return this.#of(project).startAutomatically({ changedOnly })
  }

  /** Shows what a turn of an agent has changed at these workspace paths. Never throws. */
  turnEnded(project: ProjectRecord, changed: string[]): Promise<void> {
    return this.#of(project).turnEnded(changed)
  }

  /** The game's address, after starting it if needed. */
  ensureStarted(project: ProjectRecord, manual = true): Promise<string> {
    return this.#of(project).ensureStarted({ manual })
  }

  /** Starts the game anew, in place of one that runs. */
  start(project: ProjectRecord, reinstall = false, manual = true): Promise<string> {
    return this.#of(project).start({ reinstall, manual })
  }

  stop(project: ProjectRecord, reason: NonNullable<PreviewState['stopReason']> = 'manual'): Promise<void> {
    return this.#of(project).stop(reason)
  }

  /** Stops the game while its files are put back. Call the result then: it starts a game that ran. */
  interrupt(project: ProjectRecord): Promise<() => void> {
    return this.#of(project).interrupt()
  }

  async stopAll(): Promise<void> {
    clearInterval(this.#sweep)
    const previews = [...this.#previews.values()]
    this.#previews.clear()
    await Promise.all(previews.map((preview) => preview.shutDown()))
  }

  async forget(project: ProjectRecord): Promise<void> {
    const preview = this.#previews.get(project.id)
    await preview?.forget()
    if (this.#previews.get(project.id) === preview) this.#previews.delete(project.id)
  }

  setTuning({ id }: Pick<ProjectRecord, 'id'>, values: Record<string, GameTuningValue>) {
    this.#previews.get(id)?.proxy?.setTuning(values)
  }

  /** Kept until the service stops. Without a map, gamepad input is off. */
  setInputMap(project: ProjectRecord, map?: GamepadKeyMap) {
    this.#of(project).setInputMap(map)
  }

  /** False when no game runs that a page could show. */
  setPicking({ id, preview }: ProjectRecord, client: string, active: boolean): boolean {
    const proxy = this.#previews.get(id)?.proxy
    if (!proxy || preview.status !== 'ready') return false
    proxy.setPicking(client, active)
    return true
  }

  #of(project: ProjectRecord): ProjectPreview {
    let preview = this.#previews.get(project.id)
    if (!preview) this.#previews.set(project.id, (preview = new ProjectPreview(project, this.#services)))
    return preview
  }
}
