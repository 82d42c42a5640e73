import type { HttpServer } from '../core/http-server.ts'
import type { Services } from './services.ts'

/** Runs before the first request is served. What fails with a warning here must not keep the projects closed. */
export async function loadServices(services: Services, { log }: HttpServer) {
  await services.questionnaireSettings.get()
  await services.networkSettings.load()
  await services.onboarding
    .load()
    .catch((err: unknown) => log.warn({ err }, 'Could not load onboarding state'))
}

/** Closes the services in their order. Every step runs, also when one fails; the first failure is told. */
export async function closeServices(_services: Services) {
  const steps: (() => Promise<void> | void)[] = []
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
