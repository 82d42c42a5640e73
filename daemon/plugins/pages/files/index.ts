import type { FastifyBaseLogger } from 'fastify'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import type { PluginServices } from '../../runtime/plugin-services.ts'
import type { PageLookup } from '../page-lookup.ts'
import type { PluginPageTools } from '../page-tools.ts'
import type { PluginWrites } from '../writes/plugin-writes.ts'
import { fileRoutes } from './file-routes.ts'
import { PageFiles } from './page-files.ts'
import { PluginPageStorage } from './page-storage.ts'
import { PluginPendingWrites, type PendingWritesOptions } from './pending-writes/index.ts'
import { deletePluginFile, writePluginFile } from './plugin-files/changing.ts'
import { decidesStart } from './start-files.ts'
import { storageRoutes } from './storage-routes.ts'

interface Needs {
  projects: PendingWritesOptions['projects'] & {
    holdStart: (projectId: string, plugin: string) => Promise<void>
  }
  plugins: PluginServices
  writes: PluginWrites
  pages: PageLookup
  pageTools: PluginPageTools
  log: FastifyBaseLogger
}

/** What plugins' pages read, change and keep in a project. */
export function createPageFileServices({ projects, plugins, writes, pages, pageTools, log }: Needs) {
  /** What a page changes of the game's start waits for the person's next Play. */
  async function beforeChange(project: ProjectRecord, plugin: string, paths: string[]) {
    const decide = await Promise.all(paths.map((path) => decidesStart(project, path)))
    if (decide.includes(true)) await projects.holdStart(project.id, plugin)
  }
  const pending = new PluginPendingWrites({
    projects,
    beforeChange,
    busy: (project) => writes.busy(project),
    allowed: (project, plugin) => mayStillWrite(plugins, project, plugin),
    run: (project, change, apply) =>
      writes.run(project, { ...change, action: 'files:pending', inPlace: true }, apply),
    write: (project, path, bytes) => writePluginFile(project.workspacePath, path, bytes),
    remove: (project, path) => deletePluginFile(project.workspacePath, path),
    warn: (err, message) => log.warn({ err }, message),
    logLoss: (plugin, text) => plugins.logs.add(plugin, { level: 'error', source: 'panel', text }),
  })

  return {
    /** Reads what waited at the last exit. It lands in the background, once the plugins have loaded or failed to. */
    async load() {
      await pending.load()
      void Promise.allSettled([plugins.ready()]).then(() => pending.start())
    },

    close: () => pending.stop(),

    routes(server: HttpServer) {
      fileRoutes(server, pages, new PageFiles({ writes, pending, pageTools, beforeChange }))
      storageRoutes(server, pages, new PluginPageStorage())
    },
  }
}

/**
 * False only when the plugin is really off, gone or without the right, since its waiting writes are then dropped.
 * `undefined` while it merely can't run: safe mode, a failed load, a broken project file or copy.
 */
export async function mayStillWrite(plugins: PluginServices, project: ProjectRecord, plugin: string) {
  const resolved = plugins.safeMode
    ? undefined
    : await plugins.resolve(project.workspacePath).catch(() => undefined)
  if (!resolved?.ok) return undefined
  const state = resolved.plugins.find(({ id }) => id === plugin)
  if (state?.status === 'invalid' || state?.status === 'incompatible') return undefined

  const { capabilities, contributes } = state?.entry?.manifest ?? {}
  if (capabilities?.['project.files'] !== 'write' || !contributes?.panels?.length) return false
  // An update that asks for something else waits for the person, and keeps this right.
  if (state?.missing && !state.missing.includes('project.files:write')) return undefined
  return state?.status === 'active'
}
