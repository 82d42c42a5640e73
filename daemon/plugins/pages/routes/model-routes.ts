/*
 * Lets a plugin's page list and use the person's models: language models under `plugin-models`,
 * image and audio models under `plugin-media`. Each handler first demands the `models` or `media`
 * capability, and the two that run a model then read the body with a shared reader before they
 * pass it on with the reply's signal. A draft may use language models and list media models, but
 * can't generate media.
 */
import type { FastifyReply } from 'fastify'
import { IMAGE_MAX_REFERENCE_IMAGES } from '#shared/core/contracts.ts'
import { AUDIO_PROMPT_MAX_LENGTH } from '#shared/media/audio/audio.ts'
import { DRAFT_PLUGIN_PUBLISHER } from '#shared/plugins/builder/plugin-setup.ts'
import { PluginMediaQuery } from '#shared/plugins/pages/api.ts'
import {
  PLUGIN_GENERATION_LIMITS,
  readPluginGenerationRequest,
} from '#shared/plugins/pages/plugin-generation.ts'
import { PLUGIN_MODEL_LIMITS, readPluginModelRequest, type Reading } from '#shared/plugins/plugin-models.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { refusedAs } from '../../../core/http/refused-as.ts'
import { route } from '../../../core/http/route.ts'
import type { PluginModels } from '../../../text/plugin-models.ts'
import type { AgentMediaModels } from '../../../tools/media-tools/agent-media-models.ts'
import type { PluginGeneration } from '../generation.ts'
import type { PageLookup } from '../page-lookup.ts'

const NO_MODELS = "This plugin can't use the person's AI models"
const NO_DRAFT_MEDIA =
  "A Plugin Builder preview doesn't make images or audio. Try it once the plugin is installed."
const NO_MEDIA = "This plugin can't use the person's image and audio models"

// The most images, the longest text at four bytes a character, and room for the rest.
export const MODEL_BODY_LIMIT =
  PLUGIN_MODEL_LIMITS.images * PLUGIN_MODEL_LIMITS.imageChars +
  2 * PLUGIN_MODEL_LIMITS.textChars * 4 +
  64 * 1024
/**
 * Counted like the limit above: every reference image at its longest, the longest prompt at four
 * bytes a character, and 64 KiB for the other fields. Raising one of the shared limits raises this
 * too.
 */
const MEDIA_BODY_LIMIT =
  IMAGE_MAX_REFERENCE_IMAGES * PLUGIN_GENERATION_LIMITS.imageChars + AUDIO_PROMPT_MAX_LENGTH * 4 + 64 * 1024

interface Services {
  pages: PageLookup
  models: PluginModels
  generation: PluginGeneration
  /**
   * Asked for anew on each request, since the list depends on the project.
   */
  mediaModels: (projectId: string) => Pick<AgentMediaModels, 'list'>
  requestSignal: (reply: FastifyReply) => AbortSignal
}

/** The person's language, image and audio models, at the person's cost. */
export function modelRoutes(server: HttpServer, services: Services) {
  const { pages, models, generation, mediaModels, requestSignal } = services

  route(server, 'GET /projects/:projectId/plugin-models/:publisher/:name', async ({ params }) => {
    const { project } = await pages.demand(params, 'models', NO_MODELS)
    return { models: await models.list(project.workspacePath) }
  })
  route(
    server,
    'POST /projects/:projectId/plugin-models/:publisher/:name/complete',
    { bodyLimit: MODEL_BODY_LIMIT },
    async ({ params, body }, reply) => {
      // The right is checked before the body is read into a request, so a page without it gets 403
      // even for a malformed body.
      const { project, plugin } = await pages.demand(params, 'models', NO_MODELS)
      // Stands outside the promise that `refusedAs(502)` handles, so a bad request keeps its 400
      // and only a failure of the completion itself goes through that handler.
      const request = accepted(readPluginModelRequest(body))
      // The plugin's id goes along with the workspace, so the service knows on whose behalf it
      // runs the model.
      return models
        .complete(plugin, project.workspacePath, request, requestSignal(reply))
        .catch(refusedAs(502))
    },
  )
  route(
    server,
    'GET /projects/:projectId/plugin-media/:publisher/:name',
    { query: PluginMediaQuery },
    async ({ params, query }) => {
      const { project } = await pages.demand(params, 'media', NO_MEDIA)
      return mediaModels(project.id).list(query.media, query.kind)
    },
  )
  route(
    server,
    'POST /projects/:projectId/plugin-media/:publisher/:name/generate',
    { bodyLimit: MEDIA_BODY_LIMIT },
    async ({ params, body }, reply) => {
      // Drafts are told apart by their publisher alone, before any lookup, so they get this
      // explanation even when they lack the `media` capability.
      if (params.publisher === DRAFT_PLUGIN_PUBLISHER) throw new RequestError(403, NO_DRAFT_MEDIA)
      const { project, plugin } = await pages.demand(params, 'media', NO_MEDIA)
      const request = accepted(readPluginGenerationRequest(body))
      // Generation takes the project's id, where the completion above takes its workspace path.
      return generation.generate(plugin, project.id, request, requestSignal(reply)).catch(refusedAs(502))
    },
  )
}

/** Answers 400 with the reader's sentence. */
export function accepted<Request>(reading: Reading<Request>): Request {
  // The error is sent to the page as it stands, so readers must word it for people. After this
  // check the type narrows to the successful reading, which has `request`.
  if (!reading.ok) throw new RequestError(400, reading.error)
  return reading.request
}
