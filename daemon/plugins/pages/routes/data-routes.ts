/*
 * Registers the routes through which a plugin's page reads history and usage, fetches from the
 * network and reports errors. The first three ask `PageLookup.demand` for the matching capability
 * on each request, and work with the project or capabilities that it returns. Error reports need
 * no capability, but the plugin must be a copy that lies in the project and is in use there.
 */
import type { FastifyReply } from 'fastify'
import { asRecord } from '#shared/core/record.ts'
import type { UsageStats } from '#shared/models/usage-stats.ts'
import { PluginLogLine } from '#shared/plugins/api.ts'
import { PluginFetchRequest } from '#shared/plugins/pages/api.ts'
import { PLUGIN_UI_HISTORY_MAX, PLUGIN_UI_MESSAGE_MAX_BYTES } from '#shared/plugins/pages/methods.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import { findProject } from '../../../core/http/find-project.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import { KeyedQueue } from '../../../core/keyed-queue.ts'
import { pluginIdOf } from '../../runtime/routes/store-routes.ts'
import { recordProjectPluginError } from '../error-log.ts'
import { pluginPageFetch } from '../page-fetch.ts'
import type { PageLookup } from '../page-lookup.ts'
import { projectHistory, projectUsage, type HistoryConversations } from '../project-data.ts'

const DEFAULT_HISTORY_TURNS = 20

interface Services {
  pages: PageLookup
  projects: { get(id: string): ProjectRecord | undefined }
  conversations: HistoryConversations
  usage: { stats(): Promise<UsageStats> }
  requestSignal: (reply: FastifyReply) => AbortSignal
}

/** What a page may read of its project and of the network, and where it reports its errors. */
export function dataRoutes(server: HttpServer, services: Services) {
  const { pages, projects, conversations, usage, requestSignal } = services
  // Shared by all requests and keyed by project, so reports from different plugins of one project
  // go through the same queue.
  const errorLogs = new KeyedQueue()

  route(
    server,
    'GET /projects/:projectId/plugin-data/:publisher/:name/history',
    async ({ params, query }) => {
      // Comes before the limit is checked, so a page without the right gets 403 whatever it sends.
      const { project } = await pages.demand(
        params,
        'project.history',
        "This plugin can't read this project's history",
      )
      // The query holds text: "20" becomes 20, "abc" becomes NaN and an empty value becomes 0, and
      // the last two are answered with 400. The default applies only when the limit is absent.
      const limit = Number(asRecord(query).limit ?? DEFAULT_HISTORY_TURNS)
      if (!Number.isInteger(limit) || limit < 1 || limit > PLUGIN_UI_HISTORY_MAX)
        throw new RequestError(400, `limit is a whole number from 1 to ${PLUGIN_UI_HISTORY_MAX}`)
      return { turns: await projectHistory(project, conversations, limit) }
    },
  )
  route(server, 'GET /projects/:projectId/plugin-data/:publisher/:name/usage', async ({ params }) => {
    const { project } = await pages.demand(
      params,
      'project.usage',
      "This plugin can't read this project's usage",
    )
    // The statistics cover more than one project, so they are narrowed to this one before they
    // leave the service.
    return { rows: projectUsage((await usage.stats()).rows, project.id) }
  })
  route(
    server,
    'POST /projects/:projectId/plugin-net/:publisher/:name',
    { body: PluginFetchRequest, bodyLimit: PLUGIN_UI_MESSAGE_MAX_BYTES + 4096 },
    async ({ params, body }, reply) => {
      // Called only for its check, ahead of `demand`, which would answer an unknown project with
      // the same 403 as a missing right.
      findProject(projects, params)
      const { capabilities } = await pages.demand(params, 'net', "This page can't reach the network")
      // `demand` has thrown if `net` is missing, which is why the `!` holds. The signal belongs to
      // this reply, so the fetch is tied to the request that asked for it.
      return pluginPageFetch(capabilities.net!, body, requestSignal(reply))
    },
  )
  route(
    server,
    'POST /projects/:projectId/plugin-errors/:publisher/:name',
    { body: PluginLogLine },
    async ({ params, body }) => {
      const project = projects.get(params.projectId)
      // `copy` gives nothing for a plugin that is installed elsewhere or is off in this project,
      // so such reports end in the 404 below.
      const copy = project && (await pages.copy(project, pluginIdOf(params)))
      if (!copy) throw new RequestError(404, 'The project carries no such plugin')
      await errorLogs.run(project.id, () =>
        recordProjectPluginError(project.workspacePath, copy.id, body.text),
      )
    },
  )
}
