/*
 * Turns the prepared archive of a plugin into an indexed package that a callback can use. A caller
 * can hold the file against the recorded length and digest first, which withSeed doesn't do by
 * itself for npm or unsigned archives. withSeed then unpacks into a temporary folder by one of
 * three routes (npm tarball, unsigned archive, signed release), indexes the result and compares
 * its id and version with the record. The signed route repeats the size and digest checks on a
 * copy of the local file.
 */
import { createHash } from 'node:crypto'
import { copyFile, mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson } from '#shared/core/parse-json.ts'
import { asRecord } from '#shared/core/record.ts'
import type { PreparedPlugin } from '#shared/plugins/market/preinstalled-plugins.ts'
import type { PluginIndexEntry } from '#shared/plugins/plugin-package.ts'
import { extractArchive } from '../../../core/files/archive-extraction/index.ts'
import { ifMissing } from '../../../core/files/if-missing.ts'
import { indexPluginPackage } from '../../packages/index.ts'
import { PACKAGE_LIMITS, restoreTemplateGitignores, unpackPlugin } from '../plugin-pack/index.ts'
import { unpackRelease } from '../releases/plugin-releases.ts'
import { inTemporaryFolder } from '../sources/fetched-package.ts'

export async function verifyArtifact({ artifactBytes, artifactSha256 }: PreparedPlugin, artifact: string) {
  const bytes = await readFile(artifact)
  // The length is compared first, so a truncated file is refused without hashing it.
  if (bytes.length !== artifactBytes || createHash('sha256').update(bytes).digest('hex') !== artifactSha256)
    throw new Error('archive failed integrity verification')
}

/** Checks the unpacked package before `work` gets it, so that a wrong archive never touches another plugin. */
export function withSeed<Result>(
  plugin: PreparedPlugin,
  artifact: string,
  work: (seed: PluginIndexEntry) => Promise<Result>,
): Promise<Result> {
  // The folder is removed once `work` settles, so `work` has to copy whatever should outlive it.
  return inTemporaryFolder('brivalto-preinstalled-plugin-', async (folder) => {
    const result = await indexPluginPackage(await unpack(plugin, artifact, folder))
    if (!result.ok) throw new Error('the archive is not a valid plugin')
    const { id, version } = result.entry
    if (id !== plugin.id || version !== plugin.version) throw new Error(`the archive holds ${id} ${version}`)
    return work(result.entry)
  })
}

async function unpack(plugin: PreparedPlugin, artifact: string, temporary: string) {
  const { id, version, origin } = plugin
  const error = (reason: string) => new Error(`the archive can't be read: ${reason}`)
  if (artifact.endsWith('.tgz')) {
    const root = await unpackPlugin(artifact, temporary, { published: true, error })
    const json = asRecord(parseJson(await readFile(join(root, 'package.json'), 'utf8').catch(ifMissing(''))))
    // A .tgz passes only with an npm origin. The name is compared with the origin's package, not
    // with the plugin id, which withSeed checks later.
    if (origin.type === 'npm' && json.name === origin.package && json.version === version) return root
    throw new Error('npm package identity does not match the prepared index')
  }

  const folder = join(temporary, 'package')
  // Without the recursive option this fails if the folder exists, which keeps the promise of an
  // empty folder that unpackRelease relies on.
  await mkdir(folder)
  if (!plugin.signed) {
    // The files are taken to lie directly in the archive: unlike the signed route, this one looks
    // for no wrapping folder.
    await extractArchive(artifact, folder, { ...PACKAGE_LIMITS, error })
    return folder
  }
  // The archive's signature was checked when the application was built.
  const root = await unpackRelease(
    { id, version, size: plugin.artifactBytes, sha256: plugin.artifactSha256 },
    { archive: join(temporary, 'release.zip'), folder, download: (file) => copyFile(artifact, file) },
  )
  await restoreTemplateGitignores(root)
  return root
}
