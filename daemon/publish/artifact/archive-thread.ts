import { createHash } from 'node:crypto'
import {
  accessSync,
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  type Dirent,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { isDesignCanvasFile } from '#shared/canvas/design-canvas-file.ts'
import { PROJECT_FILE_NAME } from '#shared/projects/project-layout.ts'
import { PUBLISH_GAME_COVER_PATH } from '#shared/publish/publish-v1.ts'
import type { SizedPath } from '#shared/publish/published-game.ts'
import { compressArchiveFile } from '../../core/files/archive-compression.ts'
import { isHalfWritten } from '../../core/files/atomic-file.ts'
import { isDenied } from '../../core/files/if-missing.ts'
import { changedFile, ZipWriter } from '../../core/files/zip-writer.ts'
import { isStopped, serveThread, type StopFlag } from '../../core/threads.ts'
import { gameAddresses, type GameAddresses, type PackedFiles } from './game-addresses/index.ts'

export interface PackRequest {
  /** The ZIP file, which must not exist yet. */
  target: string
  source: string
  /** Relative paths, in archive order. */
  files: string[]
  /** Files to read in place of the source's own, by relative path. */
  replacements?: Map<string, string>
  cover?: Uint8Array
  maxBytes?: number
  stop: StopFlag
  /** Makes a plugin archive: stored entries with normalised modes. */
  plugin?: { preserveExecutable: boolean }
}

type Refusal = { refused: 'too-large' } | { refused: 'not-a-file'; path: string }

const PLAIN_FILE = 0o100644
const EXECUTABLE_FILE = 0o100755
const EXECUTE_BITS = 0o111

/** Keys and sign-ins, as the usual tools name them. A static game's folder is often also the place where its maker works. */
const SECRET_FILE =
  /(?:^|\/)(?:id_(?:rsa|dsa|ecdsa|ed25519)(?:\.(?!pub$)[^/]*)?|[^/]*\.(?:pem|p12|pfx|ppk|jks|keystore|kdbx|ovpn)|credentials|secrets?\.(?:json|toml|ya?ml)|(?:[^/]*credentials|client_secret|service-?account)[^/]*\.(?:json|csv)|(?:accesskeys|rootkey)\.csv)$/i
/** A key under any other name, also within JSON or behind headers. The page's own files are never left out. */
const PRIVATE_KEY = /-----BEGIN [A-Z ]*PRIVATE KEY(?: BLOCK)?-----(?:[\w-]+: .*\n|\s|\\[nr])+[\w+/=]{40}/
const MAX_KEY_FILE = 16 * 1024
/** Holds passwords as text. 3D engines give their maps of light the same ending. */
const VARIABLES_FILE = /(?:^|[./])env(?:\.(?:local|development|production|staging|test))*$/i
const PAGE_FILE = /\.(?:html?|m?js|css)$/i

const work = { listFiles, listLeftOut, measureFiles, findAddresses, copyFiles, pack }
export type ArchiveWork = typeof work
serveThread(work)

interface Listing {
  root: string
  folder: string
  plugin: boolean
}

function listFiles(listing: Listing): string[] {
  return listAll(listing).filter((path) => listing.plugin || !isLeftOut(listing.root, path))
}

/** What a game lacks since it may hold keys, or since this account may not read it. */
function listLeftOut(root: string): string[] {
  return listAll({ root, folder: '', plugin: false }).filter((path) => isLeftOut(root, path))
}

function isLeftOut(root: string, path: string) {
  const file = join(root, path)
  if (SECRET_FILE.test(path) || isUnreadable(file)) return true
  if (PAGE_FILE.test(path)) return false
  try {
    if (lstatSync(file).size > MAX_KEY_FILE) return false
    const text = readFileSync(file, 'latin1')
    return PRIVATE_KEY.test(text) || (VARIABLES_FILE.test(path) && !text.includes('\0'))
  } catch {
    return false // whoever needs the file says that it can't be read
  }
}

/** The preview, which has the same account, can't serve it either. */
function isUnreadable(path: string) {
  try {
    accessSync(path, constants.R_OK)
    return false
  } catch (error) {
    return isDenied(error)
  }
}

/** A folder that can't be read is listed itself, so that it can be named. */
function listAll({ root, folder, plugin }: Listing): string[] {
  const { compare } = new Intl.Collator()
  const isWorkspace = existsSync(join(root, PROJECT_FILE_NAME))
  const isPacked = (entry: Dirent, names: string[]) => {
    const { name } = entry
    const isAtRoot = names.length === 1
    if (!entry.isFile() && !entry.isDirectory()) return false
    if (name === 'node_modules' || isHalfWritten(name)) return false
    if (name.startsWith('.')) return plugin && isAtRoot && name === '.brivalto-plugin'
    if (plugin) return true
    if (name === 'AGENTS.md' || (isAtRoot && name === PROJECT_FILE_NAME)) return false
    return !(isWorkspace && entry.isFile() && isDesignCanvasFile(names))
  }
  const walk = (parents: string[]): string[] =>
    readdirSync(join(root, ...parents), { withFileTypes: true })
      .toSorted((a, b) => compare(a.name, b.name))
      .flatMap((entry) => {
        const names = [...parents, entry.name]
        if (!isPacked(entry, names)) return []
        const path = names.join('/')
        return entry.isDirectory() && !isUnreadable(join(root, path)) ? walk(names) : path
      })
  return walk(folder.split('/').filter(Boolean))
}

/** The sizes of a game's files. One that has vanished or can't be read is left out. */
function measureFiles(root: string): SizedPath[] {
  return listFiles({ root, folder: '', plugin: false }).flatMap((path) => {
    try {
      const status = lstatSync(join(root, path))
      return status.isFile() ? { path, bytes: status.size } : []
    } catch {
      return []
    }
  })
}

function findAddresses(build: Omit<PackedFiles, 'files'>): GameAddresses {
  return gameAddresses({ ...build, files: listFiles({ root: build.folder, folder: '', plugin: false }) })
}

interface CopyRequest {
  source: string
  destination: string
  /** For files that are renamed: the new path, by the old one. */
  renamed?: Map<string, string>
}

function copyFiles({ source, destination, renamed }: CopyRequest) {
  for (const path of listFiles({ root: source, folder: '', plugin: false })) {
    const target = join(destination, renamed?.get(path) ?? path)
    mkdirSync(dirname(target), { recursive: true })
    copyFileSync(join(source, path), target, constants.COPYFILE_FICLONE)
  }
}

class TooLarge extends Error {}

function pack(request: PackRequest): Refusal | { byteLength: number; sha256: string } {
  const { target, source, files, replacements, cover, maxBytes = Infinity, stop, plugin } = request
  const file = openSync(target, 'wx+', 0o600)
  try {
    const zip = new ZipWriter(file, (length) => {
      if (length > maxBytes) throw new TooLarge()
      if (isStopped(stop)) throw new Error('Packing was stopped')
    })
    for (const path of files) {
      const own = lstatSync(join(source, path), { throwIfNoEntry: false })
      if (!own) throw changedFile(path)
      if (!own.isFile()) return { refused: 'not-a-file', path }
      const replacement = replacements?.get(path)
      const entry = plugin
        ? {
            path,
            mode: plugin.preserveExecutable && own.mode & EXECUTE_BITS ? EXECUTABLE_FILE : PLAIN_FILE,
            compress: false,
          }
        : { path, mode: own.mode, compress: compressArchiveFile(path) }
      if (replacement) zip.addFile(entry, replacement, lstatSync(replacement).size)
      else zip.addFile(entry, join(source, path), own.size)
    }
    if (cover)
      zip.addBytes({ path: PUBLISH_GAME_COVER_PATH, mode: PLAIN_FILE, compress: false }, Buffer.from(cover))
    zip.end()
    return digest(file)
  } catch (error) {
    if (error instanceof TooLarge) return { refused: 'too-large' }
    throw error
  } finally {
    closeSync(file)
  }
}

/** Reads the finished file back, because the writer patches each header after its data. */
function digest(file: number) {
  const hash = createHash('sha256')
  const block = Buffer.allocUnsafe(256 * 1024)
  let byteLength = 0
  for (;;) {
    const length = readSync(file, block, 0, block.length, byteLength)
    if (length === 0) return { byteLength, sha256: hash.digest('hex') }
    hash.update(block.subarray(0, length))
    byteLength += length
  }
}
