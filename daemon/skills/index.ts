import { join } from 'node:path'
import type { FastifyBaseLogger } from 'fastify'
import { isBuiltInAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { HttpServer } from '../core/http/http-server.ts'
import type { PluginSubsystem } from '../plugins/index.ts'
import { MARKET_KEYS_FILE, readMarketKeys } from '../plugins/market/releases/release-keys.ts'
import { GitHubLookups } from '../plugins/market/sources/github.ts'
import { ProjectFolders } from '../plugins/runtime/project/folders.ts'
import { SkillLibrary } from './library/index.ts'
import { SKILL_INDEX_URL } from './market/skill-index.ts'
import { SkillMarket } from './market/skill-market.ts'
import { SKILL_RELEASE_KEYS } from './market/skill-releases.ts'
import { PreinstalledSkillManager } from './preinstalled/preinstalled-skills.ts'
import { retiredPluginUse } from './preinstalled/retired-plugin-use.ts'
import type { Projects } from './skill-projects.ts'
import { registerSkillRoutes } from './skill-routes.ts'

interface Needs {
  dataDirectory: string
  /** In place of the build's default market index; empty for none. */
  indexUrl: string | undefined
  /** Holds the prepared archives of the Skills that come with the application, in "skills". */
  preinstalledDirectory: string | undefined
  plugins: Pick<PluginSubsystem, 'services' | 'market'>
  projects: Projects
  log: Pick<FastifyBaseLogger, 'warn'>
  /** A session's Skills are fixed when it starts. Without a project, all are meant. */
  invalidateSessions: (projectId?: string) => void
}

export function createSkillServices(needs: Needs) {
  const { dataDirectory, plugins, projects, log, indexUrl = SKILL_INDEX_URL } = needs
  const { request } = plugins.market
  const directory = join(dataDirectory, 'skill-library')
  let keys = SKILL_RELEASE_KEYS
  const library = new SkillLibrary({ directory, gitHub: new GitHubLookups(request) })
  const market = new SkillMarket({ url: indexUrl, directory, keys: () => keys, fetch: request })
  const prepared = needs.preinstalledDirectory && join(needs.preinstalledDirectory, 'skills')
  const preinstalled = new PreinstalledSkillManager(prepared, dataDirectory)
  const folders = new ProjectFolders(projects)

  library.onChange(async (folder) => {
    if (folder === undefined) return needs.invalidateSessions()
    const project = await folders.projectAt(folder)
    if (project) needs.invalidateSessions(project.id)
  })

  return {
    library,

    /** Never fails: `seed` reports what can't be read of the preinstalled Skills. */
    async load() {
      await Promise.all([
        preinstalled.load().catch(() => {}),
        readMarketKeys(dataDirectory, SKILL_RELEASE_KEYS).then(
          (all) => (keys = all),
          (err: unknown) =>
            log.warn({ err }, `Could not load the Skills market's keys from ${MARKET_KEYS_FILE}`),
        ),
      ])
    },

    /** Installs the Skills that come with the application. Call it once the plugins are seeded. */
    async seed() {
      const retired = retiredPluginUse({
        plugins: plugins.services,
        preinstalled: plugins.market.preinstalled,
        projects,
      })
      for (const problem of await preinstalled.seed(library, retired)) log.warn(problem)
    },

    /** For an agent's session, which can do without them. Some of the coding agents find the project's own by themselves. */
    async inProject({ workspacePath, type, pluginType }: ProjectRecord, runtime?: string) {
      const includeProject =
        runtime !== undefined && (runtime === 'claude-code-cli' || !isBuiltInAgentRuntimeId(runtime))
      const project = { folder: workspacePath, kind: { type, pluginType }, includeProject }
      return library.sessionSkills(project).catch(() => [])
    },

    routes(server: HttpServer) {
      const leavingEveryProject = (name: string) => preinstalled.markRemoved(name)
      registerSkillRoutes(server, { library, market, projects, leavingEveryProject })
    },
  }
}
