import { createReadStream } from 'node:fs'
import { open, realpath, stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { isInside } from '../core/files/contained-path.ts'
import { isMissing } from '../core/files/if-missing.ts'
import { isLocalHost } from '../core/http/access.ts'
import { contentType } from '../core/http/content-types.ts'
import { closeServer, listen } from '../core/http/loopback.ts'
import { PACKAGE_REFUSED } from './needed-package.ts'

/** Up to here one read is quicker than a stream. */
const ONE_READ_BYTES = 256 * 1024
const PIECE_BYTES = 256 * 1024

export interface StaticPreview {
  url: string
  close(): Promise<void>
}

/** Serves a folder to this computer: hidden files, packages and whatever lies outside it stay closed. */
export async function startStaticPreview(
  directory: string,
  port: number,
  index = 'index.html',
): Promise<StaticPreview> {
  const folder = { root: await realpath(directory), index, realPaths: new Map() }
  const server = createServer((request, response) => {
    answer(folder, request, response).catch((error: unknown) => {
      if (response.headersSent) response.destroy()
      else response.writeHead(error instanceof URIError ? 400 : 404).end('Preview file not found.')
    })
  })
  const url = await listen(server, port)
  server.on('error', () => {})
  return { url, close: () => closeServer(server) }
}

interface ServedFolder {
  root: string
  /** The name of the page that stands for a folder. */
  index: string
  /** A cache of real paths, valid while the inode is the same: a link can change its target. */
  realPaths: Map<string, { ino: number; dev: number; real: string }>
}

async function answer(folder: ServedFolder, request: IncomingMessage, response: ServerResponse) {
  const { method, headers, url = '/' } = request
  if (!isLocalHost(headers.host)) return response.writeHead(403).end()
  if (method !== 'GET' && method !== 'HEAD') return response.writeHead(405).end()
  const address = url.split('?', 1)[0]!
  const path = decodeURIComponent(address)
  const folders = path.split(/[\\/]/)
  if (folders.some((part) => part.startsWith('.'))) return response.writeHead(403).end()
  if (folders.includes('node_modules')) return response.writeHead(403, PACKAGE_REFUSED).end()

  const isPageAddress = extname(path) === '' && (headers.accept?.includes('text/html') ?? false)
  const file = await findFile(folder, path, isPageAddress)
  if (!isInside(file.path, folder.root)) return response.writeHead(403).end()
  if (file.isIndexOfFolder && !address.endsWith('/')) {
    // Two slashes at the start would name another host.
    const location = `/${address.replace(/^\/+/, '')}/${url.slice(address.length)}`
    return response.writeHead(301, { location, 'cache-control': 'no-store' }).end()
  }
  return sendFile(file, request, response)
}

interface FoundFile {
  path: string
  size: number
  isIndexOfFolder: boolean
}

/** Finds the file for a URL path. An unknown page gets the index page, for games with client-side routing. */
async function findFile(folder: ServedFolder, path: string, isPageAddress: boolean) {
  const { root, index } = folder
  const named = await fileAt(folder, join(root, path)).catch((error) => {
    if (isPageAddress && isMissing(error)) return fileAt(folder, join(root, index))
    throw error
  })
  if (named !== 'folder') return { ...named, isIndexOfFolder: false }
  const page = await fileAt(folder, join(root, path, index))
  if (page === 'folder') throw new Error(`${index} is a folder`)
  return { ...page, isIndexOfFolder: true }
}

async function fileAt({ realPaths }: ServedFolder, path: string) {
  const status = await stat(path)
  if (status.isDirectory()) return 'folder'
  if (!status.isFile()) throw new Error(`${path} is not a file`)
  const { ino, dev, size } = status
  const known = realPaths.get(path)
  if (known?.ino === ino && known.dev === dev) return { path: known.real, size }

  const real = await realpath(path)
  realPaths.set(path, { ino, dev, real })
  return { path: real, size }
}

async function sendFile({ path, size }: FoundFile, request: IncomingMessage, response: ServerResponse) {
  const range = request.method === 'GET' ? byteRange(request.headers.range, size) : undefined
  if (range === 'unsatisfiable') return response.writeHead(416, { 'content-range': `bytes */${size}` }).end()

  const { start, end } = range ?? { start: 0, end: size - 1 }
  const length = end - start + 1
  const isShort = length <= ONE_READ_BYTES
  const body =
    isShort && length > 0 && request.method === 'GET' ? await readPart(path, start, length) : undefined
  response.writeHead(range ? 206 : 200, {
    'content-type': contentType(path),
    'cache-control': 'no-store',
    'accept-ranges': 'bytes',
    'content-length': length,
    ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
  })
  if (isShort || request.method === 'HEAD') return response.end(body)
  // A failure to read ends the connection; a connection that closes ends the reading.
  await pipeline(createReadStream(path, { start, end, highWaterMark: PIECE_BYTES }), response).catch(() => {})
}

async function readPart(path: string, start: number, length: number): Promise<Buffer> {
  const file = await open(path)
  try {
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, start)
    if (bytesRead < length) throw new Error(`${path} became shorter while it was read`)
    return buffer
  } finally {
    file.close().catch(() => {}) // the answer doesn't wait for it
  }
}

/** The one range that a Range header asks for; `undefined` for the whole file. */
export function byteRange(
  header: string | undefined,
  size: number,
): { start: number; end: number } | 'unsatisfiable' | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? '') ?? []
  if (!first && !last) return undefined
  const start = first ? Number(first) : Math.max(size - Number(last), 0)
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start >= size || start > end ? 'unsatisfiable' : { start, end }
}
