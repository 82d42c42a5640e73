import type { FastifyBaseLogger } from 'fastify'
import type { HttpServer } from '../core/http/http-server.ts'
import type { Services } from './services.ts'

/** How long the service must have had no request before it warms up, which would hold the next one up. */
const WARM_UP_PAUSE = 2000
/** The shell and every window ask for this every two seconds, so it says nothing of a pause. */
const POLLED_ROUTE = '/agent-notices'

/** Runs before the first request is served. A step that only warns must not keep the service from starting. */
export async function loadServices(services: Services, log: FastifyBaseLogger) {
  const { core, projects, history, models, media, tools, canvas, plugins, agent, agentRuntimes } = services
  const warn = (message: string) => (err: unknown) => log.warn({ err }, message)

  plugins.start()
  await core.questionnaireSettings.get()
  await core.networkSettings.load()
  await models.migrateProviderIds().catch(warn('Could not migrate Azure provider settings'))
  await core.onboarding.load().catch(warn('Could not load onboarding state'))
  await Promise.all([
    projects.manager.load((path, err, message) => log.warn({ err, path }, message)),
    services.publish.sweep(),
    tools.webSearchSettings.load(),
    tools.runner.load(),
    plugins.market.load(),
    services.skills.load(),
    services.pluginMcp.configuration.load().catch(warn('Could not load the plugin configuration store')),
    services.mcp.external.load().catch(warn('Could not load the settings for outside agents')),
    services.mcp.connections.load().catch(warn('Could not load the MCP connections')),
    models.load((err, message) => log.warn({ err }, message)),
    media.openAIImages.load().catch(warn('Could not load OpenAI image settings')),
    agentRuntimes.service.load().catch(warn('Could not load coding agent settings')),
  ])
  await history.loadVersions()
  await services.pageFiles.load()
  await plugins.syncPluginTypes()
  await plugins.market.seed()
  await services.skills.seed()
  await services.pluginMedia.vendors.moveVendorsToPlugins()
  plugins.market.startUpdates()
  await projects.examples.load((message) => log.warn(message))
  await agent.scheduledMessages.load().catch(warn('Could not load scheduled messages'))
  await agent.closeCutOffRuns()
  agentRuntimes.syncPluginAgents()
  plugins.startAppPlugins()
  plugins.market.startDevelopment()
  void history.agentWork
    .asPerson(() => canvas.generation.resume())
    .catch(warn('Could not go on with paid generations'))
}

/**
 * Prepares for the first prompt, in the first pause after a window has connected and loaded. Importing the agent
 * framework blocks the event loop for half a second, and a service that nobody uses shouldn't spend the memory.
 */
export function warmUpInPause(services: Services, server: HttpServer) {
  let pause: NodeJS.Timeout | undefined
  server.addHook('onRequest', ({ routeOptions }, _reply, done) => {
    if (routeOptions.url !== POLLED_ROUTE) pause?.refresh()
    done()
  })
  void services.core.streams.firstOpened.then(() => {
    pause = setTimeout(() => {
      pause = undefined
      void warmUp(services, server.log)
    }, WARM_UP_PAUSE).unref()
  })
}

async function warmUp({ projects, history, models, canvas, agent }: Services, log: FastifyBaseLogger) {
  const prepare = async () => {
    await agent.warmUp()
    await agent
      .prepareFolder()
      .catch((err: unknown) => log.warn({ err }, "Could not prepare the agent's folder"))
    await models.getModelRuntime()
    await history.checkpoints.warmUp()
    await canvas.warmUp()
  }
  const warn = (message: string) => (err: unknown) => log.warn({ err }, message)
  await prepare().catch(warn('Could not prepare for the first message'))
  await history.clearOldHistory().catch(warn('Could not clear old file history'))
  await projects.removeCutOffWrites().catch(warn('Could not remove what an earlier run was writing'))
}

/** Ends what would keep the server waiting for its clients. Runs before it stops taking requests. */
export function beginClosing(services: Services) {
  const { core, projects, plugins, pluginAuthoring, pluginMcp, pluginPages, publish, mcp } = services
  pluginPages.stopRequests()
  void mcp.external.close() // `closeServices` waits for these three
  void pluginMcp.host.close()
  void plugins.running.close()
  publish.stopWork()
  projects.examples.stopDownloads()
  plugins.market.stopDownloads()
  pluginAuthoring.close()
  core.streams.closeAll()
}

/** Closes the services in order. Every step runs even when an earlier one fails; the first failure is rethrown. */
export async function closeServices(services: Services, log: FastifyBaseLogger) {
  const { projects, preview, models, media, game, canvas, plugins, agent, agentRuntimes } = services
  const steps: (() => Promise<void> | void)[] = [
    () => plugins.running.close(),
    () => services.pageFiles.close(),
    () => plugins.services.native.stopPersistent(),
    () => agent.continuations.close(),
    () => agent.scheduledMessages.close(),
    () => plugins.settled(),
    () => models.catalogRefresh.close(),
    () => services.mcp.external.close(),
    () => projects.naming.close(),
    () => services.pluginMcp.host.close(),
    () => canvas.generation.close(), // before what would end its jobs as failed: the plugins' paid steps, the sign-out
    () => services.pluginMedia.close(),
    () => media.cloudModels.setSession(null),
    () => models.modelAuth.close(),
    () => plugins.market.close(),
    () => plugins.close(),
    () => services.pluginPages.close(),
    () => agent.agents.close(),
    () => agent.scheduledMessages.close(), // again: a message that a conversation stored just now must not come back
    () => agentRuntimes.codexImages.close(),
    () => agentRuntimes.service.close(),
    () => agentRuntimes.clearPluginAgents(),
    () => game.close(),
    () => agent.images.flush(),
    () => preview.manager.stopAll(),
    () => services.multiplayer.close(),
    () => services.publish.artifacts.close(),
    () => projects.examples.close(),
    () => services.publish.localPublisher?.close(),
    () => models.close(), // last: agents renew their credentials until they have closed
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
