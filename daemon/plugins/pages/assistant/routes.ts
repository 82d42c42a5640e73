/*
 * Lets a plugin's page talk to its panel's assistant over HTTP: one route sends a message, one
 * reads the conversation and one clears it. All three first resolve the page and its declared
 * panel, which gives the key of the conversation. A sent message is answered as a stream of JSON
 * lines, with events while the run goes on and then one line with its result or error. The
 * plugin's own tools are wrapped so that their work passes through the project's writes.
 */
import { randomUUID } from 'node:crypto'
import { PassThrough } from 'node:stream'
import type { FastifyReply } from 'fastify'
import { errorMessage } from '#shared/core/error-message.ts'
import { asRecord } from '#shared/core/record.ts'
import {
  readPluginAssistantRequest,
  type PluginAssistantLine,
} from '#shared/plugins/pages/plugin-assistant.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { refusedAs } from '../../../core/http/refused-as.ts'
import { route } from '../../../core/http/route.ts'
import { PluginModelError } from '../../../text/plugin-models.ts'
import { entryTools } from '../../runtime/contributions/agent-tools.ts'
import type { PluginServices } from '../../runtime/plugin-services.ts'
import type { PageLookup, PageParams, PluginPage } from '../page-lookup.ts'
import { accepted, MODEL_BODY_LIMIT } from '../routes/model-routes.ts'
import type { PluginWrites } from '../writes/plugin-writes.ts'
import type { PluginAssistant } from './index.ts'
import { PluginAssistantError, type AssistantTool } from './run.ts'

const NO_PLUGIN_ASSISTANT = "This panel can't use the person's AI models"

interface Services {
  plugins: PluginServices
  pages: PageLookup
  assistant: PluginAssistant
  writes: Pick<PluginWrites, 'run'>
  requestSignal: (reply: FastifyReply) => AbortSignal
}

export function assistantRoutes(server: HttpServer, services: Services) {
  const { pages, assistant, requestSignal } = services

  // Shared by the three routes. A panel that the manifest doesn't declare, or a page that is a
  // draft, is refused with 403 before the assistant is reached.
  async function pageAssistant(params: PageParams, panel: unknown) {
    const page = await pages.demand(params, 'models', NO_PLUGIN_ASSISTANT)
    const declared = page.entry.manifest.contributes?.panels?.find(({ id }) => id === panel)
    if (!declared || page.isDraft) throw new RequestError(403, NO_PLUGIN_ASSISTANT)
    // The key is built from the page that was found and the declared id, not from the raw values
    // in the request.
    return { page, panel: { projectId: page.project.id, plugin: page.plugin, panel: declared.id } }
  }

  route(
    server,
    'POST /projects/:projectId/plugin-assistant/:publisher/:name',
    { bodyLimit: MODEL_BODY_LIMIT },
    async ({ params, body }, reply) => {
      // The panel is taken out first, so that only the assistant's own fields reach the request's
      // reader.
      const { panel: panelId, ...asked } = asRecord(body)
      const { page, panel } = await pageAssistant(params, panelId)
      // Checked before the stream is opened, so a bad request still gets an ordinary error reply
      // with its own status.
      const request = accepted(readPluginAssistantRequest(asked))

      const lines = new PassThrough()
      const send = (line: PluginAssistantLine) => void lines.write(`${JSON.stringify(line)}\n`)
      // Not awaited: the handler has to return the stream while the run is still filling it. Both
      // outcomes become a line, so a failure such as a busy panel arrives as an error line with
      // status 409 inside a reply that has already begun.
      void assistant
        .run({
          ...panel,
          workspacePath: page.project.workspacePath,
          request,
          tools: assistantTools(services, page),
          onEvent: (event) => send({ event }),
          signal: requestSignal(reply),
        })
        .then(
          (result) => send({ result }),
          (error: unknown) => send({ error: errorMessage(error), status: pluginAssistantStatus(error) }),
        )
        .finally(() => lines.end())

      // Node would hold the headers back until the first line, which may take minutes.
      reply.raw.once('pipe', () => reply.raw.flushHeaders())
      reply.type('application/x-ndjson').header('cache-control', 'no-store')
      return lines
    },
  )
  route(server, 'GET /projects/:projectId/plugin-assistant/:publisher/:name', async ({ params, query }) => {
    const { panel } = await pageAssistant(params, asRecord(query).panel)
    return { entries: await assistant.history(panel).catch(refusedAs(502)) }
  })
  route(
    server,
    'DELETE /projects/:projectId/plugin-assistant/:publisher/:name',
    async ({ params, query }) => {
      const { panel } = await pageAssistant(params, asRecord(query).panel)
      await assistant.clear(panel).catch(refusedAs(502))
    },
  )
}

/** Like a command, each call is one change that the person can undo, and is refused while the project's agent works. */
function assistantTools(
  { plugins, writes }: Services,
  { project, plugin, entry }: PluginPage,
): AssistantTool[] {
  // Built anew for each message, from the entry and workspace of the page that sent it.
  return entryTools(plugins, entry, project.workspacePath, { localNames: true }).map((tool) => {
    const { name, label, description, parameters, prepareArguments } = tool
    const action = { plugin, action: `assistant:${name}`, title: label || name }
    const run: AssistantTool['run'] = async (input, signal) => {
      // The tool executes inside the callback, so nothing is changed if the write is refused
      // before calling it. Such a refusal rejects, and the run hands it to the model as the call's
      // failed result.
      const { result } = await writes.run(project, action, () =>
        tool.execute(randomUUID(), input, signal, undefined, undefined as never),
      )
      // The assistant's tools answer in plain text. Other items leave an empty line, so text 'a',
      // an image and text 'b' give 'a', a blank line and 'b'.
      return result.content.map((item) => (item.type === 'text' ? item.text : '')).join('\n')
    }
    return { name, description, parameters, prepareArguments, run }
  })
}

/**
 * The assistant's and the models' own errors keep their status, such as 409 for a stopped run.
 * Anything else counts as 502.
 */
function pluginAssistantStatus(error: unknown) {
  return error instanceof PluginModelError || error instanceof PluginAssistantError ? error.statusCode : 502
}
