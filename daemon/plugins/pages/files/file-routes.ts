/*
 * Registers the HTTP routes through which a plugin's page lists, reads, writes, moves and deletes
 * files of a project and creates folders there. A handler gets its page from pagePluginFiles,
 * which settles the right to files, then hands it to the shared PageFiles, which does the work and
 * decides whether a change runs now or waits. File failures pass through pluginFileReply on the
 * way out, while the RequestErrors thrown here carry their own status.
 */
import type { IncomingHttpHeaders } from 'node:http'
import {
  PluginFileQuery,
  PluginFolderBody,
  PluginListQuery,
  PluginMoveBody,
} from '#shared/plugins/pages/files-api.ts'
import { RequestError } from '../../../core/http/error-reply.ts'
import type { HttpServer } from '../../../core/http/http-server.ts'
import { route } from '../../../core/http/route.ts'
import { sendFileStream } from '../../../core/http/send-file-stream.ts'
import type { PageLookup, PageParams } from '../page-lookup.ts'
import type { FilePage, PageFiles } from './page-files.ts'
import { pluginFileReply } from './plugin-files/file-error.ts'

/** The whole body of a write is held in memory. */
export const PLUGIN_FILE_MAX_BYTES = 200 * 1024 * 1024

const NO_PLUGIN_FILES = "This plugin has no such access to this project's files"
const BASE = '/projects/:projectId/plugin-files/:publisher/:name'

export function fileRoutes(server: HttpServer, pages: PageLookup, files: PageFiles) {
  // A read needs some project.files capability, a change needs its value to be "write". Handlers
  // await this before they call PageFiles, so a refused page reaches no file.
  async function pagePluginFiles(
    { params, headers }: { params: PageParams; headers: IncomingHttpHeaders },
    need: 'read' | 'write',
  ): Promise<FilePage> {
    const page = await pages.demand(params, 'project.files', NO_PLUGIN_FILES)
    if (need === 'write' && page.capabilities['project.files'] !== 'write')
      throw new RequestError(403, NO_PLUGIN_FILES)
    // PageFiles uses the panel to tell whether the page is answering a tool call, whose changes
    // run at once. Without the header the key is left out and the change takes the ordinary way.
    const panel = headers['x-plugin-panel']
    return { ...page, ...(typeof panel === 'string' && { panel }) }
  }

  route(server, `GET ${BASE}`, { query: PluginListQuery }, async (request) => {
    const options = { folder: request.query.path, recursive: request.query.recursive === 'true' }
    return await files.list(await pagePluginFiles(request, 'read'), options).catch(pluginFileReply)
  })
  route(server, `GET ${BASE}/content`, { query: PluginFileQuery }, async (request, reply) => {
    const page = await pagePluginFiles(request, 'read')
    const file = await files.open(page, requiredPath(request.query)).catch(pluginFileReply)
    // With nosniff and the sandbox policy, an HTML or SVG file from the project runs no scripts
    // when a browser opens this address as a document.
    reply.headers({
      'content-type': file.contentType,
      'content-length': file.size,
      'cache-control': 'no-store',
      'x-content-type-options': 'nosniff',
      'content-security-policy': "default-src 'none'; sandbox",
    })
    // Not awaited: the request leaves the write gate with its handler, so a slow reader holds up no snapshot.
    sendFileStream(reply, file.stream())
  })
  route(
    server,
    `PUT ${BASE}/content`,
    { query: PluginFileQuery, takesFile: true, bodyLimit: PLUGIN_FILE_MAX_BYTES },
    async (request) => {
      // Path and body are checked before the access lookup, so a missing path gives 400 even to a
      // page that may not write.
      const path = requiredPath(request.query)
      const bytes = bytesOf(request.body)
      return {
        value: await files.write(await pagePluginFiles(request, 'write'), path, bytes).catch(pluginFileReply),
      }
    },
  )
  route(server, `POST ${BASE}/folder`, { body: PluginFolderBody }, async (request) => {
    const page = await pagePluginFiles(request, 'write')
    return { value: await files.createFolder(page, request.body.path).catch(pluginFileReply) }
  })
  route(server, `POST ${BASE}/move`, { body: PluginMoveBody }, async (request) => {
    const { from, to } = request.body
    return {
      value: await files.move(await pagePluginFiles(request, 'write'), from, to).catch(pluginFileReply),
    }
  })
  route(server, `DELETE ${BASE}`, { query: PluginFileQuery }, async (request) => {
    const path = requiredPath(request.query)
    await files.delete(await pagePluginFiles(request, 'write'), path).catch(pluginFileReply)
    return { value: null }
  })
}

function requiredPath({ path }: { path?: string }) {
  if (!path) throw new RequestError(400, 'File path is required')
  return path
}

function bytesOf(body: unknown) {
  // A request without a body writes an empty file. A body that was parsed into something else,
  // such as an object, gets 415.
  if (body === undefined) return new Uint8Array()
  if (body instanceof Uint8Array) return body
  throw new RequestError(415, 'Send the file as application/octet-stream')
}
