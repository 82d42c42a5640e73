/*
 * Runs a loopback HTTP server that gives plugin pages, their assets, project modules and the page
 * SDK to panels, and builds the addresses at which panels open. A request passes the host check,
 * the preflight reply and the method check before its path is mapped to a file and streamed. Files
 * of a package also carry a Content-Security-Policy. The token table made at the start is shared:
 * callers get tokens from it through the returned object, and requests are checked against it.
 */
import { open } from 'node:fs/promises'
import { type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { pipeline } from 'node:stream/promises'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { READ_NO_LINK } from '../../../core/files/read-no-link.ts'
import { isLocalHost } from '../../../core/http/access.ts'
import { contentType } from '../../../core/http/content-types.ts'
import { closeServer, createPageServer, listen, urlOf } from '../../../core/http/loopback.ts'
import { ModuleTokens } from './module-tokens.ts'
import { pagePolicy } from './page-policy.ts'
import { checkoutSdk } from './sdk-folder.ts'
import { entryPath, servedFile, type PageSources } from './served-files.ts'

export interface PluginUiServerOptions
  extends Pick<PageSources, 'index'>, Partial<Pick<PageSources, 'projectCopy' | 'draftPackage'>> {
  /** By default the checkout's own, which is built when its sources have changed. */
  sdkDirectory?: string
  /** CSP sources that may frame a page. Without any, no page shows. */
  frameAncestors?: readonly string[]
  /** Listens already. By default a new one on a free port. */
  server?: Server
}

export type PluginUiServer = Awaited<ReturnType<typeof startPluginUiServer>>

/**
 * This much of a copy's digest goes into its panel address, which therefore changes along with
 * those characters.
 */
const REVISION_LENGTH = 16

export async function startPluginUiServer(options: PluginUiServerOptions) {
  const { index, frameAncestors = [], projectCopy = absent, draftPackage = absent } = options
  const modules = new ModuleTokens()
  // Without a given folder, the start may wait for an SDK build, and it rejects if that build
  // fails.
  const sdkDirectory = options.sdkDirectory ?? (await checkoutSdk())
  const sources: PageSources = { index, projectCopy, draftPackage, modules, sdkDirectory }
  const { server = createPageServer() } = options
  // Port 0 lets the system choose a free port. The result is part of the panel addresses and page
  // policies, so it must be known before either is made.
  const url = server.listening ? urlOf(server) : await listen(server, 0)
  // Once headers are sent, a 404 is no longer possible. Destroying the connection then shows the
  // client that the body is incomplete.
  server.on('request', (request, response) => {
    // The reason is never told: it could name a path of this computer.
    answer(request, response).catch(() =>
      response.headersSent ? response.destroy() : response.writeHead(404).end(),
    )
  })

  async function answer(request: IncomingMessage, response: ServerResponse) {
    // A foreign domain that resolves to this computer still sends its own name as the host, so it
    // gets a 404 before anything else is looked at.
    if (!isLocalHost(request.headers.host)) return response.writeHead(404).end()
    // Must come before the method check, which would answer every OPTIONS request with 405.
    if (isPreflight(request)) return allowReading(request, response)
    if (request.method !== 'GET' && request.method !== 'HEAD') return response.writeHead(405).end()

    // "/a/b/1.0.0/top.html?modules=x" splits into the path before the "?" and the query
    // "?modules=x", whose leading "?" URLSearchParams drops. The path stays percent-encoded,
    // because servedFile does the decoding.
    const [, path = '', query] = /^([^?]*)(.*)$/.exec(request.url ?? '')!
    const served = await servedFile(path, sources)
    if (!served) return response.writeHead(404).end()
    const { file, readers, page } = served
    const token = new URLSearchParams(query).get('modules')
    // A token counts only on pages of the plugin that it was made for: a page of "a/b" opened with
    // a token of "c/d" gets a policy without any module source.
    const ownToken = page && token && modules.ownerOf(token) === page.owner ? token : undefined
    return sendFile(file, response, {
      'access-control-allow-origin': readers,
      ...(page && { 'content-security-policy': pagePolicy(page, { url, frameAncestors, token: ownToken }) }),
    })
  }

  // The base must arrive ready for a URL, since only the entry is encoded here, segment by segment
  // to keep its slashes: "./panel/my page.html" becomes "panel/my%20page.html". The server never
  // reads the revision, which just makes the address differ. An undeclared panel gives undefined.
  function pageUrl(base: string, manifest: PluginManifest, panel: string, revision?: string) {
    const declared = manifest.contributes?.panels?.find(({ id }) => id === panel)
    if (!declared) return undefined
    const path = entryPath(declared).split('/').map(encodeURIComponent).join('/')
    return `${url}/${base}/${path}${revision === undefined ? '' : `?revision=${revision}`}`
  }

  return {
    url,
    // The version goes in unencoded, so a "+" in it matches the base path that the page's policy
    // names.
    panelUrl(id: string, version: string, panel: string) {
      const entry = index.get(id, version)
      return entry && pageUrl(`${id}/${version}`, entry.manifest, panel)
    },
    copyPanelUrl: (projectId: string, { id, manifest, digest }: PluginIndexEntry, panel: string) =>
      pageUrl(
        `_copy/${encodeURIComponent(projectId)}/${id}`,
        manifest,
        panel,
        digest.slice(0, REVISION_LENGTH),
      ),
    // Bound because tokenFor reads private fields, which would throw if it were called on the
    // returned object.
    draftPanelUrl: (workspaceId: string, manifest: PluginManifest, panel: string, revision: string) =>
      pageUrl(`_draft/${encodeURIComponent(workspaceId)}`, manifest, panel, revision),
    modulesToken: modules.tokenFor.bind(modules),
    close: () => closeServer(server),
  }
}

/**
 * Stands in for a source that wasn't given, so that its "_copy" or "_draft" addresses end in 404.
 */
function absent() {
  return undefined
}

/** A sandboxed page has the origin "null", so even its own files are cross-origin. */
function isPreflight({ method, headers }: IncomingMessage) {
  const asked = headers['access-control-request-method']
  // A preflight for POST, or from another origin, isn't recognized and falls through to the 405.
  return method === 'OPTIONS' && headers.origin === 'null' && (asked === 'GET' || asked === 'HEAD')
}

function allowReading({ headers }: IncomingMessage, response: ServerResponse) {
  const asked = headers['access-control-request-headers']
  return response
    .writeHead(204, {
      'access-control-allow-origin': 'null',
      'access-control-allow-methods': 'GET, HEAD',
      ...(asked && { 'access-control-allow-headers': asked }),
      'access-control-max-age': '600',
    })
    .end()
}

async function sendFile(path: string, response: ServerResponse, headers: Record<string, string>) {
  await using file = await open(path, READ_NO_LINK)
  // Read from the open handle and not from the path, so type and size belong to the very file that
  // is streamed, even if the path is replaced meanwhile.
  const status = await file.stat()
  if (!status.isFile()) return response.writeHead(404).end()
  response.writeHead(200, {
    'content-type': contentType(path),
    'content-length': status.size,
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    'referrer-policy': 'no-referrer',
    'cross-origin-opener-policy': 'same-origin',
    ...headers,
  })
  // HEAD still gets the real content-length. An empty file must stop here too, as its last byte
  // would be at -1.
  if (response.req.method === 'HEAD' || status.size === 0) return response.end()
  // The end is inclusive: a file of 10 bytes is read up to byte 9. A file that grows meanwhile
  // thus can't exceed the announced length. The handle is closed by "await using", hence no
  // autoClose.
  await pipeline(file.createReadStream({ end: status.size - 1, autoClose: false }), response)
}
