import { Readable } from 'node:stream'
import { LIBRARY_UPLOAD_MAX_BYTES } from '#shared/media/media-files.ts'
import { PLUGIN_ARCHIVE_MAX_BYTES } from '#shared/plugins/plugin-package.ts'
import { PROJECT_ARCHIVE_CONTENT_TYPE, PROJECT_ARCHIVE_MAX_BYTES } from '#shared/projects/project-archive.ts'
import { SKILL_ARCHIVE_MAX_BYTES } from '#shared/skills/skill-files.ts'
import { RequestError } from './error-reply.ts'
import type { HttpServer } from './http-server.ts'

const MIB = 1024 * 1024
/** The largest cover that is taken in; also the limit of every WebP upload. */
export const MAX_PROJECT_COVER_BYTES = 5 * MIB
export const MAX_AGENT_ATTACHMENT_BYTES = 500 * MIB

/** Bodies other than JSON: small ones come as bytes, large ones as a stream. */
export function acceptBodyTypes(server: HttpServer) {
  const bytes = (type: string, bodyLimit: number) =>
    server.addContentTypeParser(type, { parseAs: 'buffer', bodyLimit }, (_request, body, done) =>
      done(null, body),
    )
  const stream = (type: string, bodyLimit: number) =>
    server.addContentTypeParser(type, { bodyLimit }, (_request, body, done) =>
      done(null, Readable.from(chunksOf(body), { objectMode: false })),
    )

  bytes('image/webp', MAX_PROJECT_COVER_BYTES)
  bytes('application/octet-stream', LIBRARY_UPLOAD_MAX_BYTES)
  bytes('application/gzip', PLUGIN_ARCHIVE_MAX_BYTES)
  bytes('application/zip', SKILL_ARCHIVE_MAX_BYTES)
  stream('application/vnd.brivalto.attachment', MAX_AGENT_ATTACHMENT_BYTES)
  stream(PROJECT_ARCHIVE_CONTENT_TYPE, PROJECT_ARCHIVE_MAX_BYTES)

  // A check for JSON takes each byte for a property, and would block the event loop for minutes.
  server.addHook('preValidation', async ({ body, routeOptions }) => {
    const isFile = body instanceof Uint8Array || body instanceof Readable
    if (isFile && !routeOptions.config.takesFile) throw new RequestError(415, 'Send this request as JSON.')
  })
}

/** Leaves the request open when its reader gives up, so that the rest can be drained and the refusal delivered. */
async function* chunksOf(request: Readable) {
  // Not `yield*`: it would pass the reader's error on, and that destroys the request.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) yield chunk
}
