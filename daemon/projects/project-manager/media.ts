import { createHash, randomUUID } from 'node:crypto'
import { constants, createReadStream } from 'node:fs'
import { copyFile, cp, open, readFile, rm } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { definedOnly } from '#shared/core/record.ts'
import type { AudioCompanion } from '#shared/media/audio/audio.ts'
import { fileExtension, mediaFileInfo } from '#shared/media/media-files.ts'
import type { ProjectAsset, ProjectModel3D } from '#shared/projects/project-assets.ts'
import {
  ASSET_PREVIEWS_DIRECTORY,
  CONVERSATION_REFERENCES_DIRECTORY,
  PROJECT_LOCAL_DIRECTORY,
  PROJECT_MEDIA_DIRECTORY,
} from '#shared/projects/project-layout.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { pathBeside, replaceFile, writeFileAtomic } from '../../core/files/atomic-file.ts'
import { entryStatus, isRealFolder, makeRealFolder } from '../../core/files/real-folder.ts'
import { isUnder } from '../../core/files/slash-path.ts'
import { unlessDiskFull } from '../../core/files/unless-disk-full.ts'
import { KeyedQueue } from '../../core/keyed-queue.ts'
import {
  fitName,
  projectAssetAt,
  readProjectAssets,
  registerProjectAssetIfReadable,
  type AssetMap,
} from '../asset-registry/index.ts'
import { writeAudioCompanions } from '../audio-files.ts'
import { isAssetName } from '../entry-names.ts'
import { ProjectAssetError, projectNotFound } from '../errors.ts'
import { resolveWorkspaceEntry } from '../workspace/resolve.ts'

const GENERATED_FILE_NAME = /^[a-zA-Z0-9][a-zA-Z0-9._-]*$/
const GENERATED_MEDIA = `${PROJECT_MEDIA_DIRECTORY}/generated`
const IMPORTED_MEDIA = `${PROJECT_MEDIA_DIRECTORY}/imported`
/** Where the Canvas imports files and folders that aren't media. */
export const IMPORTED_FILES = `${PROJECT_MEDIA_DIRECTORY}/files`

/** Bytes, or a file on this computer to copy. */
export type MediaSource = { bytes: Uint8Array } | { file: string }

/** A smaller picture of a media file; its extension is without a dot. */
export interface MediaPreview {
  bytes: Uint8Array
  extension: string
}

export interface GeneratedAssetFacts {
  prompt?: string
  preview?: MediaPreview
  model3d?: ProjectModel3D
}

export interface MediaOptions extends GeneratedAssetFacts {
  origin?: 'imported' | 'generated'
  /** "reference": an image sent in a conversation, which stays on this computer. */
  placement?: 'asset' | 'reference'
  /** The result of an asset source that this is. */
  source?: string
  /** What is known of a generated sound, and the request that made it. */
  audio?: AudioCompanion
}

export interface AddedAsset {
  path: string
  origin: 'imported' | 'generated'
  prompt?: string
}

interface Projects {
  get(id: string): ProjectRecord | undefined
  touch(id: string): Promise<void>
}

/** Brings media into projects and records it. */
export class ProjectMedia {
  #projects: Projects
  #added: (record: ProjectRecord, asset: AddedAsset) => void
  #queue = new KeyedQueue()

  constructor(projects: Projects, added: (record: ProjectRecord, asset: AddedAsset) => void) {
    this.#projects = projects
    this.#added = added
  }

  /** Stores generated media under its own name, over an earlier file of that name. */
  async addGenerated(id: string, fileName: string, bytes: Uint8Array, facts: GeneratedAssetFacts) {
    const record = this.#projects.get(id)
    if (!record) throw projectNotFound(id)
    if (!GENERATED_FILE_NAME.test(fileName))
      throw new ProjectAssetError(`Invalid asset name: ${fileName}`, 400)

    const folder = await makeFolders(record.workspacePath, GENERATED_MEDIA)
    const isKept = await holdsBytes(join(folder, fileName), bytes)
    await writeFileAtomic(join(folder, fileName), bytes, { mode: 0o666 })

    const path = `${GENERATED_MEDIA}/${fileName}`
    const prompt = facts.prompt?.trim() || undefined
    await this.#record(
      record,
      { path, origin: 'generated', purpose: 'asset', prompt, model3d: facts.model3d },
      facts,
    )
    await this.#projects.touch(id).catch(unlessDiskFull)
    if (!isKept) this.#added(record, definedOnly({ path, origin: 'generated' as const, prompt }))
    return path
  }

  /** Stores media under a free name. */
  async add(id: string, name: string, source: MediaSource, options: MediaOptions): Promise<string> {
    const record = requireProject(this.#projects, id)
    const { origin = 'imported', placement = 'asset' } = options
    const prompt = options.prompt?.trim() || undefined
    if (placement === 'reference' && 'bytes' in source && isAssetName(name)) {
      const kept = `${CONVERSATION_REFERENCES_DIRECTORY}/${name.normalize('NFC')}`
      if (await holdsBytes(join(record.workspacePath, kept), source.bytes)) return kept
    }

    const media = origin === 'generated' ? GENERATED_MEDIA : IMPORTED_MEDIA
    const folder = placement === 'reference' ? CONVERSATION_REFERENCES_DIRECTORY : media
    const path = await this.#queue.run(id, async () => {
      const stored = await storeUnderFreeName(record.workspacePath, folder, name, source)
      await writeAudioCompanion(join(record.workspacePath, stored), source, options.audio)
      const facts = {
        path: stored,
        origin: origin === 'generated' ? origin : ('uploaded' as const),
        purpose: placement,
        prompt,
        source: options.source,
        audio: options.audio && { ...options.audio },
        model3d: options.model3d,
      }
      // The registry travels and goes back with a turn; a picture of a conversation does neither.
      if (placement === 'asset') await this.#record(record, facts, options)
      await this.#projects.touch(id).catch(unlessDiskFull)
      return stored
    })
    if (placement === 'asset') this.#added(record, definedOnly({ path, origin, prompt }))
    return path
  }

  /** The file that was added for a result of an asset source, while it is still there. */
  async sourced(id: string, source: string): Promise<string | undefined> {
    const { workspacePath } = requireProject(this.#projects, id)
    for (const asset of Object.values(await readableAssets(workspacePath)))
      if (asset.source === source && (await entryStatus(join(workspacePath, asset.path)))?.isFile())
        return asset.path
    return undefined
  }

  async generatedPrompt(id: string, path: string): Promise<string | undefined> {
    const record = this.#projects.get(id)
    if (!record) throw projectNotFound(id)
    return projectAssetAt(await readableAssets(record.workspacePath), path)?.asset.prompt
  }

  /** A registry that can't be read leaves the file unrecorded. */
  async #record(
    { workspacePath }: ProjectRecord,
    asset: Omit<ProjectAsset, 'name' | 'preview'>,
    { preview }: { preview?: MediaPreview },
  ) {
    const name = basename(asset.path)
    const previewPath = preview && (await writePreview(workspacePath, name, preview))
    await registerProjectAssetIfReadable(workspacePath, definedOnly({ name, ...asset, preview: previewPath }))
  }
}

export function requireProject(projects: Projects, id: string): ProjectRecord {
  const record = projects.get(id)
  if (!record) throw new ProjectAssetError('Project not found', 404)
  return record
}

/** From a look for a free name until the file is there. By folder. */
const names = new KeyedQueue()

/** Stores a file in a folder of the workspace, as "name-2.png" and so on while the name is taken. */
export async function storeUnderFreeName(
  workspacePath: string,
  folder: string,
  name: string,
  source: MediaSource,
): Promise<string> {
  return storeFile({ workspacePath, folder, name }, source, async () => false)
}

/**
 * The path of a file for what travels with the project. A file that came with a message does not: it is deleted when the
 * project is removed, so it is copied to the project's media, once. Fails when it is gone.
 */
export async function lastingPath(workspacePath: string, path: string): Promise<string> {
  if (!isUnder(path, PROJECT_LOCAL_DIRECTORY)) return path
  const { absolutePath: file } = await resolveWorkspaceEntry(workspacePath, path)
  const folder = mediaFileInfo(path) ? IMPORTED_MEDIA : IMPORTED_FILES
  const place = { workspacePath, folder, name: fitName(basename(path)) }
  return storeFile(place, { file }, (present) => holdSame(file, present))
}

async function storeFile(
  { workspacePath, ...place }: { workspacePath: string; folder: string; name: string },
  source: MediaSource,
  isStored: (present: string) => Promise<boolean>,
): Promise<string> {
  // The Finder decomposes names, which only a Mac's disk also finds composed, as code has them.
  const [folder, name] = [place.folder.normalize('NFC'), place.name.normalize('NFC')]
  if (!isAssetName(name)) throw new ProjectAssetError('Invalid asset name', 400)
  const directory = await makeFolders(workspacePath, folder)
  const extension = fileExtension(name)
  const stem = name.slice(0, name.length - extension.length)
  return names.run(directory, async () => {
    let free = name
    for (let n = 2; await entryStatus(join(directory, free)); n++) {
      if (await isStored(join(directory, free))) return `${folder}/${free}`
      free = `${stem}-${n}${extension}`
    }
    const target = join(directory, free)
    if ('bytes' in source) await writeFileAtomic(target, source.bytes, { mode: 0o666 })
    else await copyWhole(source.file, target)
    return `${folder}/${free}`
  })
}

/** Makes the folders on the way to one in the workspace; each must be a real one. */
export async function makeFolders(workspacePath: string, folder: string): Promise<string> {
  const names = folder.split('/')
  if (!names.every(isAssetName)) throw new ProjectAssetError('Invalid folder name', 400)
  let path = workspacePath
  if (!(await isRealFolder(path))) throw new Error(`Unsafe generated asset path: ${path}`)
  for (const name of names) {
    path = join(path, name)
    if (!(await makeRealFolder(path))) throw new Error(`Unsafe generated asset path: ${path}`)
  }
  return path
}

async function copyWhole(file: string, target: string) {
  const temporary = pathBeside(target, 'tmp')
  try {
    if ((await entryStatus(file))?.isDirectory())
      await cp(file, temporary, { recursive: true, mode: constants.COPYFILE_FICLONE, verbatimSymlinks: true })
    else await copyFile(file, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE)
    await flush(temporary)
    await replaceFile(temporary, target)
  } finally {
    await rm(temporary, { recursive: true, force: true })
  }
}

/** The original of generated media is removed once it is copied. A read-only copy can't be flushed, but is an import. */
async function flush(path: string) {
  await using file = await open(path, 'r+').catch(() => undefined)
  await file?.sync()
}

/** Writes a sound's companion metadata file, also when the sound is copied from another project. */
async function writeAudioCompanion(file: string, source: MediaSource, audio: MediaOptions['audio']) {
  if (audio) await writeAudioCompanions(file, audio)
  else if ('file' in source && (await entryStatus(`${source.file}.audio.json`))?.isFile())
    await copyWhole(`${source.file}.audio.json`, `${file}.audio.json`) // over one that a deleted sound left
}

/** The random suffix avoids overwriting the preview of an earlier file with the same name. */
async function writePreview(workspacePath: string, fileName: string, { bytes, extension }: MediaPreview) {
  const folder = await makeFolders(workspacePath, ASSET_PREVIEWS_DIRECTORY)
  // The registry takes only plain names for previews, whatever the media is called.
  const stem = fileName
    .slice(0, fileName.length - fileExtension(fileName).length)
    .replace(/[^a-zA-Z0-9._-]+/g, '-')
    .replace(/^[._-]+/, '')
  const name = `${stem}${stem && '-'}${randomUUID().slice(0, 8)}.${extension}`
  await writeFileAtomic(join(folder, name), bytes, { mode: 0o666 })
  return `${ASSET_PREVIEWS_DIRECTORY}/${name}`
}

async function holdsBytes(path: string, bytes: Uint8Array) {
  const status = await entryStatus(path)
  if (!status?.isFile() || status.size !== bytes.byteLength) return false
  return (await readFile(path)).equals(bytes)
}

/** Two files of the same bytes, which may be large. */
export async function holdSame(one: string, other: string) {
  const statuses = await Promise.all([entryStatus(one), entryStatus(other)])
  if (!statuses.every((status) => status?.isFile()) || statuses[0]!.size !== statuses[1]!.size) return false
  const [first, second] = await Promise.all([fileHash(one), fileHash(other)])
  return first === second
}

async function fileHash(path: string) {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

async function readableAssets(workspacePath: string): Promise<AssetMap> {
  return readProjectAssets(workspacePath).then(
    ({ assets }) => assets,
    () => ({}),
  )
}
