import type { RuntimeEventBus } from '#shared/core/events.ts'
import { knownError, withCode } from '#shared/core/known-errors.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { GameDetails } from '#shared/publish/api.ts'
import { PUBLISH_CANCELLED, publicationOf } from '#shared/publish/publish-v1.ts'
import type { PublishResult, PublishState, PublishUpload } from '#shared/publish/published-game.ts'
import type { MultiplayerManifestConfig } from '../../packages/game-sdk/src/manifest.ts'
import { settlesWithin } from '../core/settles-within.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import type { GameArchive } from './artifact/archive.ts'
import type { ArtifactBuilder, PreparedBuild } from './artifact/artifact-builder.ts'
import { assertBuildable } from './artifact/game-build.ts'
import type { Publisher } from './community/publisher.ts'
import { PublishError, publishFailure, requireTitle, unconfirmed } from './errors.ts'

export type PublishRequest = GameDetails & { multiplayer?: MultiplayerManifestConfig }

export type BuildOutcome = { status: 'succeeded'; bytes: number } | { status: 'failed'; error: string }

/** Tells a project's plugins of its builds. */
export interface BuildNotices {
  /** Sends "build.started". The returned function sends "build.completed", and is called exactly once. */
  started(project: ProjectRecord, purpose: 'publish' | 'export'): (outcome: BuildOutcome) => void
}

export interface PublishingNeeds {
  events: Pick<RuntimeEventBus, 'publish'>
  projects: Pick<ProjectManager, 'cover' | 'setPublication'>
  artifacts: ArtifactBuilder
  publisher: Publisher
  /** In local debug mode, `publisher` is the local one. */
  localDebug: boolean
  localDebugToken: string
  isAgentBusy: (projectId: string) => boolean
  /** The returned function tells whether the agent has changed the project's files since. */
  watchAgent: (projectId: string) => () => Promise<boolean>
  restoreLocalMultiplayer: (project: ProjectRecord) => Promise<unknown>
  buildNotices: BuildNotices
  warn: (message: string, error: unknown) => void
}

interface Work {
  isPublishing: boolean
  hasAgentChanged: () => Promise<boolean>
  /** Once the game is built and packed. */
  upload?: PublishUpload
  stop: AbortController
  ended: PromiseWithResolvers<void>
}

/** How long a cancelled publication waits for the answer to a finished upload. */
const ANSWER_WAIT = 5_000

/** Publishes and exports games. A project does one of them at a time, since both use its build folder. */
export class PublishingService {
  #needs: PublishingNeeds
  /** By project. */
  #work = new Map<string, Work>()

  constructor(needs: PublishingNeeds) {
    this.#needs = needs
  }

  isPublishing(projectId: string): boolean {
    return this.#work.get(projectId)?.isPublishing ?? false
  }

  publishState(projectId: string): PublishState {
    const work = this.#work.get(projectId)
    return { publishing: work?.isPublishing ?? false, ...(work?.upload && { upload: work.upload }) }
  }

  /** Ends the project's publication or export, unless the cloud has the whole game and says in time that it is online. */
  async cancel(projectId: string): Promise<void> {
    const work = this.#work.get(projectId)
    if (!work) return
    if (isUploaded(work)) await settlesWithin(work.ended.promise, ANSWER_WAIT)
    const message = `${work.isPublishing ? 'Publishing' : 'The export'} was cancelled.`
    work.stop.abort(withCode(PUBLISH_CANCELLED, new PublishError(message)))
    await work.ended.promise
  }

  /** Whether the project's files are being built or packed. An upload needs them no more. */
  isWorking(projectId: string): boolean {
    const work = this.#work.get(projectId)
    return work !== undefined && !work.upload
  }

  /** Ends the build of a project that is being removed. */
  async release(projectId: string): Promise<void> {
    const work = this.#work.get(projectId)
    work?.stop.abort(new PublishError('The project was removed'))
    await work?.ended.promise
  }

  async publish(project: ProjectRecord, request: PublishRequest): Promise<PublishResult> {
    const { events, projects, warn } = this.#needs
    const title = requireTitle(request.title)
    this.#assertCanPublish(project, request.accessToken)
    const work = this.#begin(project.id, { isPublishing: true })
    events.publish(project.id, 'publish.started', {})
    const completed = this.#noticeBuild(project, 'publish')
    try {
      const result = await this.#buildAndUpload(project, { ...request, title }, completed, work)
      // The game is online, whether or not the disk has room to note it. The next publication finds it again.
      await projects
        .setPublication(project.id, publicationOf(result.game))
        .catch((error: unknown) => warn('Could not note a publication', error))
      events.publish(project.id, 'publish.completed', { game: result.game })
      return result
    } catch (error) {
      const { signal } = work.stop
      const cause = publishFailure(signal.aborted ? signal.reason : error, 502)
      const isUnconfirmed = isUploaded(work) && (signal.aborted || cause.statusCode >= 500)
      const failure = isUnconfirmed ? unconfirmed(cause) : cause
      completed({ status: 'failed', error: failure.message })
      events.publish(project.id, 'publish.error', { error: failure.message, ...knownError(failure) })
      throw failure
    } finally {
      work.end()
    }
  }

  async exportWebBuild(project: ProjectRecord, signal: AbortSignal): Promise<GameArchive> {
    const { artifacts } = this.#needs
    this.#assertCanBuild(project)
    const work = this.#begin(project.id)
    const completed = this.#noticeBuild(project, 'export')
    let archive: GameArchive | undefined
    try {
      archive = await artifacts.build(project, AbortSignal.any([signal, work.stop.signal]))
      await assertWhole(work)
      completed({ status: 'succeeded', bytes: archive.byteLength })
      return archive
    } catch (error) {
      await archive?.dispose()
      const failure = publishFailure(error, 500)
      completed({ status: 'failed', error: failure.message })
      throw failure
    } finally {
      work.end()
    }
  }

  /** The export's build as a folder, for a plugin's command. `workspaceFree` resolves once nobody changes the project. */
  async buildInto(
    project: ProjectRecord,
    folder: string,
    signal: AbortSignal,
    workspaceFree?: () => Promise<void>,
  ): Promise<void> {
    assertBuildable(project)
    await workspaceFree?.()
    signal.throwIfAborted()
    this.#assertCanBuild(project)
    const work = this.#begin(project.id)
    try {
      await this.#needs.artifacts.buildFolder(project, folder, AbortSignal.any([signal, work.stop.signal]))
      await assertWhole(work)
    } finally {
      work.end()
    }
  }

  /** For a caller that has to refuse before it takes the workspace. */
  assertBuildableNow(project: ProjectRecord): void {
    assertBuildable(project)
    this.#assertAgentIdle(project)
  }

  /** Undo and plugins' changes are refused meanwhile. */
  #begin(projectId: string, { isPublishing = false } = {}) {
    const ended = Promise.withResolvers<void>()
    const hasAgentChanged = this.#needs.watchAgent(projectId)
    const work: Work = { isPublishing, hasAgentChanged, stop: new AbortController(), ended }
    this.#work.set(projectId, work)
    const end = () => {
      this.#work.delete(projectId)
      ended.resolve()
    }
    return Object.assign(work, { end })
  }

  #assertCanBuild(project: ProjectRecord) {
    this.#assertAgentIdle(project)
    if (this.isPublishing(project.id)) throw alreadyPublishing()
    if (this.isWorking(project.id))
      throw withCode('export_running', new PublishError('The web build is already being exported'))
  }

  #assertAgentIdle({ id }: ProjectRecord) {
    if (this.#needs.isAgentBusy(id))
      throw withCode('agent_busy_building', new PublishError('Wait for the agent to finish before building'))
  }

  #assertCanPublish({ id, pluginType }: ProjectRecord, accessToken: string) {
    const { localDebug, localDebugToken, isAgentBusy } = this.#needs
    if (pluginType?.preview === 'native')
      throw new PublishError("This project runs outside Brivalto. Follow its plugin's publishing workflow.")
    if (!localDebug && accessToken === localDebugToken)
      throw new PublishError('Local debug sign-in is unavailable outside local development', 401)
    if (isAgentBusy(id))
      throw withCode(
        'agent_busy_publishing',
        new PublishError('Wait for the agent to finish before publishing'),
      )
    if (this.isPublishing(id)) throw alreadyPublishing()
    if (this.isWorking(id))
      throw withCode('export_running', new PublishError('Wait for the web build to finish before publishing'))
  }

  async #buildAndUpload(
    project: ProjectRecord,
    request: PublishRequest,
    completed: (outcome: BuildOutcome) => void,
    work: Work,
  ) {
    const { signal } = work.stop
    const { projects, artifacts, publisher, localDebug, localDebugToken, restoreLocalMultiplayer, warn } =
      this.#needs
    const { accessToken, title, description, multiplayer } = request
    const isLocal = localDebug && accessToken === localDebugToken
    // If the rooms can't be restored, the build's check of the deployment says so.
    if (isLocal) await restoreLocalMultiplayer(project).catch(() => {})
    const cover = await projects.cover(project.id)
    const prepared: PreparedBuild | undefined = isLocal
      ? undefined
      : await artifacts.prepare(project, { cover, multiplayer, signal })

    let archive: GameArchive | undefined
    const pack = async (gameId: string) => {
      archive = await (prepared?.package(gameId, { accessToken }) ??
        artifacts.createLocal(project, { cover, multiplayer, signal }))
      await assertWhole(work)
      completed({ status: 'succeeded', bytes: archive.byteLength })
      signal.throwIfAborted()
      work.upload = { sent: 0, total: archive.byteLength }
      return archive
    }
    const onSent = (sent: number) => {
      // A second attempt doesn't take back that the first had sent everything.
      if (!isUploaded(work)) work.upload = { ...work.upload!, sent }
    }
    try {
      const metadata = { title, description: description?.trim() }
      return await publisher.publish(project, pack, accessToken, metadata, { signal, onSent })
    } finally {
      await Promise.all([archive?.dispose(), prepared?.dispose()]).catch((error: unknown) =>
        warn('Could not remove publish temporary files', error),
      )
    }
  }

  /** Only the first outcome is passed on: an upload that fails doesn't undo a build that succeeded. */
  #noticeBuild(project: ProjectRecord, purpose: 'publish' | 'export') {
    let tell: ((outcome: BuildOutcome) => void) | undefined = this.#needs.buildNotices.started(
      project,
      purpose,
    )
    return (outcome: BuildOutcome) => {
      tell?.(outcome)
      tell = undefined
    }
  }
}

/** A message may arrive during a build, and the agent begins at once: the build may then have half of its changes. */
async function assertWhole({ hasAgentChanged }: Work) {
  if (!(await hasAgentChanged())) return
  throw withCode(
    'agent_changed_files',
    new PublishError('The agent changed the game meanwhile. Try again when the agent has finished.'),
  )
}

function alreadyPublishing() {
  return withCode('publish_running', new PublishError('Project is already being published'))
}

/** From here on the game may be online. */
function isUploaded({ upload }: Work) {
  return upload !== undefined && upload.sent === upload.total
}
