import { mkdtempDisposable } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { LocaleQuery } from '#shared/core/api.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { interfaceLocale } from '#shared/core/interface-locale.ts'
import { PluginCommandBody } from '#shared/plugins/api.ts'
import { ExtensionHostError } from '#shared/plugins/extension-host-error.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import { findProject } from '../../../core/http/find-project.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import { projectCommand, runCommand } from '../contributions/calls.ts'
import { canvasNodes, commands } from '../contributions/views.ts'
import type { PluginServices } from '../plugin-services.ts'

export interface CommandRouteServices {
  plugins: PluginServices
  projects: { get(id: string): ProjectRecord | undefined }
  events: RuntimeEventBus
  /** Makes a fresh web build of the project in an empty folder, reading the workspace only. */
  buildInto: (project: ProjectRecord, folder: string) => Promise<void>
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
    async ({ params, body }) => ({
      result:
        (await runProjectCommand(services, findProject(projects, params), body).catch(hostFailureAsReply)) ??
        null,
    }),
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
  { plugins, events, buildInto }: CommandRouteServices,
  project: ProjectRecord,
  { command: id, input }: { command: string; input?: unknown },
) {
  const folder = project.workspacePath
  const found = await projectCommand(plugins, folder, id)
  if (!found) throw new RequestError(409, `${id} isn't a command of a plugin this project uses`)
  const { entry, command } = found
  const { run } = command
  if (!('native' in run || 'tool' in run)) throw new RequestError(400, 'This command runs in the app')
  // Such a command must run as one change that the person can undo, and nothing records those yet.
  if (!('native' in run) || run.changesFiles !== false)
    throw new RequestError(409, "Plugin commands that change the project's files can't run in this version")

  const onProgress = (message: string, url?: string) =>
    void events.publish(project.id, 'plugin.command.progress', { command: id, message, ...(url && { url }) })
  if (!run.build) return runCommand(plugins, entry, command, { folder, input, onProgress })

  // The plugin gets a copy of its own, from which it may upload for minutes while the project is built again.
  await using build = await mkdtempDisposable(join(tmpdir(), 'brivalto-plugin-build-'))
  await buildInto(project, build.path)
  return await runCommand(plugins, entry, command, { folder, input, onProgress, build: build.path })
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
