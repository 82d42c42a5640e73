import { createWriteStream } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { sniffImageType } from '#shared/core/image-type.ts'
import { withCode, type KnownErrorCode } from '#shared/core/known-errors.ts'
import { isRecord } from '#shared/core/record.ts'
import {
  PROJECT_ARCHIVE_COVER,
  PROJECT_ARCHIVE_LOGO,
  PROJECT_ARCHIVE_WORKSPACE,
} from '#shared/projects/project-archive.ts'
import { PROJECT_FILE_NAME } from '#shared/projects/project-file.ts'
import { AUTOMATIC_COVER_FILE } from '#shared/projects/project-layout.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { extractArchive, type ExtractionFailure } from '../../core/files/archive-extraction/index.ts'
import { readFileBounded } from '../../core/files/bounded-read.ts'
import { entryStatus } from '../../core/files/real-folder.ts'
import { MAX_PROJECT_COVER_BYTES } from '../../core/http/body-types.ts'
import { fitCopiedCanvasViews } from '../legacy/copied-canvas-views.ts'
import { refreshStoryGuides } from '../legacy/story-guides.ts'
import { MAX_PROJECT_LOGO_BYTES } from '../project-covers.ts'
import type { ProjectManager } from '../project-manager/index.ts'
import { countedBytes, DEFAULT_LIMITS, ProjectArchiveError, type ArchiveLimits } from './archive-error.ts'
import { isImported } from './archive-paths.ts'
import { readArchiveManifest, type ArchiveManifest } from './manifest.ts'

type Projects = Pick<
  ProjectManager,
  'createImportStaging' | 'import' | 'setCover' | 'logo' | 'setLogo' | 'refreshPreviewReadiness' | 'delete'
>

interface ImportOptions {
  limits?: ArchiveLimits
  /** The uploaded file's name; names a project that has no settings. */
  name?: string
  /** Gets the folder of an archive without project file, and may write one. */
  recognize?: (workspace: string) => Promise<void>
}

const EXTRACTION_ERRORS: Record<ExtractionFailure, string> = {
  'invalid-zip': 'The file is not a valid ZIP archive.',
  'invalid-tar': 'The file is not a valid ZIP archive.',
  unreadable: 'The project archive could not be read.',
  'too-large': 'The project archive is too large.',
  'invalid-path': 'The project archive contains an invalid path.',
  'symbolic-link': 'The project archive contains a symbolic link.',
  'duplicate-path': 'The project archive contains the same path twice.',
}

const ARCHIVE_IMAGES = [
  { path: '.brivalto/cover.webp', maxBytes: MAX_PROJECT_COVER_BYTES },
  { path: '.brivalto/cover-frozen.webp', maxBytes: MAX_PROJECT_COVER_BYTES },
  { path: AUTOMATIC_COVER_FILE, maxBytes: MAX_PROJECT_COVER_BYTES },
  { path: '.brivalto/logo.webp', maxBytes: MAX_PROJECT_LOGO_BYTES },
]

const KNOWN_ERRORS: Partial<Record<ExtractionFailure, KnownErrorCode>> = {
  'invalid-zip': 'archive_invalid',
  'invalid-tar': 'archive_invalid',
  unreadable: 'archive_unreadable',
  'too-large': 'archive_too_large',
}

/** What archivers of some systems add beside the one folder that was packed. */
const IGNORED_AT_ROOT = new Set(['__MACOSX', '.DS_Store'])

/** Makes a new project of an uploaded archive. Nothing of a refused one stays. */
export async function importProjectArchive(
  projects: Projects,
  upload: Uint8Array | AsyncIterable<Uint8Array>,
  { limits = DEFAULT_LIMITS, name, recognize }: ImportOptions = {},
): Promise<ProjectRecord> {
  const staging = await projects.createImportStaging()
  let project: ProjectRecord
  let images: StoredImages
  try {
    const archive = await unpack(staging, upload, limits)
    const { root, folderName } = await archiveRoot(archive)
    const manifest = await readArchiveManifest(root, folderName ?? name)
    const workspace = manifest.kind === 'manifest' ? join(root, PROJECT_ARCHIVE_WORKSPACE) : root
    await mkdir(workspace, { recursive: true })
    if (manifest.kind === 'plain' && !(await entryStatus(join(workspace, PROJECT_FILE_NAME))))
      await recognize?.(workspace)

    for (const { path, maxBytes } of ARCHIVE_IMAGES) {
      const file = join(workspace, path)
      if (!(await readWebp(file, maxBytes))) await rm(file, { recursive: true, force: true })
    }
    images = await readStoredImages(root, manifest)
    await refreshStoryGuides(workspace)
    await fitCopiedCanvasViews(workspace)
    project = await projects.import(workspace, manifest.project)
  } catch (error) {
    // The archive has a folder where a file belongs, or the other way about.
    const isMisshapen = ['EISDIR', 'ENOTDIR', 'EEXIST'].includes((error as NodeJS.ErrnoException).code ?? '')
    throw isMisshapen ? refusal('unreadable') : error
  } finally {
    await rm(staging, { recursive: true, force: true }).catch(() => {}) // the next start removes it
  }

  try {
    await setImages(projects, project, images)
    return await projects.refreshPreviewReadiness(project.id)
  } catch (error) {
    await projects.delete(project.id)
    throw error
  }
}

function refusal(reason: ExtractionFailure, status?: number) {
  const code = KNOWN_ERRORS[reason]
  const error = new ProjectArchiveError(EXTRACTION_ERRORS[reason], status)
  return code ? withCode(code, error) : error
}

async function unpack(
  staging: string,
  upload: Uint8Array | AsyncIterable<Uint8Array>,
  limits: ArchiveLimits,
) {
  const file = join(staging, 'upload.zip')
  const tooLarge = () => refusal('too-large', 413)
  const output = createWriteStream(file, { flags: 'wx' })
  const source = upload instanceof Uint8Array ? Readable.from([upload]) : upload
  await pipeline(source, countedBytes(limits.maxBytes, tooLarge), output)
  if (output.bytesWritten === 0) throw new ProjectArchiveError('Choose a project archive to import.')

  const folder = join(staging, 'archive')
  await mkdir(folder)
  await extractArchive(file, folder, {
    ...limits,
    include: isImported,
    error: (reason) => (reason === 'too-large' ? tooLarge() : refusal(reason)),
  })
  await rm(file)
  return folder
}

/** The folder that holds the project: the archive's root, or the one folder in it. */
async function archiveRoot(archive: string): Promise<{ root: string; folderName?: string }> {
  const entries = await visibleEntries(archive)
  const [only] = entries
  const isWrapped =
    entries.length === 1 && only!.isDirectory() && !only!.name.startsWith('.') && only!.name !== 'workspace'
  const root = isWrapped ? join(archive, only!.name) : archive
  if ((isWrapped ? await visibleEntries(root) : entries).length === 0)
    throw withCode('archive_empty', new ProjectArchiveError('The ZIP archive is empty.'))
  return { root, ...(isWrapped && { folderName: only!.name }) }
}

async function visibleEntries(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true })
  return entries.filter(({ name }) => !IGNORED_AT_ROOT.has(name))
}

/** The images that archives of the first version keep beside the workspace. */
interface StoredImages {
  cover?: { image: Buffer; mode: 'auto' | 'custom' }
  logo?: Buffer
}

async function readStoredImages(root: string, manifest: ArchiveManifest): Promise<StoredImages> {
  if (manifest.kind !== 'manifest') return {}
  const { coverMode, project } = manifest
  const image = coverMode && (await readWebp(join(root, PROJECT_ARCHIVE_COVER), MAX_PROJECT_COVER_BYTES))
  const namesLogo = isRecord(project.appearance) && Boolean(project.appearance.logo)
  const logo = namesLogo && (await readWebp(join(root, PROJECT_ARCHIVE_LOGO), MAX_PROJECT_LOGO_BYTES))
  return { ...(image && { cover: { image, mode: coverMode } }), ...(logo && { logo }) }
}

async function setImages(
  projects: Projects,
  { id, appearance }: ProjectRecord,
  { cover, logo }: StoredImages,
) {
  if (cover) await projects.setCover(id, cover.image, cover.mode)
  // A project that lost its logo on the way shows its icon again.
  if (appearance?.logo && (logo || !(await projects.logo(id)))) await projects.setLogo(id, logo)
}

/** A WebP image of at most this size; a damaged one is left out, for it is no reason to refuse a project. */
async function readWebp(path: string, maxBytes: number): Promise<Buffer | undefined> {
  const status = await entryStatus(path)
  if (!status?.isFile() || status.size > maxBytes) return undefined
  const image = await readFileBounded(path, maxBytes)
  return sniffImageType(image) === 'image/webp' ? image : undefined
}
