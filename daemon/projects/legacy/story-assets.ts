/*
 * Makes a story project independent of the shared Library: entries of `graph.json` that point
 * there get a copy inside the project and are pointed at it. The graph is read and checked first,
 * then each distinct item is copied under a name made from its content hash. The graph is written
 * once, at the end, and only against the text read at the start. Complete copies left by an
 * interrupted run are recognised by their hash and used again.
 */
import { createHash } from 'node:crypto'
import { constants, createReadStream } from 'node:fs'
import { copyFile, lstat, mkdir, readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { errorMessage } from '#shared/core/error-message.ts'
import { isRecord } from '#shared/core/record.ts'
import { realFolders } from '../../core/files/contained-path.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { replaceUnchanged } from '../plain-file.ts'

// Legacy: before beta.5.12.

const COPIES_FOLDER = 'assets/library'

/** The Library that all projects once shared, by item id. */
export interface LegacyLibrary {
  /** `undefined` when the Library has no such item. */
  content(id: string): Promise<{ name: string; file: string } | undefined>
}

export function legacyLibrary(dataDirectory: string): LegacyLibrary {
  const folder = join(dataDirectory, 'library')
  let names: Promise<Map<unknown, unknown>> | undefined
  return {
    async content(id) {
      // The index is read at the first request and its promise is kept, so later calls share one
      // read and don't see later changes to the index.
      names ??= readLibraryNames(folder)
      const name = (await names).get(id)
      if (typeof name !== 'string') return undefined
      // An item with id `7` and name `Cat.PNG` is looked for at `files/7.png`.
      return { name, file: join(folder, 'files', `${id}${extname(name).toLowerCase()}`) }
    },
  }
}

async function readLibraryNames(folder: string) {
  const index: unknown = await readFile(join(folder, 'assets.json'), 'utf8')
    .then(JSON.parse)
    .catch(() => undefined)
  // A missing or malformed index gives an empty map, so each lookup answers `undefined` and the
  // graph's entries stay as they are.
  const assets = isRecord(index) && Array.isArray(index.assets) ? index.assets.filter(isRecord) : []
  return new Map(assets.map(({ id, name }) => [id, name]))
}

/**
 * Copies what a story's graph takes from the Library into the project. What is gone from there stays as it is.
 * The graph changes last, so that an interrupted run is finished by the next one.
 */
export async function localizeStoryAssets(project: string, library: LegacyLibrary | undefined) {
  const path = join(project, 'graph.json')
  const status = await entryStatus(path)
  if (!status) return
  if (!status.isFile()) throw new Error('graph.json is not a regular file')

  const text = await readFile(path, 'utf8')
  const graph = parseGraph(text)
  if (!isGraph(graph)) throw new Error('Unrecognized graph.json')

  // The filter keeps the graph's own objects, so setting `entry.source` below changes the graph
  // that is written.
  const references = Object.values(graph.assets ?? {}).filter(isLibraryEntry)
  if (references.length === 0) return

  const copies = new Map<unknown, string | undefined>()
  for (const entry of references) {
    const { assetId, ...source } = entry.source
    // Asks with `has` because a miss is stored as `undefined` too; an item used by several entries
    // is looked up and copied once.
    if (!copies.has(assetId)) {
      const item = typeof assetId === 'string' ? await library?.content(assetId) : undefined
      copies.set(assetId, item && (await copyStoryAsset(project, item).catch(ifMissing(undefined))))
    }
    const path = copies.get(assetId)
    // Other fields of the source survive; `assetId` was taken out above, and `kind` and `path` are
    // set last so that they win.
    if (path !== undefined) entry.source = { ...source, kind: 'workspace', path }
  }
  if (!(await replaceUnchanged(path, `${JSON.stringify(graph, null, 2)}\n`, text)))
    throw new Error('graph.json changed during migration')
}

function parseGraph(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(`graph.json is not valid JSON (${errorMessage(cause)})`, { cause })
  }
}

function isGraph(value: unknown): value is { assets?: Record<string, unknown> } {
  if (!isRecord(value)) return false
  return (
    (value.version === undefined || value.version === 1) &&
    (value.assets === undefined || isRecord(value.assets))
  )
}

function isLibraryEntry(entry: unknown): entry is { source: Record<string, unknown> } {
  return isRecord(entry) && isRecord(entry.source) && entry.source.kind === 'library'
}

async function copyStoryAsset(project: string, { name, file }: { name: string; file: string }) {
  if (!(await realFolders(project, COPIES_FOLDER)))
    throw new Error(`${COPIES_FOLDER} is not a project directory`)
  await mkdir(join(project, COPIES_FOLDER), { recursive: true })

  const digest = await sha256(file)
  // `Cat.PNG` gives `.png`, while `a.b c` gives no extension, as only plain letters and digits are
  // let into the copy's name.
  const extension = /^\.[a-z0-9]+$/.exec(extname(name).toLowerCase())?.[0] ?? ''
  // Tries `<digest>.png`, then `<digest>-1.png`, and so on, until a name is free or already holds
  // the same content. Errors other than a taken name end the loop by throwing.
  for (let n = 0; ; n++) {
    const copy = `${COPIES_FOLDER}/${digest}${n > 0 ? `-${n}` : ''}${extension}`
    if (await copyOnce(file, join(project, copy), digest)) return copy
  }
}

/** Whether the target now holds the file; one with other content is never replaced. */
async function copyOnce(file: string, target: string, digest: string) {
  try {
    // EXCL makes the copy fail when the target exists; FICLONE shares the disk blocks where the
    // file system can and copies normally elsewhere.
    await copyFile(file, target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    // `lstat` doesn't follow a link, so a link counts as taken. So does a half-written copy, whose
    // hash differs.
    return (await lstat(target)).isFile() && (await sha256(target)) === digest
  }
}

async function sha256(file: string) {
  const hash = createHash('sha256')
  // Streaming keeps large media out of memory; the digest may be taken only once the pipeline has
  // finished.
  await pipeline(createReadStream(file), hash)
  return hash.digest('hex')
}
