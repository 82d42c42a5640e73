import { mkdtempDisposable } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { LocaleQuery } from '#shared/core/api.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { PluginCommandBody } from '#shared/plugins/api.ts'
import { ExtensionHostError } from '#shared/plugins/host/extension-host-error.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { startRefusal } from '#shared/projects/project-runtime.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import { findProject } from '../../../core/http/find-project.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import type { PluginWrites } from '../../pages/writes/plugin-writes.ts'
import { projectCommand, runCommand } from '../contributions/calls.ts'
import { canvasNodes, commands, localizer } from '../contributions/views.ts'
import type { PluginServices } from '../plugin-services.ts'

export interface CommandRouteServices {
  plugins: PluginServices
  projects: { get(id: string): ProjectRecord | undefined }
  events: RuntimeEventBus
  writes: PluginWrites
  webBuilds: {
    assertBuildableNow(project: ProjectRecord): void
    /** Makes a fresh web build in an empty folder. A caller that holds the workspace gives no `workspaceFree`. */
    buildInto(project: ProjectRecord, folder: string, workspaceFree?: () => Promise<void>): Promise<void>
  }
  /** Resolves once the project can be built. */
  buildable: (project: ProjectRecord) => Promise<void>
}

/** What a project's plugins let the person run: commands and canvas nodes. */
export function pluginCommandRoutes(server: HttpServer, services: CommandRouteServices) {
  const { plugins, projects } = services
  const active = (params: { projectId: string }) =>
    plugins.active(findProject(projects, params).workspacePath)

  route(
    server,
    'GET /projects/:projectId/plugin-commands',
    { query: LocaleQuery },
    async ({ params, query }) => commands(await active(params), interfaceLocale(query.locale)),
  )
  route(
    server,
    'POST /projects/:projectId/plugin-commands',
    { body: PluginCommandBody },
    async ({ params, body }) => {
      const ran = await runProjectCommand(services, findProject(projects, params), body).catch(
        hostFailureAsReply,
      )
      return { ...ran, result: ran.result ?? null }
    },
  )
  route(
    server,
    'GET /projects/:projectId/plugin-canvas',
    { query: LocaleQuery },
    async ({ params, query }) => ({
      nodes: canvasNodes(await active(params), interfaceLocale(query.locale)),
    }),
  )
}

async function runProjectCommand(
  { plugins, events, writes, webBuilds, buildable }: CommandRouteServices,
  project: ProjectRecord,
  { command: id, input }: { command: string; input?: unknown },
) {
  const folder = project.workspacePath
  const found = await projectCommand(plugins, folder, id)
  if (!found) throw new RequestError(409, `${id} isn't a command of a plugin this project uses`)
  const { entry, command } = found
  const { run } = command
  if (!('native' in run || 'tool' in run)) throw new RequestError(400, 'This command runs in the app')

  const hasBuild = 'native' in run && run.build !== undefined
  // A build runs the project's scripts, and the request may be a page's and not the person's.
  const refusal = hasBuild ? startRefusal(project) : undefined
  if (refusal) throw new RequestError(409, refusal)
  if (hasBuild) webBuilds.assertBuildableNow(project)

  const onProgress = (message: string, url?: string) =>
    void events.publish(project.id, 'plugin.command.progress', { command: id, message, ...(url && { url }) })
  async function call(workspaceFree?: () => Promise<void>) {
    if (!hasBuild) return runCommand(plugins, entry, command, { folder, input, onProgress })
    // The plugin gets a copy of its own, from which it may upload for minutes while the project is built again.
    await using build = await mkdtempDisposable(join(tmpdir(), 'brivalto-plugin-build-'))
    await webBuilds.buildInto(project, build.path, workspaceFree)
    return await runCommand(plugins, entry, command, { folder, input, onProgress, build: build.path })
  }

  if ('native' in run && run.changesFiles === false) return { result: await call(() => buildable(project)) }
  const title = localizer(entry, 'en')(command.title)
  return await writes.run(project, { plugin: entry.id, action: `command:${command.id}`, title }, call)
}

function hostFailureAsReply(cause: unknown): never {
  if (!(cause instanceof ExtensionHostError)) throw cause
  throw new RequestError(
    cause.code === 'unavailable' ? 409 : 503,
    cause.message,
    { code: cause.code },
    { cause },
  )
}
