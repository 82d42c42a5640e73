import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { checkAccess } from '../core/http/access.ts'
import { acceptBodyTypes } from '../core/http/body-types.ts'
import { createHttpServer, type HttpServer } from '../core/http/http-server.ts'
import { beginClosing, closeServices, loadServices, warmUpInPause } from './lifecycle.ts'
import type { AppOptions } from './options.ts'
import { createServices } from './services.ts'

export interface App {
  server: HttpServer
  close(): Promise<void>
  /**
   * Returns the label of an engine editor that is still open. If there is none, blocks new editors until
   * `cancelEditorShutdown`.
   */
  prepareEditorShutdown(): string | undefined
  cancelEditorShutdown(): void
}

export function createApp(options: AppOptions): App {
  const { accessToken, allowedOrigins = [], logger } = options
  const server = createHttpServer({ logger })
  const services = createServices(options, server.log)
  // Older releases kept an identity for likes, which need an account now. May go from 2027-06.
  rm(join(options.dataDirectory, 'community-visitor.json'), { force: true }).catch(() => {})
  // These see every request, so they come before the first route.
  warmUpInPause(services, server)
  services.history.writes.install(server)
  services.history.agentWork.install(server)
  checkAccess(server, { accessToken, allowedOrigins: new Set(allowedOrigins) })
  acceptBodyTypes(server)
  for (const subsystem of Object.values(services)) subsystem.routes(server)
  server.addHook('onReady', () => loadServices(services, server.log))
  server.addHook('preClose', async () => beginClosing(services))
  server.addHook('onClose', () => closeServices(services, server.log))
  const { editors } = services.plugins.services.hosts
  return {
    server,
    close: () => server.close(),
    prepareEditorShutdown: () => editors.prepareShutdown(),
    cancelEditorShutdown: () => editors.cancelShutdown(),
  }
}
