import type { FastifyBaseLogger } from 'fastify'
import type { Services } from './services.ts'

/** Runs before the first request is served. What fails with a warning here must not keep the projects closed. */
export async function loadServices(services: Services, log: FastifyBaseLogger) {
  const { questionnaireSettings, networkSettings, onboarding, models, projects } = services
  const warn = (message: string) => (err: unknown) => log.warn({ err }, message)
  await questionnaireSettings.get()
  await networkSettings.load()
  await onboarding.load().catch(warn('Could not load onboarding state'))
  await Promise.all([
    projects.load((path, err) => log.warn({ err, path }, 'Could not load project; skipped during startup')),
    models.load((err, message) => log.warn({ err }, message)),
  ])
}

/** Closes the services in their order. Every step runs, also when one fails; the first failure is told. */
export async function closeServices({ models }: Services) {
  const steps: (() => Promise<void> | void)[] = [() => models.close()]
  const failures: unknown[] = []
  for (const close of steps) {
    try {
      await close()
    } catch (error) {
      failures.push(error)
    }
  }
  if (failures.length > 0) throw failures[0]
}
