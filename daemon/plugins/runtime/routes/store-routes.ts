/*
 * Registers the routes that manage installed plugins across projects: lists and themes, the switch
 * for every project, restart, logs, tool access, uninstalling and settings. Handlers turn the
 * publisher and name in the URL into one plugin id, call the plugin services and map failures to
 * HTTP statuses. Uninstalling also involves the sources, which must remember the person's choice,
 * and the project list, which shows who uses a version. Routes that change tool access or
 * configuration reply with the state read after the change.
 */
import { LocaleQuery } from '#shared/core/api.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import {
  PluginConfigurationBody,
  PluginLogLine,
  PluginSwitchBody,
  ToolAccessKey,
  UninstallQuery,
} from '#shared/plugins/api.ts'
import type { PluginProvenance } from '#shared/plugins/market/sources.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { SETTINGS_STATUS_COMMAND } from '#shared/plugins/plugin-settings.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { alwaysRefusedAs, refusedAs } from '../../../core/http/refused-as.ts'
import { route } from '../../../core/http/route.ts'
import { starters, themes } from '../contributions/views.ts'
import type { PluginServices } from '../plugin-services.ts'
import { isStrictlyInside } from '../store/package-folders.ts'
import { installedList } from './installed-list.ts'

/** Several "json" settings of 256 KiB each, with their quotes escaped. */
const CONFIGURATION_BODY_LIMIT = 8 * 1024 * 1024

/**
 * Handed whole to each group of routes below, which takes out the parts it needs.
 */
interface Services {
  plugins: PluginServices
  projects: { list(): readonly ProjectRecord[] }
  sources: {
    provenance: (entry: PluginIndexEntry) => Promise<PluginProvenance>
    /** Keeps an update from bringing the version back by itself. */
    decline: (id: string, version: string) => Promise<void>
    /** Keeps a preinstalled plugin from being seeded again. */
    markRemoved: (id: string) => Promise<void>
  }
  /** Whether an id is that of a Plugin Builder draft, which may be broken. */
  isDraft: (id: string) => Promise<boolean>
}

/**
 * Publisher 'studio' and name 'paint' give 'studio/paint'. The project routes use this too, so
 * both build ids alike.
 */
export function pluginIdOf({ publisher, name }: { publisher: string; name: string }): string {
  return `${publisher}/${name}`
}

export function storeRoutes(server: HttpServer, services: Services) {
  listRoutes(server, services)
  stateRoutes(server, services)
  uninstallRoutes(server, services)
  settingsRoutes(server, services)
}

function listRoutes(server: HttpServer, { plugins, sources }: Services) {
  route(server, 'GET /plugin-store/status', () => ({ safeMode: plugins.safeMode }))
  route(server, 'GET /plugin-store/plugins', { query: LocaleQuery }, ({ query }) =>
    installedList(plugins, interfaceLocale(query.locale), sources.provenance),
  )
  route(server, 'GET /plugin-themes', { query: LocaleQuery }, async ({ query }) =>
    themes(await plugins.installed(), interfaceLocale(query.locale)),
  )
  route(server, 'GET /plugin-starters', { query: LocaleQuery }, async ({ query }) => {
    // Ids and commands come from the same entries, so the answer can't name a command of a plugin
    // that it doesn't list.
    const entries = await plugins.everyProject()
    return {
      plugins: entries.map(({ id }) => id),
      commands: starters(entries, interfaceLocale(query.locale)),
    }
  })
}

function stateRoutes(server: HttpServer, { plugins, isDraft }: Services) {
  const { approvals } = plugins
  route(
    server,
    'PUT /plugin-store/:publisher/:name/every-project',
    { body: PluginSwitchBody },
    ({ params, body }) =>
      plugins.setEveryProject(pluginIdOf(params), body.on, body.seen).catch(alwaysRefusedAs(409)),
  )
  route(server, 'POST /plugin-store/:publisher/:name/restart', ({ params }) =>
    plugins.restart(pluginIdOf(params)).catch(alwaysRefusedAs(409)),
  )
  route(server, 'GET /plugin-store/:publisher/:name/log', ({ params }) => plugins.log(pluginIdOf(params)))
  route(
    server,
    'POST /plugin-store/:publisher/:name/log',
    { body: PluginLogLine },
    async ({ params, body }) => {
      const id = pluginIdOf(params)
      // A draft's errors are for its agent, also while it doesn't pass the checks.
      if (!(await isDraft(id))) await plugins.requireInstalled(id).catch(refusedAs(404))
      // Level and source are set here; the client supplies only the text, so a panel can't write a
      // line that passes for another source.
      plugins.logs.add(id, { level: 'error', source: 'panel', text: body.text })
    },
  )
  route(server, 'GET /plugin-store/:publisher/:name/tool-access', ({ params }) =>
    approvals.list(pluginIdOf(params)).catch(alwaysRefusedAs(409)),
  )
  route(
    server,
    'DELETE /plugin-store/:publisher/:name/tool-access',
    { body: ToolAccessKey },
    async ({ params, body }) => {
      // The removal has to finish before the list is read, or the reply could still show the
      // revoked key. When it fails, the list isn't read.
      await approvals.revoke(pluginIdOf(params), body.key).catch(alwaysRefusedAs(409))
      return approvals.list(pluginIdOf(params))
    },
  )
}

function uninstallRoutes(server: HttpServer, services: Services) {
  const { plugins, sources } = services
  route(server, 'GET /plugin-store/:publisher/:name/:version/uninstall', async ({ params }) => {
    const [id, version] = [pluginIdOf(params), params.version]
    const preview = await plugins.installation.uninstallPreview(id, version)
    // Asks for this exact version: another installed version of the same plugin doesn't prevent
    // the 404.
    if (!plugins.index.get(id, version)) throw new RequestError(404, `${id} ${version} is not installed`)
    return { ...preview, projects: await projectsUsing(services, id, version) }
  })
  route(
    server,
    'DELETE /plugin-store/:publisher/:name/:version',
    { query: UninstallQuery },
    async ({ params, query }) => {
      const id = pluginIdOf(params)
      // The index is read directly below, so it has to be ready first.
      await plugins.ready()
      const entry = plugins.index.get(id, params.version)
      // The entry's folder decides, not its id: a version installed outside the bundled folder can
      // be removed even if the plugin also ships with the app.
      if (entry && isStrictlyInside(entry.root, plugins.bundled))
        throw new RequestError(409, 'A plugin that ships with Brivalto can only be turned off')
      // Declined before the uninstall starts, so there is no moment when the version is gone but
      // an update could bring it back. A version that isn't in the index skips this, yet still
      // goes to uninstall.
      if (entry) await sources.decline(id, entry.version)
      // The query carries text, so only the exact word 'true' keeps the data; a missing value
      // means false.
      const keepData = query.keepData === 'true'
      // Only handed over here; uninstall decides when to run it. Approvals are forgotten only
      // after the removal is marked, and they stay when the person keeps the data.
      const beforeLast = async () => {
        await sources.markRemoved(id)
        if (!keepData) await plugins.approvals.forget(id)
      }
      await plugins.installation.uninstall(id, params.version, { keepData, beforeLast })
    },
  )
}

/** The names of the projects that list this installed version, whatever its status there. */
async function projectsUsing({ plugins, projects }: Services, id: string, version: string) {
  const names: string[] = []
  // Projects are resolved one after another. One that can't be resolved is skipped, so a single
  // broken project doesn't block the uninstall preview.
  for (const { name, workspacePath } of projects.list()) {
    const resolved = await plugins.resolve(workspacePath).catch(() => undefined)
    const state = resolved?.ok ? resolved.plugins.find((plugin) => plugin.id === id) : undefined
    // When version 1.2.0 is to go, a project on 1.3.0 isn't named, nor is one that carries its own
    // copy of 1.2.0, as that copy comes from the project.
    if (state?.version === version && state.entry?.source !== 'project') names.push(name)
  }
  return names.sort((a, b) => a.localeCompare(b))
}

function settingsRoutes(server: HttpServer, { plugins }: Services) {
  // Shared by the status and action routes. A locale that isn't a string falls back to 'en'.
  const runSettingsCommand = (id: string, command: string, locale: unknown) =>
    plugins.native
      .runSettingsCommand(id, command, typeof locale === 'string' ? locale : 'en')
      .catch(alwaysRefusedAs(409))
  // Reads the newest version's values afresh. Both configuration routes answer with it, so a save
  // returns the same shape as a read.
  const configuration = async (id: string) => {
    const entry = await plugins.newest(id)
    if (!entry) throw new RequestError(404, 'Plugin not installed')
    return plugins.values.view(entry)
  }

  route(
    server,
    'GET /plugin-store/:publisher/:name/settings-status',
    { query: LocaleQuery },
    ({ params, query }) => runSettingsCommand(pluginIdOf(params), SETTINGS_STATUS_COMMAND, query.locale),
  )
  // The command name comes from the URL and is passed on as it is, whereas the status route above
  // runs one fixed command.
  route(
    server,
    'POST /plugin-store/:publisher/:name/settings-actions/:command',
    { query: LocaleQuery },
    ({ params, query }) => runSettingsCommand(pluginIdOf(params), params.command, query.locale),
  )
  route(server, 'GET /plugin-store/:publisher/:name/configuration', ({ params }) =>
    configuration(pluginIdOf(params)),
  )
  // Escaping can double a text made of quotes: 256 KiB becomes 512 KiB, and 8 MiB holds about
  // sixteen of those.
  route(
    server,
    'PUT /plugin-store/:publisher/:name/configuration',
    { body: PluginConfigurationBody, bodyLimit: CONFIGURATION_BODY_LIMIT },
    async ({ params, body }) => {
      // Must be awaited before the view is read, so that the reply contains the new values. A
      // failure here ends the request without a view.
      await plugins.configure(pluginIdOf(params), body).catch(refusedAs(404))
      return configuration(pluginIdOf(params))
    },
  )
}
