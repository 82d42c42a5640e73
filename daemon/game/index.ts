import type { FastifyBaseLogger } from 'fastify'
import type { GameUseDriver } from '#shared/game/playtest.ts'
import { previewPageUrl } from '#shared/preview/preview-page.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { buildsWebPreview, supportsWebPreview } from '#shared/projects/project-runtime.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import { untilAborted } from '../core/until-aborted.ts'
import type { PreviewManager } from '../preview/preview-manager/index.ts'
import type { ToolDefinition } from '../tools/tool-definition.ts'
import type { ProcessBrowserDriver } from './browser-driver.ts'
import { BrowserSettingsStore, ProjectBrowserStore } from './browser-store/index.ts'
import { browserRoutes } from './browser-store/routes.ts'
import { createBrowserUseTool } from './browser-tools.ts'
import { OwnedPlaytestDriver } from './owned-playtest.ts'
import { createGameUseTool, type ResolveOpenTarget } from './playtest-tools/index.ts'

interface Needs {
  dataDirectory: string
  /** Both are absent without a desktop shell. */
  playtestDriver: GameUseDriver | undefined
  browserDriver: ProcessBrowserDriver | undefined
  projects: { get(id: string): ProjectRecord | undefined; engage(id: string): Promise<boolean> }
  previews: Pick<PreviewManager, 'holdWhile' | 'ensureStarted'>
  log: FastifyBaseLogger
  /** The engine that a plugin runs this project's game in, if any. */
  pluginGameRuntime?: (project: ProjectRecord) => PluginGame | undefined
  restoreLocalMultiplayer: (project: ProjectRecord) => Promise<void>
}

interface PluginGame {
  driver: GameUseDriver
  provider: string
  maxFrame?: number
}

export type GameServices = ReturnType<typeof createGameServices>

/** Lets agents play. An owner is a conversation's id, or "external:" and the session id of an outside agent. */
export function createGameServices(needs: Needs) {
  const { playtestDriver, browserDriver, projects, previews, log } = needs
  const agentPlaytests = new Map<string, OwnedPlaytestDriver>()

  /** A playtest on the person's behalf counts as their first use of the project, like pressing Play. */
  async function playtestTarget(project: ProjectRecord, signal?: AbortSignal) {
    await projects
      .engage(project.id)
      .catch((err) => log.warn({ err }, 'Could not record the first run of a project'))
    await needs.restoreLocalMultiplayer(project)
    const start = () => previews.ensureStarted(project, false)
    const starting = previews.holdWhile(project, 'playtest:opening', start, signal)
    const url = await (signal ? untilAborted(starting, signal) : starting)
    return { runtime: 'web' as const, url: previewPageUrl(url, 'playtest') }
  }

  async function ownedPlaytest(project: ProjectRecord, owner: string) {
    const key = `${project.id}:${owner}`
    const plugin = needs.pluginGameRuntime?.(project)
    const runtime = plugin?.driver ?? playtestDriver
    if (agentPlaytests.get(key)?.wraps(runtime) === false) await forget((kept) => kept === key)
    if (!runtime) return undefined

    const driver = agentPlaytests.get(key) ?? new OwnedPlaytestDriver(runtime)
    agentPlaytests.set(key, driver)
    const resolveOpenTarget: ResolveOpenTarget = plugin
      ? async () => ({ runtime: 'plugin', provider: plugin.provider, projectPath: project.workspacePath })
      : (signal) => playtestTarget(project, signal)
    return { driver, resolveOpenTarget, maxFrame: plugin?.maxFrame }
  }

  async function forget(includes: (key: string) => boolean) {
    const owners = [...agentPlaytests].filter(([key]) => includes(key))
    for (const [key] of owners) agentPlaytests.delete(key)
    await Promise.all(owners.map(([, driver]) => driver.cleanup()))
  }

  return {
    playtestTarget,

    /** `undefined` when nothing here can play this project's game. */
    async gameUseTool(project: ProjectRecord, owner: string): Promise<ToolDefinition | undefined> {
      const playtest = await ownedPlaytest(project, owner)
      if (!playtest?.driver.available || !offersGameUse(project, playtest.driver)) return undefined
      const { driver, resolveOpenTarget, maxFrame } = playtest
      return createGameUseTool(driver, resolveOpenTarget, { maxFrame, projectId: project.id })
    },

    browserUseTool: (project: ProjectRecord) =>
      browserDriver && createBrowserUseTool(project.id, browserDriver),

    /** The owner stays: its agent's session keeps the tool for the next turn. */
    async closeSessions(project: ProjectRecord, owner: string) {
      await agentPlaytests.get(`${project.id}:${owner}`)?.cleanup()
    },

    release: (project: ProjectRecord) => forget((key) => key.startsWith(`${project.id}:`)),

    async close() {
      await forget(() => true)
      playtestDriver?.close()
      browserDriver?.close()
    },

    routes(server: HttpServer) {
      const settings = new BrowserSettingsStore(needs.dataDirectory)
      browserRoutes(server, { projects, settings, records: new ProjectBrowserStore() })
    },
  }
}

export function offersGameUse(project: ProjectRecord, { capabilities }: GameUseDriver): boolean {
  if (capabilities.runtime === 'plugin') return true
  const playsType = capabilities.projectTypes.includes(project.type) || buildsWebPreview(project)
  return playsType && (project.type !== 'general' || supportsWebPreview(project))
}
