/*
 * Decides what plays a project's game and who holds which sessions. A project resolves to a game:
 * the runtime its plugin declares, or else the shell's driver if there is one. Each pair of
 * project and owner gets its own wrapper around that runtime, kept in `agentPlaytests`, and the
 * tool works through the wrapper. Plugin runtimes are kept per project in `pluginGames`. Releasing
 * a project or closing the service cleans up the sessions before it closes the plugin runtimes
 * beneath them.
 */
import { isDeepStrictEqual } from 'node:util'
import type { FastifyBaseLogger } from 'fastify'
import { WEB_GAME_USE_CAPABILITIES, type GameUseDriver } from '#shared/game/playtest.ts'
import { previewPageUrl } from '#shared/preview/preview-page.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { startRefusal } from '#shared/projects/project-runtime.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { untilAborted } from '../core/until-aborted.ts'
import type { PreviewManager } from '../preview/preview-manager/index.ts'
import { projectGameHooks, projectGameUse } from '../projects/project-types/game-hooks.ts'
import type { TypePlugins } from '../projects/project-types/plugins.ts'
import { offersGameUse } from '../tools/agent-tools/game-use.ts'
import type { ToolDefinition } from '../tools/tool-definition.ts'
import type { ProcessBrowserDriver } from './browser-driver.ts'
import { BrowserSettingsStore, ProjectBrowserStore } from './browser-store/index.ts'
import { browserRoutes } from './browser-store/routes.ts'
import { createBrowserUseTool } from './browser-tools.ts'
import { OwnedPlaytestDriver } from './owned-playtest.ts'
import { createGameUseTool } from './playtest-tools/index.ts'
import { PluginGameBridge, type Game } from './plugin-games/bridge.ts'
import { PluginGameRuntime } from './plugin-games/runtime.ts'

const NO_GAME_RUNTIME = 'Game use is not available in this environment'
/**
 * Lets the catalogue describe the tool where there is no shell. A request to it is rejected.
 */
const UNAVAILABLE_GAME_RUNTIME: GameUseDriver = {
  available: false,
  capabilities: { ...WEB_GAME_USE_CAPABILITIES, projectTypes: [] },
  request: () => Promise.reject(new Error(NO_GAME_RUNTIME)),
  close() {},
}

interface Needs {
  dataDirectory: string
  /** Both are absent without a desktop shell. */
  playtestDriver: GameUseDriver | undefined
  browserDriver: ProcessBrowserDriver | undefined
  projects: { get(id: string): ProjectRecord | undefined; engage(id: string): Promise<boolean> }
  previews: Pick<PreviewManager, 'holdWhile' | 'ensureStarted'>
  log: FastifyBaseLogger
  plugins: {
    types: TypePlugins
    projectAt(hostFolder: string): Promise<ProjectRecord | undefined>
    serveGame(bridge: PluginGameBridge): void
  }
  restoreLocalMultiplayer: (project: ProjectRecord) => Promise<void>
}

/** Lets agents play. An owner is a conversation's id, or "external:" and the session id of an outside agent. */
export function createGameServices(needs: Needs) {
  const { playtestDriver, browserDriver, projects, previews, plugins, log } = needs
  // Keyed by project id, a colon and the owner, so one conversation has separate sessions in each
  // project.
  const agentPlaytests = new Map<string, OwnedPlaytestDriver>()
  const pluginGames = new Map<string, PluginGameRuntime>()

  // Gives the bridge the game for a folder. A folder without a project, or a project whose type
  // doesn't offer game use with this runtime, gives undefined; a project that may not start yet
  // throws its refusal.
  const bridge = new PluginGameBridge(async (folder) => {
    const project = await plugins.projectAt(folder)
    // Opening the game would run the scripts of a project that the person hasn't started yet.
    const refusal = project && startRefusal(project)
    if (refusal) throw new Error(refusal)
    const game = project && (await gameOf(project))
    return game && offersGameUse(project, game.runtime.capabilities) ? game : undefined
  })
  plugins.serveGame(bridge)

  /** A playtest on the person's behalf counts as their first use of the project, like pressing Play. */
  async function playtestTarget(project: ProjectRecord, signal?: AbortSignal) {
    // Failing to record the first use is logged and doesn't stop the playtest.
    await projects
      .engage(project.id)
      .catch((err) => log.warn({ err }, 'Could not record the first run of a project'))
    await needs.restoreLocalMultiplayer(project)
    const start = () => previews.ensureStarted(project, false)
    const starting = previews.holdWhile(project, 'playtest:opening', start, signal)
    // Lets the caller go as soon as the signal aborts, even if the preview takes longer to give
    // up.
    const url = await (signal ? untilAborted(starting, signal) : starting)
    return { runtime: 'web' as const, url: previewPageUrl(url, 'playtest') }
  }

  /** The engine that a plugin runs this project's game in, if any. It is made anew when its declaration changes. */
  async function pluginGameRuntime({ id, pluginType, workspacePath }: ProjectRecord) {
    const isNative = pluginType?.preview === 'native'
    // A declaration that can't be read counts as none, which also closes a runtime kept from
    // before.
    const declared = isNative ? await projectGameUse(workspacePath, plugins.types).catch(() => {}) : undefined
    // Compared by content, so an unchanged provider, version and spec keep the runtime, even if
    // the declaration is a new object.
    const kept = pluginGames.get(id)
    if (
      kept &&
      isDeepStrictEqual(declared, { provider: kept.provider, version: kept.version, spec: kept.spec })
    )
      return kept
    // Reached when the declaration changed or is gone, and also on the first call, when there is
    // nothing to close yet.
    closePluginGame(id)
    if (!declared) return undefined
    const runtime = new PluginGameRuntime(declared, projectGameHooks(workspacePath, plugins.types, declared))
    pluginGames.set(id, runtime)
    return runtime
  }

  function closePluginGame(projectId: string) {
    pluginGames.get(projectId)?.close()
    pluginGames.delete(projectId)
  }

  // A plugin's runtime goes first. Without one the shell's driver is used, and without a shell the
  // result is undefined.
  async function gameOf(project: ProjectRecord): Promise<(Game & { maxFrame?: number }) | undefined> {
    const { id: projectId, workspacePath: projectPath } = project
    const runtime = await pluginGameRuntime(project)
    if (runtime) {
      const { provider, spec } = runtime
      const target = async () => ({ runtime: 'plugin' as const, provider, projectPath })
      return { projectId, runtime, provider, target, maxFrame: spec.maxFrame }
    }
    // A function, so the preview isn't started until a session is opened. Just asking for the tool
    // leaves the project alone.
    const target = (signal?: AbortSignal) => playtestTarget(project, signal)
    return playtestDriver && { projectId, runtime: playtestDriver, target }
  }

  async function ownedPlaytest(project: ProjectRecord, owner: string) {
    const key = `${project.id}:${owner}`
    const game = await gameOf(project)
    // Drops the wrapper if the project's runtime has been replaced or is gone. Comparing with
    // false matters: an owner without a wrapper gives undefined and has nothing to forget.
    if (agentPlaytests.get(key)?.wraps(game?.runtime) === false) await forget((kept) => kept === key)
    if (!game) return undefined

    // Looked up again after the awaits above, so a wrapper that another call made in the meantime
    // is used and not overwritten.
    const driver = agentPlaytests.get(key) ?? new OwnedPlaytestDriver(game.runtime)
    agentPlaytests.set(key, driver)
    return { driver, resolveOpenTarget: game.target, maxFrame: game.maxFrame }
  }

  async function forget(includes: (key: string) => boolean) {
    // Copied into an array first, which keeps the wrappers at hand for cleanup once their entries
    // are deleted.
    const owners = [...agentPlaytests].filter(([key]) => includes(key))
    // Deleted before the cleanup is awaited, so a call that comes in between gets a new wrapper
    // and not one that is shutting down.
    for (const [key] of owners) agentPlaytests.delete(key)
    await Promise.all(owners.map(([, driver]) => driver.cleanup()))
  }

  return {
    playtestTarget,

    /** `undefined` when nothing here can play this project's game. */
    async gameUseTool(project: ProjectRecord, owner: string): Promise<ToolDefinition | undefined> {
      // Creates the owner's wrapper if needed, even when the check below then offers no tool.
      const playtest = await ownedPlaytest(project, owner)
      if (!playtest?.driver.available || !offersGameUse(project, playtest.driver.capabilities))
        return undefined
      const { driver, resolveOpenTarget, maxFrame } = playtest
      return createGameUseTool(driver, resolveOpenTarget, { maxFrame, projectId: project.id })
    },

    // Undefined without a shell. A shell that is there but disconnected still gives a tool, which
    // checks on each call.
    browserUseTool: (project: ProjectRecord) =>
      browserDriver && createBrowserUseTool(project.id, browserDriver),

    /** With all that any game offers, for a list of tools that belongs to no project. */
    gameUseCatalogue: () =>
      createGameUseTool(
        playtestDriver ?? UNAVAILABLE_GAME_RUNTIME,
        () => Promise.reject(new Error(NO_GAME_RUNTIME)),
        { catalog: true },
      ),

    /** Ends the owner's game sessions for good. */
    releaseOwner: (projectId: string, owner: string) => forget((key) => key === `${projectId}:${owner}`),

    /** The owner stays: its agent's session keeps the tool for the next turn. */
    async closeSessions(project: ProjectRecord, owner: string) {
      // Leaves the wrapper in the map, unlike `forget`, and creates none for an owner that hasn't
      // played.
      await agentPlaytests.get(`${project.id}:${owner}`)?.cleanup()
    },

    async release(project: ProjectRecord) {
      // The colon ends the id: releasing `a` matches `a:chat` but not `ab:chat`.
      await forget((key) => key.startsWith(`${project.id}:`))
      closePluginGame(project.id)
    },

    async close() {
      // Sessions go first, because closing them takes requests that a closed driver would refuse.
      await forget(() => true)
      await bridge.close()
      for (const projectId of pluginGames.keys()) closePluginGame(projectId)
      playtestDriver?.close()
      browserDriver?.close()
    },

    routes(server: HttpServer) {
      // One pair of stores serves the requests of this server. They keep file contents in memory,
      // so making them per request would defeat their write queues.
      const settings = new BrowserSettingsStore(needs.dataDirectory)
      browserRoutes(server, { projects, settings, records: new ProjectBrowserStore() })
    },
  }
}
