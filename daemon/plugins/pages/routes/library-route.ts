/*
 * Takes a file from a plugin's page and stores it among the project's media. Admission runs first,
 * on the bare request: it turns away drafts, demands the `library` capability and takes a place
 * under the plugin's limits. The handler then checks the bytes and adds the file. The place is
 * given back when the connection closes, however the request ended.
 */
import { posix } from 'node:path'
import type { FastifyReply, FastifyRequest } from 'fastify'
import { LIBRARY_UPLOAD_MAX_BYTES } from '#shared/media/media-files.ts'
import { DRAFT_PLUGIN_PUBLISHER } from '#shared/plugins/builder/plugin-setup.ts'
import { PluginLibraryQuery } from '#shared/plugins/pages/api.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import { PluginLimits } from '../../../core/plugin-limits.ts'
import { readMediaFile } from '../../../media/files/media-file-check.ts'
import type { ProjectManager } from '../../../projects/project-manager/index.ts'
import type { PageLookup, PageParams } from '../page-lookup.ts'

const PLUGIN_LIBRARY_ADDS_AT_ONCE = 2
const PLUGIN_LIBRARY_ADDS_PER_MINUTE = 20
const REFUSALS = {
  concurrent: `A plugin adds at most ${PLUGIN_LIBRARY_ADDS_AT_ONCE} files at once. Wait for one to finish.`,
  perMinute: `A plugin adds at most ${PLUGIN_LIBRARY_ADDS_PER_MINUTE} files a minute. Wait a moment.`,
}

interface Services {
  pages: PageLookup
  projects: Pick<ProjectManager, 'addMedia'>
}

/** Adds a file that a page made to the project's media. */
export function libraryRoute(server: HttpServer, { pages, projects }: Services) {
  // One set of limits serves every request. Places are counted by plugin id alone, so a plugin
  // open in two projects shares them.
  const libraryAdds = new PluginLimits({
    concurrent: PLUGIN_LIBRARY_ADDS_AT_ONCE,
    perMinute: PLUGIN_LIBRARY_ADDS_PER_MINUTE,
  })

  /** Runs before the body is read, so that a page can't fill the memory with many large uploads. */
  async function admit(request: FastifyRequest, { raw }: FastifyReply) {
    // The cast relies on the route's path, which names all three parameters.
    const params = request.params as PageParams
    if (params.publisher === DRAFT_PLUGIN_PUBLISHER) {
      const refusal =
        "A Plugin Builder preview doesn't add to the project's assets. Try it once the plugin is installed."
      throw new RequestError(403, refusal)
    }
    const { plugin } = await pages.demand(params, 'library', "This plugin can't add to the project's assets")
    // Each place taken here must be released once, or the plugin would stay at its limit of files
    // at once.
    const admission = libraryAdds.take(plugin)
    if (!admission.ok) throw new RequestError(429, REFUSALS[admission.reached])
    // Worked out when the response closes, not now: an add counts towards the minute only if the
    // response was ended with 201. A rejected file or a broken upload is uncounted.
    const release = () => admission.release({ uncount: !raw.writableEnded || raw.statusCode !== 201 })
    // The connection may have closed while `demand` was awaited. Its `close` event won't come
    // again, so the place is released directly.
    if (raw.destroyed) release()
    else raw.once('close', release)
  }

  route(
    server,
    'POST /projects/:projectId/plugin-library/:publisher/:name',
    {
      onRequest: admit,
      query: PluginLibraryQuery,
      takesFile: true,
      bodyLimit: LIBRARY_UPLOAD_MAX_BYTES,
      status: 201,
    },
    async ({ params, query, body }) => {
      // An upload that didn't arrive as raw bytes gets the same answer as an empty one.
      if (!Buffer.isBuffer(body) || body.length === 0) throw new RequestError(400, 'The file is empty')
      const file = readMediaFile(query.name, body)
      if (!file.ok) throw new RequestError(400, file.error)
      // The application serves a project's media from its own origin.
      if (file.contentType === 'image/svg+xml')
        throw new RequestError(400, 'Pages add images as PNG, JPEG or WebP, not SVG, which can hold a script')

      const options = { origin: 'generated' as const, prompt: query.prompt }
      // The name in the answer is read from the stored path, so it stays right if the file was
      // saved under another name than the page asked for.
      const path = await projects.addMedia(params.projectId, file.name, { bytes: body }, options)
      return { path, name: posix.basename(path), mediaType: file.contentType }
    },
  )
}
