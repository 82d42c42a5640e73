import { randomUUID } from 'node:crypto'
import { readFile, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import { PUBLISH_GAME_COVER_PATH } from '#shared/publish/publish-v1.ts'
import { compressArchiveFile } from '../../core/files/archive-compression.ts'
import { isMissing } from '../../core/files/if-missing.ts'
import { changedFile } from '../../core/files/zip-writer.ts'
import { mapConcurrent } from '../../core/map-concurrent.ts'
import { stopFlag, Threads } from '../../core/threads.ts'
import { PublishError } from '../errors.ts'
import { gameArchiveFolder } from './archive-cache.ts'
import type { ArchiveWork, PackRequest } from './archive-thread.ts'
import type { PackedFiles } from './game-addresses/index.ts'

/** A packed game on disk. Whoever receives it disposes of it. */
export interface GameArchive {
  file: string
  byteLength: number
  sha256: string
  dispose(): Promise<void>
}

interface GameArchiveOptions {
  /** Without one, the archive goes to the system's temporary folder. */
  dataDirectory: string
  cover?: Uint8Array
  maxBytes?: number
  media?: { optimize(source: string): Promise<string> }
  signal?: AbortSignal
}

const MEBIBYTE = 1024 * 1024
const PLUGIN_ARCHIVE_MAX_BYTES = 25 * MEBIBYTE
/** zlib shares Node's four pool threads with every file read of the service, so two are left free. */
const PICTURES_AT_ONCE = 2

const threads = new Threads<ArchiveWork>(new URL('archive-thread.ts', import.meta.url))

/** The relative paths that an archive takes from a folder, in archive order. */
export function filesIn(root: string, folder = '', plugin = false): Promise<string[]> {
  return threads.run('listFiles', { root, folder, plugin })
}

export function measureGameFiles(root: string) {
  return threads.run('measureFiles', root)
}

/** What no archive takes of a game, since it may hold keys or can't be read. */
export function leftOutOf(root: string): Promise<string[]> {
  return threads.run('listLeftOut', root)
}

/** What a game that was made for the root of a server needs in a folder. */
export function gameAddresses(build: Omit<PackedFiles, 'files'>) {
  return threads.run('findAddresses', build)
}

/** Copies only what an archive would take: no links, dependencies, keys or hidden files. */
export function copyGameFiles(
  source: string,
  destination: string,
  renamed?: Map<string, string>,
): Promise<void> {
  return threads.run('copyFiles', { source, destination, renamed })
}

export async function createGameArchive(source: string, options: GameArchiveOptions): Promise<GameArchive> {
  const { dataDirectory, cover, maxBytes, media, signal } = options
  const files = await filesIn(source)
  if (cover && files.includes(PUBLISH_GAME_COVER_PATH))
    throw withCode(
      'publish_path_reserved',
      new PublishError(`Publish output uses reserved path: ${PUBLISH_GAME_COVER_PATH}`),
      { path: PUBLISH_GAME_COVER_PATH },
    )

  const replacements = media && (await optimizedCopies(source, files, { media, maxBytes, signal }))
  const folder = await gameArchiveFolder(dataDirectory)
  return writeArchive(folder, { source, files, replacements, cover, maxBytes }, signal)
}

export async function createPluginArchive(
  source: string,
  maxBytes = PLUGIN_ARCHIVE_MAX_BYTES,
  preserveExecutable = false,
): Promise<Buffer> {
  const files = await filesIn(source, '', true)
  const archive = await writeArchive(tmpdir(), { source, files, maxBytes, plugin: { preserveExecutable } })
  return readFile(archive.file).finally(() => archive.dispose())
}

async function optimizedCopies(
  source: string,
  files: string[],
  {
    media,
    maxBytes = Infinity,
    signal,
  }: Pick<GameArchiveOptions, 'maxBytes' | 'signal'> & Required<Pick<GameArchiveOptions, 'media'>>,
) {
  const copies = new Map<string, string>()
  let storedBytes = 0
  await mapConcurrent(files, PICTURES_AT_ONCE, async (path) => {
    signal?.throwIfAborted()
    const original = join(source, path)
    const packed = await media.optimize(original).catch((error: unknown) => {
      throw isMissing(error) ? changedFile(path) : error
    })
    if (packed !== original) copies.set(path, packed)
    if (compressArchiveFile(path)) return
    // Refuses a game that is far too large before all its pictures are recompressed.
    const { size } = await stat(packed)
    storedBytes += size
    if (storedBytes > maxBytes) throw tooLarge(maxBytes)
  })
  return copies
}

async function writeArchive(
  folder: string,
  request: Omit<PackRequest, 'target' | 'stop'>,
  signal?: AbortSignal,
): Promise<GameArchive> {
  const file = join(folder, `brivalto-${randomUUID()}.zip`)
  const dispose = () => rm(file, { force: true })
  try {
    const result = await threads.run('pack', { ...request, target: file, stop: stopFlag(signal) })
    signal?.throwIfAborted()
    if (!('refused' in result)) return { file, ...result, dispose }
    throw result.refused === 'too-large'
      ? tooLarge(request.maxBytes!)
      : new PublishError(`Not a file: ${result.path}`)
  } catch (error) {
    await dispose()
    signal?.throwIfAborted() // with its own reason
    throw error
  }
}

function tooLarge(maxBytes: number) {
  const limit = `${maxBytes / MEBIBYTE} MB`
  return withCode('publish_too_large', new PublishError(`Publish artifact exceeds ${limit}`, 413), { limit })
}
