/*
 * Serves a project's plugin commands and canvas nodes over HTTP, and lists or stops the commands
 * that are running. A start first passes runnableCommand, which refuses before anything is
 * registered, and then RunningCommands.run, whose signal and progress callback are handed on to
 * the plugin call. Commands that may change files run inside PluginWrites.run and the others call
 * the plugin directly; in both cases a stop becomes an answer marked `stopped` instead of an
 * error.
 */
import { mkdtempDisposable } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { LocaleQuery } from '#shared/core/api.ts'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { interfaceLocale, type InterfaceLocale } from '#shared/core/interface-locale.ts'
import { PluginCommandBody, type PluginCommandAnswer } from '#shared/plugins/api.ts'
import { ExtensionHostError } from '#shared/plugins/host/extension-host-error.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { startRefusal } from '#shared/projects/project-runtime.ts'
import { clientSignal } from '../../../core/http/client-signal.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import { findProject } from '../../../core/http/find-project.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import type { PluginWrites } from '../../pages/writes/plugin-writes.ts'
import { projectCommand, runCommand } from '../contributions/calls.ts'
import { canvasNodes, commands, localizer } from '../contributions/views.ts'
import type { PluginServices } from '../plugin-services.ts'
import type { RunningCommands } from '../running-commands.ts'

export interface CommandRouteServices {
  plugins: PluginServices
  projects: { get(id: string): ProjectRecord | undefined }
  events: RuntimeEventBus
  running: RunningCommands
  writes: PluginWrites
  webBuilds: {
    assertBuildableNow(project: ProjectRecord): void
    /** Makes a fresh web build in an empty folder. A caller that holds the workspace gives no `workspaceFree`. */
    buildInto(
      project: ProjectRecord,
      folder: string,
      signal: AbortSignal,
      workspaceFree?: () => Promise<void>,
    ): Promise<void>
  }
  /** Resolves once the project can be built. */
  buildable: (project: ProjectRecord) => Promise<void>
}

/** What a project's plugins let the person run: commands and canvas nodes. */
export function pluginCommandRoutes(server: HttpServer, services: CommandRouteServices) {
  const { plugins, projects, running } = services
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
    ({ params, body }, reply) =>
      runProjectCommand(services, findProject(projects, params), body, clientSignal(reply)).catch(
        hostFailureAsReply,
      ),
  )
  route(server, 'GET /projects/:projectId/plugin-commands/running', ({ params }) =>
    running.list(findProject(projects, params).id),
  )
  route(server, 'DELETE /projects/:projectId/plugin-commands/running/:id', ({ params }) =>
    running.stop(findProject(projects, params).id, params.id),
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
  services: CommandRouteServices,
  project: ProjectRecord,
  { command: id, input }: { command: string; input?: unknown },
  client: AbortSignal,
): Promise<PluginCommandAnswer> {
  const { plugins, events, running, writes, webBuilds, buildable } = services
  const { entry, command, hasBuild, changesFiles } = await runnableCommand(services, project, id)
  const titleIn = (locale: InterfaceLocale) => localizer(entry, locale)(command.title)
  // Both languages are worked out at the start, because the route that lists running commands
  // takes no locale.
  const titles = { en: titleIn('en'), 'zh-CN': titleIn('zh-CN') }
  const action = { plugin: entry.id, action: `command:${command.id}`, title: titles.en }

  // Inside the callback `signal` is the one to use, not `client`: the build, the plugin call and
  // the check for a stop all go by it.
  return running.run(project.id, { plugin: entry.id, titles }, client, async ({ signal, showProgress }) => {
    // Progress goes two ways, to the entry in the list of running commands and to the project's
    // event stream.
    const onProgress = (message: string, url?: string) => {
      showProgress(message, url)
      events.publish(project.id, 'plugin.command.progress', { command: id, message, ...(url && { url }) })
    }
    const options = { folder: project.workspacePath, input, signal, onProgress }
    async function call(workspaceFree?: () => Promise<void>) {
      if (!hasBuild) return runCommand(plugins, entry, command, options)
      // The plugin gets a copy of its own, from which it may upload for minutes while the project is built again.
      await using build = await mkdtempDisposable(join(tmpdir(), 'brivalto-plugin-build-'))
      await webBuilds.buildInto(project, build.path, signal, workspaceFree)
      // The `await` is needed: `await using` removes the folder when the function is left, so
      // returning the bare promise would delete the build while the plugin still reads it.
      return await runCommand(plugins, entry, command, { ...options, build: build.path })
    }

    // Filled in by the catch below and read after the call has settled, so it stays empty for a
    // command that ran to its end.
    const end: Pick<PluginCommandAnswer, 'stopped'> = {}
    const stoppable = (called: Promise<unknown>) =>
      called.catch((error: unknown) => {
        // The signal decides, not the kind of error: a failure after the abort counts as stopped,
        // and one before it is passed on.
        if (!signal.aborted) throw error
        end.stopped = true // no failure, so that what it has changed is answered and can be undone at once
      })
    // Within `writes.run` the workspace is already held, so `call` gets no wait. A command that
    // changes no files holds nothing and waits with `buildable` before its build.
    const { result, ...ran } = changesFiles
      ? await writes.run(project, action, () => stoppable(call()), titles)
      : { result: await stoppable(call(() => buildable(project))) }
    // JSON drops undefined, so null keeps `result` in the answer. A stopped command that returned
    // nothing gives `result: null, stopped: true`, along with whatever `writes.run` reported.
    return { result: result ?? null, ...ran, ...end }
  })
}

/** Refuses what can't run in the service, or not now. */
async function runnableCommand(
  { plugins, webBuilds }: CommandRouteServices,
  project: ProjectRecord,
  id: string,
) {
  const found = await projectCommand(plugins, project.workspacePath, id)
  if (!found) throw new RequestError(409, `${id} isn't a command of a plugin this project uses`)
  const { run } = found.command
  if (!('native' in run || 'tool' in run)) throw new RequestError(400, 'This command runs in the app')

  // `build` is looked at for native commands alone; a tool command gets no build folder.
  const hasBuild = 'native' in run && run.build !== undefined
  // A build runs the project's scripts, and the request may be a page's and not the person's.
  const refusal = hasBuild ? startRefusal(project) : undefined
  if (refusal) throw new RequestError(409, refusal)
  if (hasBuild) webBuilds.assertBuildableNow(project)
  // Changing files is assumed unless a native command says `changesFiles: false`. A tool command,
  // or a native one that leaves it out, goes through `writes.run`.
  return { ...found, hasBuild, changesFiles: !('native' in run && run.changesFiles === false) }
}

/**
 * Turns failures of the extension host into replies that keep their code: 409 for `unavailable`,
 * 503 for the rest. Other errors are thrown on unchanged, and as it returns `never`, the route's
 * answer type stays that of the command.
 */
function hostFailureAsReply(cause: unknown): never {
  if (!(cause instanceof ExtensionHostError)) throw cause
  throw new RequestError(
    cause.code === 'unavailable' ? 409 : 503,
    cause.message,
    { code: cause.code },
    { cause },
  )
}
