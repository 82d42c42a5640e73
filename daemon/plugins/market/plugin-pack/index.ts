import { mkdir, readdir, rename } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import {
  PLUGIN_ARCHIVE_MAX_BYTES,
  PLUGIN_ARCHIVE_MAX_ENTRIES,
  PLUGIN_MANIFEST_PATH,
} from '#shared/plugins/plugin-package.ts'
import { extractTarball, type ExtractionOptions } from '../../../core/files/archive-extraction/index.ts'
import { readFileBounded } from '../../../core/files/bounded-read.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { Threads } from '../../../core/threads.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import { PluginPackError } from './package-tree.ts'
import type { PackWork } from './thread.ts'

export { PluginPackError }

export const MANIFEST_FOLDER = posix.dirname(PLUGIN_MANIFEST_PATH)
export const PACKAGE_LIMITS = { maxBytes: PLUGIN_ARCHIVE_MAX_BYTES, maxEntries: PLUGIN_ARCHIVE_MAX_ENTRIES }

const threads = new Threads<PackWork>(new URL('thread.ts', import.meta.url))

/** What npm would publish from the folder: sorted paths with "/", of regular files that really lie inside it. */
export function publishedFiles(root: string): Promise<string[]> {
  return threads.run('list', root).catch(revived)
}

/** Copies the published files into the new folder `target`. Nothing is written when a package's limits are passed. */
export async function stagePublished(root: string, target: string): Promise<void> {
  await threads.run('stage', { root, target }).catch(revived)
  await restoreTemplateGitignores(target)
}

/** The published files as a ZIP archive. The same names, bytes and execute bits always give the same archive. */
export async function packRelease(root: string): Promise<{ archive: Buffer; files: string[] }> {
  const { archive, files } = await threads.run('pack', root).catch(revived)
  return { archive: Buffer.from(archive.buffer, archive.byteOffset, archive.length), files }
}

/** Extracts a tarball into "package" in the folder, and returns the package's root. A repository isn't `published`. */
export async function unpackPlugin(
  archive: string,
  folder: string,
  { published, error }: { published: boolean; error: ExtractionOptions['error'] },
): Promise<string> {
  const target = join(folder, 'package')
  await mkdir(target)
  await extractTarball(archive, target, { ...PACKAGE_LIMITS, error })
  const root = await packageRoot(target, (name) => name !== MANIFEST_FOLDER)
  if (published) await restoreTemplateGitignores(root)
  return root
}

/** The one folder that an unpacked archive is wrapped in, else `folder` itself. */
export async function packageRoot(folder: string, canWrap = (_name: string) => true): Promise<string> {
  const [only, another] = await readdir(folder, { withFileTypes: true })
  return only?.isDirectory() && !another && canWrap(only.name) ? join(folder, only.name) : folder
}

/** npm publishes no ".gitignore", so project templates ship theirs as "gitignore". An invalid package is left alone. */
export async function restoreTemplateGitignores(root: string): Promise<void> {
  if (!(await hasProjectTypes(root))) return // spares most packages one reading of all their files
  const result = await indexPluginPackage(root)
  if (!result.ok) return
  for (const { template } of result.entry.manifest.contributes?.projectTypes ?? [])
    if (template) await restoreGitignores(join(root, template))
}

async function hasProjectTypes(root: string) {
  const manifest = await readFileBounded(join(root, PLUGIN_MANIFEST_PATH), PLUGIN_ARCHIVE_MAX_BYTES).catch(
    () => '',
  )
  return 'projectTypes' in asRecord(asRecord(parseJson(manifest.toString().trimStart())).contributes)
}

async function restoreGitignores(folder: string) {
  const children = await readdir(folder, { withFileTypes: true }).catch(ifMissing([]))
  for (const child of children) {
    if (child.isDirectory()) await restoreGitignores(join(folder, child.name))
    else if (child.name === 'gitignore' && !children.some(({ name }) => name === '.gitignore'))
      await rename(join(folder, 'gitignore'), join(folder, '.gitignore'))
  }
}

/** An error loses its class when it crosses the thread boundary. */
function revived(error: Error): never {
  throw error.name === 'PluginPackError' ? new PluginPackError(error.message) : error
}
