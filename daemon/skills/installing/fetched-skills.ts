import { mkdir, realpath, writeFile } from 'node:fs/promises'
import { basename, isAbsolute, join } from 'node:path'
import { withCode } from '#shared/core/known-errors.ts'
import type { SkillInstallSource, SkillSource } from '#shared/skills/api.ts'
import { SKILL_ARCHIVE_MAX_BYTES, SKILL_ARCHIVE_MAX_ENTRIES } from '#shared/skills/skill-files.ts'
import {
  archiveRefusal,
  extractArchive,
  extractTarball,
  type ExtractionFailure,
  type ExtractionOptions,
} from '../../core/files/archive-extraction/index.ts'
import { isRealFolder } from '../../core/files/real-folder.ts'
import { packageRoot } from '../../plugins/market/plugin-pack/index.ts'
import { inTemporaryFolder } from '../../plugins/market/sources/fetched-package.ts'
import type { GitHubLookups } from '../../plugins/market/sources/github.ts'
import { SkillLibraryError } from '../library/places.ts'
import { gitHubTarget } from './github-address.ts'

/** A source of Skills that lies in a folder now. */
export interface FetchedSkills {
  root: string
  /** The folder in `root` to search. */
  folder: string
  source: SkillSource
  /** What was fetched is called this; several Skills of one source are recorded as a collection of this name. */
  collection: string
  /** Only for an archive from elsewhere: the full paths that its links would have. What is taken of it is limited. */
  links?: readonly string[]
  /** Only for downloads from the market: whether the caller named the collection, and each Skill's own source. */
  market?: { inCollection: boolean; sources: ReadonlyMap<string, SkillSource> }
}

/** A release whose archive was checked against its signature. */
export interface SkillDownload {
  name: string
  version: string
  archive: Buffer
  /** Of the market that it was downloaded from. */
  host?: string
}

export type GitHubFetches = Pick<GitHubLookups, 'gitHubCommit' | 'downloadGitHub'>

type Work<Result> = (fetched: FetchedSkills) => Promise<Result>

const LIMITS = { maxBytes: SKILL_ARCHIVE_MAX_BYTES, maxEntries: SKILL_ARCHIVE_MAX_ENTRIES }
/** Skills may be a small part of what a repository holds. */
const REPOSITORY_LIMITS = { maxBytes: 300 * 1024 * 1024, maxEntries: 50_000 }
const TEMPORARY_PREFIX = 'brivalto-skill-'

/** What is fetched for the work is removed after it. */
export function withSource<Result>(source: SkillInstallSource, gitHub: GitHubFetches, work: Work<Result>) {
  return source.type === 'github' ? withGitHub(source.url, gitHub, work) : withFolder(source.path, work)
}

async function withFolder<Result>(path: string, work: Work<Result>) {
  if (!isAbsolute(path))
    throw withCode('folder_path_relative', new SkillLibraryError('Choose a folder by its full path.'))
  const root = await realpath(path).catch(() => undefined)
  if (root === undefined || !(await isRealFolder(root)))
    throw withCode('folder_not_available', new SkillLibraryError(`There is no folder at ${path}.`))
  return work({ root, folder: '.', source: { type: 'directory', path: root }, collection: basename(root) })
}

async function withGitHub<Result>(url: string, gitHub: GitHubFetches, work: Work<Result>) {
  const target = await gitHubTarget(url, gitHub)
  const { repository, commit, path } = target
  return inTemporaryFolder(TEMPORARY_PREFIX, async (temporary) => {
    const archive = join(temporary, 'skills.tgz')
    await gitHub.downloadGitHub(repository, commit, { file: archive, maxBytes: SKILL_ARCHIVE_MAX_BYTES })
    const folder = await makeSkillsFolder(temporary)
    const links: string[] = []
    const onLink = (link: string) => void links.push(join(folder, link))
    await extractTarball(archive, folder, { ...REPOSITORY_LIMITS, onLink, error: refusal })
    return work({
      root: await packageRoot(folder),
      folder: path ?? '.',
      source: { type: 'github', ...target },
      collection: basename(path ?? repository),
      links,
    })
  })
}

/** `fileName` is the name of the ZIP file that the person chose. */
export function withArchive<Result>(archive: Buffer, fileName: string | undefined, work: Work<Result>) {
  return inTemporaryFolder(TEMPORARY_PREFIX, async (temporary) => {
    const folder = await makeSkillsFolder(temporary)
    const links: string[] = []
    const onLink = (link: string) => void links.push(join(folder, link))
    await unpack(
      archive,
      { to: folder, file: join(temporary, 'skills.zip') },
      { ...REPOSITORY_LIMITS, onLink },
    )
    const name = fileName?.replace(/\.zip$/i, '')
    return work({
      root: await packageRoot(folder),
      folder: '.',
      source: { type: 'archive', ...(name && { name }) },
      collection: name || 'skills',
      links,
    })
  })
}

/** Each archive holds its Skill's folder, so they unpack side by side. */
export function withDownloads<Result>(
  downloads: readonly SkillDownload[],
  collection: string | undefined,
  work: Work<Result>,
) {
  return inTemporaryFolder(TEMPORARY_PREFIX, async (temporary) => {
    const folder = await makeSkillsFolder(temporary)
    for (const [position, { archive }] of downloads.entries())
      await unpack(archive, { to: folder, file: join(temporary, `${position}.zip`) }, LIMITS)
    const sources = new Map(
      downloads.map(({ name, version, host }) => [
        name,
        { type: 'market' as const, version, ...(host && { host }) },
      ]),
    )
    const [first] = downloads
    return work({
      root: folder,
      folder: '.',
      source: { type: 'market', version: first!.version },
      collection: collection ?? first!.name,
      market: { inCollection: collection !== undefined, sources },
    })
  })
}

async function makeSkillsFolder(temporary: string) {
  const folder = join(temporary, 'skills')
  await mkdir(folder)
  return folder
}

async function unpack(
  archive: Buffer,
  { to, file }: { to: string; file: string },
  options: Omit<ExtractionOptions, 'error'>,
) {
  await writeFile(file, archive, { flag: 'wx' })
  // The macOS Finder adds a folder of its own, which would hide that the others have one top folder.
  const include = (path: string) => !path.split('/').includes('__MACOSX')
  await extractArchive(file, to, { ...options, include, error: refusal })
}

function refusal(reason: ExtractionFailure) {
  return archiveRefusal(reason, (message) => new SkillLibraryError(message))
}
