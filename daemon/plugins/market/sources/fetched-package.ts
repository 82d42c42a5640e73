/*
 * Brings a plugin package from a market release, a GitHub repository, an upload or a local folder
 * into a temporary folder and hands it on once checked. Each source is a Fetcher, which only has
 * to fill the folder and report the package's root and where it came from. withPackage runs the
 * fetcher, indexes the package, checks its publisher against the origin and then applies the
 * source's own check. The folder is removed when the work is over, whether it succeeded or not.
 */
import { mkdir, mkdtemp, realpath, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { errorMessage } from '#shared/core/error-message.ts'
import { withCode } from '#shared/core/known-errors.ts'
import type { PluginOrigin, PluginSource } from '#shared/plugins/market/sources.ts'
import { BRIVALTO_PUBLISHER } from '#shared/plugins/plugin-id.ts'
import { PLUGIN_ARCHIVE_MAX_BYTES, type PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { archiveRefusal, type ExtractionFailure } from '../../../core/files/archive-extraction/index.ts'
import { removeFolder } from '../../../core/files/remove-folder.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import { assertAddablePlugin, publisherOf } from '../../runtime/store/installation.ts'
import { firstIssues } from '../../runtime/store/package-folders.ts'
import type { MarketRelease } from '../listing/plugin-market.ts'
import {
  PluginPackError,
  restoreTemplateGitignores,
  stagePublished,
  unpackPlugin,
} from '../plugin-pack/index.ts'
import { downloadRelease, PluginReleaseError, unpackRelease } from '../releases/plugin-releases.ts'
import { downloadFailure, parseGitHubUrl, type GitHubLookups } from './github.ts'
import { PluginSourceError } from './source-error.ts'

interface FetchedPackage {
  root: string
  /** Fetches the same bytes again. */
  source?: PluginSource
  origin?: PluginOrigin
  /** The source's own check of the indexed package. */
  check?: (entry: PluginIndexEntry) => void
}

/** Puts a package into a temporary folder. */
export type Fetcher = (folder: string) => Promise<FetchedPackage>

export interface CheckedPackage extends Pick<FetchedPackage, 'source' | 'origin'> {
  entry: PluginIndexEntry
}

/** Fetches a private copy, which can't change between the checks and the add. It is read, and never run. */
export function withPackage<Result>(fetcher: Fetcher, work: (checked: CheckedPackage) => Promise<Result>) {
  return inTemporaryFolder('brivalto-plugin-source-', async (folder) => {
    const { root, source, origin, check } = await fetcher(folder)
    // The checks run in this order because the later ones need the indexed entry. A failure in any
    // of them means that `work` is never called.
    const entry = await validPackage(root)
    assertPublisher(entry.id, origin)
    check?.(entry)
    return work({ entry, source, origin })
  })
}

export async function inTemporaryFolder<Result>(prefix: string, work: (folder: string) => Promise<Result>) {
  const folder = await mkdtemp(join(tmpdir(), prefix))
  try {
    // The await matters: returning the bare promise would run the removal below while `work` is
    // still using the folder.
    return await work(folder)
  } finally {
    await removeFolder(folder).catch(() => {}) // must not turn a finished install into a failure
  }
}

export async function validPackage(root: string): Promise<PluginIndexEntry> {
  const result = await indexPluginPackage(root)
  if (result.ok) return result.entry
  // An issue with a `fix` goes before the others, because it tells the person what to update. Its
  // message is shown by itself, without the rest of the issues.
  const mismatch = result.issues.find(({ fix }) => fix)
  if (!mismatch)
    throw withCode(
      'plugin_invalid',
      new PluginSourceError(`This isn't a valid plugin: ${firstIssues(result.issues)}`),
      { reason: firstIssues(result.issues) },
    )
  // A fix other than "update-app" is taken to mean that the plugin needs the update.
  const code = mismatch.fix === 'update-app' ? 'needs-app-update' : 'needs-plugin-update'
  throw new PluginSourceError(mismatch.message, { code })
}

function assertPublisher(id: string, origin: PluginOrigin | undefined) {
  try {
    assertAddablePlugin(id, origin)
  } catch (cause) {
    // Only a refused plugin under the app's own publisher gets a code; for others the message has
    // to be enough.
    const code = publisherOf(id) === BRIVALTO_PUBLISHER ? 'official-publisher' : undefined
    throw new PluginSourceError(errorMessage(cause), { code, cause })
  }
}

export function fromRelease(vouched: MarketRelease, request: typeof fetch): Fetcher {
  const { id, version } = vouched.release
  // Compares what the package says about itself with the release record. The digest proves which
  // bytes arrived, not which plugin they contain.
  const check = (entry: PluginIndexEntry) => {
    if (entry.id === id && entry.version === version) return
    throw new PluginSourceError(
      `The package is ${entry.id} ${entry.version}, not the ${id} ${version} the market signed.`,
    )
  }
  return async (folder) => {
    const root = await firstGoodCopy(vouched, folder, request)
    await restoreTemplateGitignores(root)
    return { root, source: { type: 'market', id, version }, origin: vouched.origin, check }
  }
}

async function firstGoodCopy(
  { release, urls }: MarketRelease,
  temporary: string,
  fetch: typeof globalThis.fetch,
) {
  const [archive, folder] = [join(temporary, 'package.zip'), join(temporary, 'package')]
  const failures: unknown[] = []
  for (const url of urls) {
    // A failed attempt may leave an archive or half an extraction behind. The next one needs both
    // gone: downloadRelease won't write over a file, mkdir fails on an existing folder, and old
    // files would mix with the new ones.
    await Promise.all([removeFolder(archive), removeFolder(folder)])
    await mkdir(folder)
    // Every address is held to the same size and digest, so a mirror can't supply different
    // contents.
    const download = (file: string) => downloadRelease(url, file, { maxBytes: release.size, fetch })
    try {
      // Awaited here so that a rejection reaches the catch block and the next address gets its
      // turn.
      return await unpackRelease(release, { archive, folder, download })
    } catch (error) {
      failures.push(error)
    }
  }
  // A refused copy says more than an address that couldn't be reached.
  const cause = failures.find((failure) => failure instanceof PluginReleaseError)
  // If the first address times out, the second fails the digest and the third times out, the
  // digest error is reported. Without any such refusal, the last failure is.
  throw cause ? new PluginSourceError(cause.message, { cause }) : downloadFailure(failures.at(-1))
}

export function fromGitHub(source: { url: string; commit?: string }, github: GitHubLookups): Fetcher {
  return async (folder) => {
    const { repository, ref } = parseGitHubUrl(source.url)
    // A given commit is used as it is, which saves the lookup and fetches the same state again.
    // Otherwise the branch or tag is resolved now, and the result is kept in the source and the
    // origin.
    const commit = source.commit ?? (await github.gitHubCommit(repository, ref))
    if (commit === undefined)
      throw withCode(
        'branch_missing',
        new PluginSourceError(`${repository} has no branch or tag named ${ref ?? 'its default branch'}.`),
        { name: repository },
      )
    // Applies to given and looked-up commits alike, before the value goes into the download
    // address. A short id or a branch name doesn't pass.
    if (!/^[0-9a-f]{40}$/.test(commit)) throw new PluginSourceError(`${commit} isn't a full commit id.`)

    const file = join(folder, 'package.tgz')
    await github.downloadGitHub(repository, commit, { file, maxBytes: PLUGIN_ARCHIVE_MAX_BYTES })
    return {
      root: await unpackPlugin(file, folder, { published: false, error: unpackFailure }),
      source: { type: 'github', url: source.url, commit },
      origin: { type: 'github', repository, commit, ...(ref && { ref }) },
    }
  }
}

/**
 * An upload has neither a source nor an origin: it can't be fetched again, and the publisher check
 * sees it as coming from nowhere known.
 */
export function fromUpload(bytes: Uint8Array): Fetcher {
  return async (folder) => {
    const file = join(folder, 'package.tgz')
    await writeFile(file, bytes, { flag: 'wx' })
    return { root: await unpackPlugin(file, folder, { published: true, error: unpackFailure }) }
  }
}

export function fromFolder(source: Extract<PluginSource, { type: 'directory' }>): Fetcher {
  return async (temporary) => {
    if (!isAbsolute(source.path))
      throw withCode('folder_path_relative', new PluginSourceError('Choose a folder by its full path.'))
    // Resolves symbolic links, so a development origin names the real folder. A path that can't be
    // resolved gets the same answer as one that isn't a folder.
    const folder = await realpath(source.path).catch(() => undefined)
    if (!folder || !(await stat(folder)).isDirectory())
      throw withCode('folder_not_available', new PluginSourceError(`There is no folder at ${source.path}.`))

    const root = join(temporary, 'package')
    // Works on a staged copy, so later edits in the person's folder don't reach the checks. Only a
    // PluginPackError is about the plugin itself; other failures, such as a full disk, pass
    // through unchanged.
    await stagePublished(folder, root).catch((cause: unknown) => {
      if (!(cause instanceof PluginPackError)) throw cause
      throw withCode(
        'plugin_invalid',
        new PluginSourceError(`This isn't a valid plugin: ${cause.message}`, { cause }),
        { reason: cause.message },
      )
    })
    // The origin names the person's folder while the root is the temporary copy. Without the
    // development setting, the package has no origin.
    return { root, source, origin: source.development && { type: 'development', folder } }
  }
}

function unpackFailure(reason: ExtractionFailure) {
  return archiveRefusal(reason, (message) => new PluginSourceError(message))
}
