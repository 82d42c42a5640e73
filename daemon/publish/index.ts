/*
 * Wires building, publishing and the community together for the daemon. One publisher is chosen at
 * creation, a local one in local debugging and a remote one otherwise, and the publishing service
 * and the community routes share it. The owner calls `sweep` before it serves requests, `routes`
 * to attach the endpoints and `stopWork` when it shuts down.
 */
import { LOCAL_DEBUG_ACCESS_TOKEN } from '#shared/core/local-debug.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { DependencyInstalls } from '../preview/project-dependencies/index.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import { gameServiceUrlFor, publishedGameAccount, publishedGameService } from './addresses.ts'
import { clearStaleGameArchives } from './artifact/archive-cache.ts'
import { ArtifactBuilder } from './artifact/artifact-builder.ts'
import { registerCommunityRoutes } from './community/community-routes.ts'
import { LocalPublisher } from './community/local-publisher.ts'
import { RemotePublisher } from './community/remote-publisher.ts'
import { publishRoutes } from './publish-routes.ts'
import { PublishingService, type PublishingNeeds } from './publishing.ts'
import { clearAbandonedFolders } from './temporary-folders.ts'

interface Needs extends Pick<
  PublishingNeeds,
  'events' | 'localDebug' | 'isAgentBusy' | 'watchAgent' | 'restoreLocalMultiplayer' | 'buildNotices' | 'warn'
> {
  dataDirectory: string
  environment: NodeJS.ProcessEnv
  /** The address of the account's cloud, when one is configured. */
  cloudApiUrl: string | undefined
  projects: ProjectManager
  installs: DependencyInstalls
}

/** Building and publishing games, and the community. */
export function createPublishServices(needs: Needs) {
  const { dataDirectory, environment, projects, localDebug, warn } = needs
  // An empty address becomes `undefined` here, so the code below has one form of "no cloud" to
  // handle.
  const cloudApiUrl = needs.cloudApiUrl || undefined
  const localDebugToken = environment.BRIVALTO_LOCAL_DEBUG_TOKEN || LOCAL_DEBUG_ACCESS_TOKEN
  // Its signal reaches the remote publisher alone; builds are ended through `artifacts.close()`.
  // It is aborted once and not replaced, so these services can't be started again after
  // `stopWork`.
  const closing = new AbortController()

  const artifacts = new ArtifactBuilder({
    dataDirectory,
    environment,
    installs: needs.installs,
    account: publishedGameAccount(environment.BRIVALTO_ACCOUNT_ISSUER || cloudApiUrl),
    gameServiceUrl: publishedGameService(gameServiceUrlFor(environment, cloudApiUrl)),
  })
  const localPublisher = localDebug ? new LocalPublisher(localDebugToken) : undefined
  // In local debugging no `RemotePublisher` is created, so nothing listens to `closing`.
  const publisher = localPublisher ?? new RemotePublisher({ apiUrl: cloudApiUrl, signal: closing.signal })
  const publishing = new PublishingService({
    events: needs.events,
    projects,
    artifacts,
    publisher,
    localDebug,
    localDebugToken,
    isAgentBusy: needs.isAgentBusy,
    watchAgent: needs.watchAgent,
    restoreLocalMultiplayer: needs.restoreLocalMultiplayer,
    buildNotices: needs.buildNotices,
    warn,
  })

  return {
    artifacts,
    localPublisher,
    publishing,

    /** Removes what a killed service left. Must end before the first request, whose archive it would take too. */
    async sweep() {
      // Not awaited, so startup doesn't wait for it. It therefore needs its own `catch`, as nobody
      // else would see the rejection.
      clearAbandonedFolders().catch((error: unknown) =>
        warn('Could not remove abandoned publish folders', error),
      )
      // Awaited because a request could add an archive meanwhile. A failure is only logged, so
      // `sweep` still resolves and the service can start.
      await clearStaleGameArchives(dataDirectory).catch((error: unknown) =>
        warn('Could not remove stale game archives', error),
      )
    },

    /** Ends builds and cloud requests. The server waits for their requests, and they can take minutes. */
    stopWork() {
      closing.abort()
      // The end of the builds isn't awaited either; a failure there goes to the log.
      artifacts.close().catch((error: unknown) => warn('Could not end a build', error))
    },

    routes(server: HttpServer) {
      publishRoutes(server, projects, publishing)
      registerCommunityRoutes(server, publisher, projects)
    },
  }
}
