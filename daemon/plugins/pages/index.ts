/*
 * Builds the services behind plugins' pages, connects them to the plugin runtime and registers
 * their HTTP routes. Creating them already hooks page tools, models and the browser into the
 * runtime, while the routes are added once `routes` is called. A single closing signal runs
 * through the page tools and the routes' request signals, so `stopRequests` can cut them off
 * before `close` waits for what remains.
 */
import { join } from 'node:path'
import type { FastifyReply } from 'fastify'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { UsageStats } from '#shared/models/usage-stats.ts'
import { clientSignal } from '../../core/http/client-signal.ts'
import type { HttpServer } from '../../core/http/http-server.ts'
import type { ProjectManager } from '../../projects/project-manager/index.ts'
import { PluginModels } from '../../text/plugin-models.ts'
import type { TextModels } from '../../text/text-models/index.ts'
import type { ToolServices } from '../../tools/index.ts'
import type { PluginServices } from '../runtime/plugin-services.ts'
import { PluginAssistant } from './assistant/index.ts'
import { assistantRoutes } from './assistant/routes.ts'
import { PluginGeneration } from './generation.ts'
import { nativeModels, nativeOpens, type DesktopBrowser } from './native-requests.ts'
import { PageLookup, type PageDrafts } from './page-lookup.ts'
import { pageToolRunner, PluginPageTools } from './page-tools.ts'
import { PanelList, type PageServerSettings } from './panel-list.ts'
import type { HistoryConversations } from './project-data.ts'
import { dataRoutes } from './routes/data-routes.ts'
import { libraryRoute } from './routes/library-route.ts'
import { modelRoutes } from './routes/model-routes.ts'
import { panelRoutes } from './routes/panel-routes.ts'
import type { PluginWrites } from './writes/plugin-writes.ts'

interface Needs {
  dataDirectory: string
  events: RuntimeEventBus
  projects: ProjectManager
  plugins: PluginServices
  writes: PluginWrites
  drafts: PageDrafts
  pageServer: PageServerSettings
  /** How many windows show a project. */
  windows: (projectId: string) => number
  syncFileWatch: (projectId: string) => void
  /** Absent without a desktop shell. */
  browser: DesktopBrowser | undefined
  textModels: TextModels
  tools: Pick<ToolServices, 'runner' | 'mediaModelsFor' | 'panelScreenshots'>
  conversations: HistoryConversations
  usage: { stats(): Promise<UsageStats> }
}

/**
 * Derived from the function, so a change to what it returns changes this type too.
 */
export type PluginPageServices = ReturnType<typeof createPluginPageServices>

/** Plugins' pages, and what they may ask of the service through their window. */
export function createPluginPageServices(needs: Needs) {
  const { events, projects, plugins, writes, drafts, windows, tools } = needs
  const log = (id: string, text: string) => plugins.logs.add(id, { level: 'info', source: 'host', text })
  // Aborted once and for good: a request that starts afterwards gets a signal that is already
  // aborted.
  const closing = new AbortController()
  const pages = new PageLookup({ plugins, projects, drafts })
  const panelList = new PanelList({ plugins, projects, pages, drafts, pageServer: needs.pageServer })
  const pageTools = new PluginPageTools({ events, windows })
  // One for pages, native code and the assistant, so that they share a plugin's limits.
  const models = new PluginModels({ models: needs.textModels, log })
  // Made once and kept with these services, because the counts of running and recent requests live
  // inside it.
  const generation = new PluginGeneration({ tools: tools.runner, log })
  const assistant = new PluginAssistant({ directory: join(needs.dataDirectory, 'plugin-assistant'), models })

  // No HTTP reply is at hand here to tell of a client that left, so the runner gets just the
  // closing signal.
  plugins.pageTools = pageToolRunner(pageTools, plugins.projectAt, closing.signal)
  plugins.native.serveModels(nativeModels(plugins, models))
  // Without a desktop shell `browser` is undefined: panels can still open, but a request for a web
  // page is refused.
  plugins.hosts.serveBrowser(nativeOpens({ plugins, events, windows, browser: needs.browser }))

  return {
    pages,
    pageTools,

    /** Cancels the requests that could keep the server from closing for minutes. */
    stopRequests: () => closing.abort(),

    // Waits but doesn't abort the closing signal itself. Work that listens to that signal is cut
    // short only if `stopRequests` ran before.
    async close() {
      await assistant.settled()
      await panelList.close()
    },

    routes(server: HttpServer) {
      const { conversations, usage, syncFileWatch } = needs
      const { panelScreenshots, mediaModelsFor: mediaModels } = tools
      // Made anew for each reply, and aborts as soon as either the client's own signal or the
      // closing signal does.
      const requestSignal = (reply: FastifyReply) => AbortSignal.any([clientSignal(reply), closing.signal])
      panelRoutes(server, { plugins, projects, panelList, pageTools, panelScreenshots, syncFileWatch })
      dataRoutes(server, { pages, projects, conversations, usage, requestSignal })
      modelRoutes(server, { pages, models, generation, mediaModels, requestSignal })
      libraryRoute(server, { pages, projects })
      assistantRoutes(server, { plugins, pages, assistant, writes, requestSignal })
    },
  }
}
