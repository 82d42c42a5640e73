import { randomUUID } from 'node:crypto'
import type { FastifyBaseLogger } from 'fastify'
import { readWorkspaceVersion } from '../history/workspace-notice.ts'
import type { Services } from './services.ts'

/** Runs before the first request is served. What fails with a warning here must not keep the projects closed. */
export async function loadServices(services: Services, log: FastifyBaseLogger) {
  const { questionnaireSettings, networkSettings, onboarding, models, projects, examples, writes, agent } =
    services
  const warn = (message: string) => (err: unknown) => log.warn({ err }, message)
  await questionnaireSettings.get()
  await networkSettings.load()
  await onboarding.load().catch(warn('Could not load onboarding state'))
  await Promise.all([
    projects.load((path, err, message) => log.warn({ err, path }, message)),
    models.load((err, message) => log.warn({ err }, message)),
  ])
  const readVersions = projects.list().map(async (project) => {
    const version = await readWorkspaceVersion(project).catch((err: unknown) => {
      log.warn({ err, projectId: project.id }, "Could not read the version of the project's files")
      return randomUUID() // one that no window has: each reads the files again before it writes
    })
    writes.initialize(project.id, version)
  })
  await Promise.all(readVersions)
  await examples.load((message) => log.warn(message))
  await services.webSearchSettings.load()
  await agent.load()
}

/** Closes the services in their order. Every step runs, also when one fails; the first failure is told. */
export async function closeServices(services: Services, log: FastifyBaseLogger) {
  const { agent, models, naming, examples, previews } = services
  const steps: (() => Promise<void> | void)[] = [
    () => agent.stopDeferred(),
    () => models.catalogRefresh.close(),
    () => naming.close(),
    () => models.modelAuth.close(),
    () => agent.close(),
    () => agent.images.flush(),
    () => previews.stopAll(),
    () => examples.close(),
    () => models.close(), // agents renew their credentials until the end
  ]
  const failures: unknown[] = []
  for (const close of steps) {
    try {
      await close()
    } catch (error) {
      log.warn({ err: error }, 'A step of closing the daemon failed')
      failures.push(error)
    }
  }
  if (failures.length > 0) throw failures[0]
}

const WARM_UP_DELAY = 2000

/**
 * Prepares the first prompt once the interface is there and has what it asked for: the agent framework holds the event
 * loop for half a second, and its memory is not spent on a service that nobody uses.
 */
export function warmUp(
  { agent, models, checkpoints, history, fileHistorySettings }: Services,
  log: FastifyBaseLogger,
) {
  const prepare = async () => {
    await agent.warmUp()
    await models.getModelRuntime()
    await checkpoints.warmUp()
  }
  const clearHistory = async () => {
    if ((await fileHistorySettings.get()).autoClearDays > 0) await history.pruneAll()
  }
  setTimeout(() => {
    prepare()
      .catch((err: unknown) => log.warn({ err }, 'Could not prepare for the first message'))
      .then(clearHistory)
      .catch((err: unknown) => log.warn({ err }, 'Could not clear old file history'))
  }, WARM_UP_DELAY).unref()
}
