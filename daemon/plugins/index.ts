/*
 * Builds the plugin side of the daemon around one PluginServices instance and returns it as an
 * object whose groups match the subsystems that use them. Changes spread through
 * `services.onChange`: its listeners invalidate sessions, refresh the stored plugin types of
 * projects, resync open files and, once loading is over, publish an event to the projects
 * concerned. Writes that belong to a project go through the shared PluginWrites, which ties them
 * to the history. Callers run `start` first, because `startAppPlugins` and `settled` act on the
 * promise it stores.
 */
import type { FastifyBaseLogger } from 'fastify'
import type { PluginMention } from '#shared/agent/turns.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { NativeCanvasNodes } from '../canvas/generation/canvas-plugin-runner.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { HistoryServices } from '../history/index.ts'
import type { AssetSourcePlugins } from '../media/sources/library-sources.ts'
import type { ProjectManager } from '../projects/project-manager/index.ts'
import { InstalledProjectTypes } from '../projects/project-types/plugin-types.ts'
import { buildWebPreview } from '../projects/project-types/web-build.ts'
import type { ToolDefinition } from '../tools/tool-definition.ts'
import { agentInstaller } from './builder/agent-installs.ts'
import { projectHooks, type ProjectHookNeeds } from './host/project-hooks.ts'
import { createMarketServices, type MarketOptions, type MarketServices } from './market/index.ts'
import { pluginChangeRoutes } from './pages/writes/change-routes.ts'
import { PluginWrites } from './pages/writes/plugin-writes.ts'
import { agentTools } from './runtime/contributions/agent-tools.ts'
import { pluginAgentDefinitions, providerPlugin } from './runtime/contributions/app-wide.ts'
import { mcpServerPlugin } from './runtime/contributions/mcp-servers.ts'
import {
  mentionablePlugins,
  mentionablePluginsOnHome,
  validateMentions,
} from './runtime/contributions/mentions.ts'
import { recognizesFolder, typePlugins } from './runtime/contributions/project-types.ts'
import { instructions, projectReady, skillRegistrations } from './runtime/contributions/sessions.ts'
import { assetSources, localizer } from './runtime/contributions/views.ts'
import { PluginServices, type PluginServicesOptions } from './runtime/plugin-services.ts'
import { ProjectFolders } from './runtime/project/folders.ts'
import { OpenProjectFiles } from './runtime/project/open-project-files.ts'
import { newestVersions } from './runtime/project/resolve.ts'
import { pluginCommandRoutes, type CommandRouteServices } from './runtime/routes/command-routes.ts'
import { packageRoutes, type PackageRouteServices } from './runtime/routes/package-routes.ts'
import { projectPluginRoutes } from './runtime/routes/project-routes.ts'
import { storeRoutes } from './runtime/routes/store-routes.ts'
import { RunningCommands } from './runtime/running-commands.ts'

/**
 * The omitted options are filled in below, from the project folders, the log and the market.
 */
interface Needs
  extends Omit<PluginServicesOptions, 'projectAt' | 'onBundledError' | 'bundledReplacements'>, MarketOptions {
  events: RuntimeEventBus
  projects: ProjectManager
  history: HistoryServices
  log: FastifyBaseLogger
  /** How many windows show a project. */
  windows: (projectId: string) => number
  hasBrowser: boolean
  // These reach subsystems that are built later, so they are never called during construction.
  isAgentBusy: (projectId: string) => boolean
  askApproval: ProjectHookNeeds['askApproval']
  /** Whether the project is being published or generates something. */
  isWorking: (projectId: string) => boolean
  turnsClosed: (projectId: string) => Promise<void>
  /**
   * Called while the routes are being registered, so whatever it returns has to exist by then.
   */
  webBuilds: () => CommandRouteServices['webBuilds']
  providerIconFile: PackageRouteServices['providerIconFile']
  /** Whether an id is that of a Plugin Builder draft. */
  isDraft: (plugin: string) => Promise<boolean>
  /** A session's tools and Skills are fixed when it starts. */
  invalidateSessions: () => void
  /** The plugins that join the application itself may have changed. */
  onInstalledChange: () => void
}

export type PluginSubsystem = ReturnType<typeof createPluginServices>

/** The plugins: one `PluginServices`, in the shapes in which the other subsystems ask for it. */
export function createPluginServices(needs: Needs) {
  const { events, projects, history, log } = needs
  const folders = new ProjectFolders(projects)
  const services = new PluginServices({
    dataDirectory: needs.dataDirectory,
    environment: needs.environment,
    settingsWrites: needs.settingsWrites,
    keyProtection: needs.keyProtection,
    bundled: needs.bundled,
    // `market` is declared further down and itself needs `services`. The arrow delays the read, so
    // PluginServices must not call this from its constructor, where it would throw a
    // ReferenceError.
    bundledReplacements: () => market.preinstalled.bundledReplacements(),
    safeMode: needs.safeMode,
    projectAt: (folder) => folders.projectAt(folder),
    onBundledError: (err) => log.warn({ err }, 'Could not index the bundled plugins'),
  })
  const market: MarketServices = createMarketServices({
    services,
    log,
    dataDirectory: needs.dataDirectory,
    indexUrl: needs.indexUrl,
    preinstalledDirectory: needs.preinstalledDirectory,
    request: needs.request,
  })
  const { native } = services
  // Nobody waits for this check, and a failure is dropped on purpose so that it cannot become an
  // unhandled rejection.
  const noticeNewCopies = (project: ProjectRecord) =>
    void services.copies.copiesMayHaveAppeared(project.workspacePath).catch(() => {})
  const writes = new PluginWrites({
    writes: history.writes,
    checkpoints: history.checkpoints,
    snapshot: (project) => history.upkeep.snapshotHeld(project),
    busy: ({ id }) => needs.isAgentBusy(id) || needs.isWorking(id),
    turnsClosed: needs.turnsClosed,
    announce(project, version, changed) {
      events.publish(project.id, 'workspace.restored', { version, changed })
      noticeNewCopies(project) // an undo can bring a deleted copy back
    },
  })
  const running = new RunningCommands(events)
  const forEvents = projectHooks(services, { events, projects, log, askApproval: needs.askApproval })
  const forTypes = typePlugins(services)
  const projectTypes = new InstalledProjectTypes(forTypes)
  const files = new OpenProjectFiles({ events, hooks: forEvents.hooks, windows: needs.windows })
  // Unset until `start` runs. Before that `startAppPlugins` does nothing and `settled` resolves at
  // once.
  let loaded: Promise<unknown> | undefined

  // An undefined folder means a change that is not tied to one folder, so it selects every
  // project. The change listeners below rely on this.
  const projectsAt = (folder: string | undefined) =>
    projects.list().filter((project) => folder === undefined || folders.isAt(project, folder))

  /** A new version of the plugin may preview its type differently. */
  async function syncPluginType({ id, pluginType, workspacePath }: ProjectRecord) {
    // Undefined for a project without a plugin type and after a failed lookup. In both cases the
    // stored type stays, so a plugin that cannot be read at the moment does not cost the project
    // its type.
    const kind = pluginType && (await projectTypes.kindAt(workspacePath).catch(() => undefined))
    if (kind?.pluginType) await projects.setPluginType(id, kind.pluginType)
  }

  async function syncPluginTypes(folder?: string) {
    // Each project handles its own failure, so one that cannot be updated neither stops the others
    // nor rejects the Promise.all below.
    const sync = (project: ProjectRecord) =>
      syncPluginType(project).catch((err: unknown) =>
        log.warn({ err, projectId: project.id }, "Could not update the project's plugin type"),
      )
    await Promise.all(projectsAt(folder).map(sync))
  }

  async function fork({ workspacePath: folder }: ProjectRecord, id: string) {
    const copy = await services.copies.forkPlugin(folder, id)
    // Resolved anew after the copy, because the state has to describe the project with the copy in
    // it. If resolving fails or the id is not found, `needsConsent` is false.
    const resolved = await services.resolve(folder)
    const state = resolved.ok ? resolved.plugins.find((plugin) => plugin.id === id) : undefined
    return { ...copy, needsConsent: state?.status === 'needs-consent' }
  }

  // Runs for changes in a single folder as well as for general ones, unlike the listener below it.
  services.onChange(() => needs.invalidateSessions())
  // A change with a folder concerns that project's plugins, so the ones that join the application
  // are left alone.
  services.onChange((folder) => folder === undefined && needs.onInstalledChange())
  services.onChange((folder) => void syncPluginTypes(folder))
  // Which files a project's hooks care about can change with its plugins, so each affected project
  // is synced again without waiting for the result.
  services.onChange((folder) => {
    for (const project of projectsAt(folder)) void files.sync(project)
  })

  return {
    services,
    writes,
    running,
    market,
    projectTypes,
    syncPluginTypes,
    forEvents,

    /** Loads in the background; whatever needs the plugins waits for them by itself. */
    start() {
      // The catch stands before the then, so the listener is registered even when loading failed,
      // and later changes still reach the projects. It also keeps a load error from rejecting
      // `loaded`, which `settled` awaits without a handler.
      loaded = services
        .ready()
        .catch((err: unknown) => log.warn({ err }, 'Could not load the plugins'))
        // Only now, so that indexing at the start announces nothing to projects.
        .then(() =>
          services.onChange((folder) => {
            for (const { id } of projectsAt(folder)) events.publish(id, 'project.plugins.changed', {})
          }),
        )
    },

    /** Keeps the plugins that own app sessions activated. Slow connections never hold up the service's start. */
    startAppPlugins() {
      // Passes a function instead of a list, so the plugins can be looked up when they are needed
      // and not just once at the start.
      void loaded?.then(() => native.startPersistent(() => services.everyProject()))
    },

    /** Indexing still writes to the store and may restart sessions, so closing waits for it. */
    async settled() {
      await loaded
    },

    recognizesFolder: (folder: string) => recognizesFolder(services, folder),

    /** The plugins that a project carries count from now on. */
    onEngaged: (project: ProjectRecord) => void services.changed(project.workspacePath).catch(() => {}),

    /** Call when a window opens or closes, or lists the project's panels. */
    syncFileWatch(projectId: string) {
      const project = projects.get(projectId)
      // An id that no longer belongs to a project is ignored, since a window can report after its
      // project is gone.
      if (project) void files.sync(project)
    },

    onRunCompleted: noticeNewCopies,

    onMcpToolFailed: (server: string, tool: string, message: string) => {
      // Maps the server's name back to the plugin that contributes it. For a server without one
      // there is no plugin log to write to, so the failure is not recorded here.
      const id = mcpServerPlugin(services, server)
      const text = `MCP tool ${tool} failed: ${message || 'no details'}`
      if (id) services.logs.add(id, { level: 'error', source: 'mcp', text })
    },

    webBuild: (
      { workspacePath: folder }: ProjectRecord,
      signal: AbortSignal,
      onProgress: (text: string) => void,
    ) => buildWebPreview({ folder, services: forTypes, types: projectTypes, signal, onProgress }),

    agentTools: (project: ProjectRecord) => agentTools(services, project.workspacePath),
    agentDefinitions: async () => pluginAgentDefinitions(await services.installed()),

    forGames: {
      types: forTypes,
      projectAt: (folder: string) => folders.projectAt(folder),
      serveGame: native.serveGame.bind(native),
    },

    forModels: {
      installed: async () =>
        (await services.installed()).map((entry) => providerPlugin(entry, services.values)),
    },

    forTools: {
      beforeImage: forEvents.beforeImage,
      installer: agentInstaller(services),
      fork,
      // Runs the same fork as above, but inside `writes.run`, so that the copy counts as a titled
      // change of the project. The caller gets the fork's own result, including `needsConsent`.
      async forkAsChange(project: ProjectRecord, id: string) {
        const action = { plugin: id, action: 'fork', title: 'Copy the plugin into the project' }
        return (await writes.run(project, action, () => fork(project, id))).result
      },
    },

    /** For agents outside the application. They have no turn, so each call is a change that the person can undo. */
    forOutsideAgents: {
      toolHooks: ({ workspacePath }: ProjectRecord) => forEvents.hooks.tools(workspacePath),
      async pluginTools(project: ProjectRecord): Promise<ToolDefinition[]> {
        const tools = await agentTools(services, project.workspacePath)
        return tools.map((tool) => {
          // Replaces the first "__" of the namespace with "/", so a tool in "acme__maps" is
          // recorded under "acme/maps". A tool without a namespace is recorded under its own name.
          const plugin = tool.namespace?.name.replace('__', '/') ?? tool.name
          const action = { plugin, action: `tool:${tool.name}`, title: tool.label }
          return {
            ...tool,
            // Unwraps what `writes.run` returns, so the caller sees the same result as from the
            // bare tool. The arguments are passed on untouched.
            execute: async (...call) =>
              (await writes.run(project, action, () => tool.execute(...call))).result,
          }
        })
      },
    },

    forCanvas: {
      runCanvasNode: (node, { workspace: folder, signal, prepare, result }) =>
        native.runCanvasNode(node, {
          folder,
          signal,
          // Gives the node's `prepare` a localizer fixed to English, whatever the language of the
          // interface.
          prepare: (definition, entry) => prepare(definition, localizer(entry, 'en')),
          result,
        }),
      // The arguments swap places: callers pass the node first, while `native` takes the workspace
      // first.
      canvasNodePackage: (node, workspace) => native.canvasNodePackage(workspace, node),
    } satisfies NativeCanvasNodes,

    forAssetSources: {
      assetSources: async (folder, locale) => assetSources(await services.active(folder), locale),
      runAssetSource: (...call) => native.runAssetSource(...call),
      dataFolder: (id) => services.dataFolder(id),
    } satisfies AssetSourcePlugins,

    forSessions: {
      toolHooks: forEvents.toolHooks,
      instructions: (project: ProjectRecord) => instructions(services, project.workspacePath),
      // If the active plugins cannot be determined, the session gets no Skills from them, and the
      // error does not reach the caller.
      skills: async (project: ProjectRecord) =>
        skillRegistrations(await services.activeForSession(project.workspacePath).catch(() => [])),
    },

    forMessages: {
      validateMentions: (mentions: readonly PluginMention[]) => validateMentions(services, mentions),
      // A set of ids, so that many mentions can be tested against one lookup of the active
      // plugins.
      activeIn: async (project: ProjectRecord) =>
        new Set((await services.active(project.workspacePath)).map(({ id }) => id)),
      async notReady({ workspacePath: folder, pluginType, type }: ProjectRecord, locale: InterfaceLocale) {
        // A project with a plugin type is checked by that type's id, any other by its plain
        // `type`.
        const readiness = await projectReady(services, { folder, type: pluginType?.id ?? type }, locale)
        // Undefined means ready. The details are returned only when something stands in the way,
        // so callers can test for their presence.
        return readiness.ready ? undefined : readiness
      },
    },

    forComposer: {
      inProject: (project: ProjectRecord, locale: InterfaceLocale) =>
        mentionablePlugins(services, project.workspacePath, locale),
      onHome: (locale: InterfaceLocale) => mentionablePluginsOnHome(services, locale),
      // The home page has no project, so only the plugins that are on in every project contribute
      // Skills, and none do if the lookup fails.
      homeSkills: async () => skillRegistrations(await services.everyProject().catch(() => [])),
    },

    async diagnostics() {
      // Waits for the load, so that a report requested during the start does not describe a
      // half-filled index. `beta` is left out for other plugins instead of being false.
      await services.ready()
      return newestVersions(services.index).map(({ id, version, manifest }) => ({
        id,
        version,
        enabled: services.grants.isEnabled(id),
        everyProject: services.onInEveryProject(id),
        ...(manifest.beta && { beta: true as const }),
      }))
    },

    async release(project: ProjectRecord) {
      // Both releases run to their end and neither failure reaches the caller, so a plugin that
      // fails to close cannot keep the project's files from being released.
      await Promise.allSettled([services.closeProject(project.workspacePath), files.release(project)])
    },

    async close() {
      // The files go first, because their hooks run through `services`, which has to be open for
      // them. The market has its own `close`, which is not called here.
      await files.close()
      await services.close()
    },

    // Registers the routes of all plugin areas on one server. They share the same `services`,
    // `projects` and `writes`, so a change made through one route is seen by the others.
    routes(server: HttpServer) {
      const { isAgentBusy, hasBrowser, providerIconFile } = needs
      pluginCommandRoutes(server, {
        plugins: services,
        projects,
        events,
        running,
        writes,
        webBuilds: needs.webBuilds(),
        buildable: (project) => history.buildable(project),
      })
      pluginChangeRoutes(server, { plugins: services, projects, writes })
      // The store routes get just the market's `forStore` part: where an entry came from, and how
      // to record that a version was removed.
      storeRoutes(server, { plugins: services, projects, sources: market.forStore, isDraft: needs.isDraft })
      market.routes(server)
      packageRoutes(server, { plugins: services, providerIconFile })
      projectPluginRoutes(server, { plugins: services, projects, isAgentBusy, syncPluginType, hasBrowser })
    },
  }
}
