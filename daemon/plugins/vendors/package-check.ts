/*
 * Decides from the files on disk whether a plugin qualifies for the move of built-in settings.
 * `checkPackage` goes from the index entry to the reviewed release, the folder, the recorded
 * origin, the package's contents and at last the grants, and returns the first issue it meets. The
 * grants come last because they are compared with the manifest that the package check yields. File
 * access in the store goes through `ownPath`, which refuses links, and what throws on the way
 * becomes a single issue.
 */
import { lstat, readFile, realpath } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { asRecord, isRecord, ownEntry } from '#shared/core/record.ts'
import { sameJson } from '#shared/core/same-json.ts'
import { pluginApiIssue } from '#shared/plugins/manifest/compatibility.ts'
import { PLUGIN_HOST_API_VERSION } from '#shared/plugins/manifest/index.ts'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import { isOfficialRepository, PLUGIN_NPM_REGISTRIES } from '#shared/plugins/plugin-sources.ts'
import { ifMissing } from '../../core/files/if-missing.ts'
import type { PackageCheck } from '../../media/migration/settings-plan.ts'
import { indexPluginPackage } from '../packages/index.ts'
import { PLUGIN_INDEX_SCHEMA_VERSION } from '../packages/plugin-index.ts'
import { capabilityGrants, missingGrants } from '../runtime/store/grant-strings.ts'
import type { ReviewedRelease } from './reviewed-releases.ts'

const STORE = 'plugin-store'

/**
 * Whether a plugin is installed once, as a reviewed release, unaltered, and may do all that it asks for in every
 * project. It reads the store's files itself, since loading the plugins can rewrite them. Never fails or writes.
 */
export async function checkMediaMigrationPackage(
  dataDirectory: string,
  pluginId: string,
  releases: readonly ReviewedRelease[],
): Promise<PackageCheck> {
  try {
    // The `await` matters: without it a rejection would pass by this `catch` and reach the caller.
    return await checkPackage(dataDirectory, pluginId, releases)
  } catch {
    return { issue: 'plugin-files-unreadable' } // the failure could quote a file
  }
}

async function checkPackage(
  dataDirectory: string,
  pluginId: string,
  releases: readonly ReviewedRelease[],
): Promise<PackageCheck> {
  const index = await readRecord(dataDirectory, 'index.json')
  if (!index) return { issue: 'plugin-not-installed' }
  const { schema, api, entries } = index
  // An index written for another schema or host API isn't interpreted further, since its entries
  // may have another shape.
  if (schema !== PLUGIN_INDEX_SCHEMA_VERSION || api !== PLUGIN_HOST_API_VERSION || !Array.isArray(entries))
    return { issue: 'plugin-index-needs-refresh' }
  if (!entries.every(isRecord)) return { issue: 'plugin-index-unreadable' }
  const [entry, ...others] = entries.filter(({ id }) => id === pluginId)
  if (!entry) return { issue: 'plugin-not-installed' }
  const release = releases.find(({ id, version }) => id === pluginId && version === entry.version)
  // A second entry with the same id is refused as well, even if the first one matches a reviewed
  // release.
  if (!release || others.length > 0) return { issue: 'plugin-release-not-reviewed' }

  // An id such as "brivalto/hyper3d" gives two folders, so version 1.2.0 would be in
  // plugin-store/packages/brivalto/hyper3d/1.2.0.
  const root = await ownPath(dataDirectory, ['packages', ...pluginId.split('/'), release.version], 'folder')
  // Both sides are resolved, because the index may spell the same folder differently, for example
  // through a link above the data directory.
  const isManaged =
    typeof entry.root === 'string' &&
    isAbsolute(entry.root) &&
    (await realpath(entry.root)) === (await realpath(root))
  if (!isManaged) return { issue: 'plugin-not-managed' }
  // Without an origins file no origin is on record, which ends in the issue below instead of a
  // failure.
  const origins = (await readRecord(dataDirectory, 'origins.json')) ?? {}
  if (!isReviewedOrigin(ownEntry(origins, `${release.id}@${release.version}`), release))
    return { issue: 'plugin-source-not-reviewed' }

  // Indexes the folder afresh, so the digest compared below comes from this reading and not from
  // the stored index.
  const found = await indexPluginPackage(root)
  if (!found.ok) return { issue: 'plugin-package-mismatch' }
  const { id, version, digest, manifest } = found.entry
  const isReviewed = id === release.id && version === release.version && digest === release.digest
  if (!isReviewed || !manifest.beta || pluginApiIssue(manifest)) return { issue: 'plugin-package-mismatch' }
  // `root` is left out of the comparison because its spelling may differ; the resolved paths were
  // compared above.
  if (!sameJson(entry, { ...found.entry, root: entry.root })) return { issue: 'plugin-index-mismatch' }

  const issue = grantIssue(await readRecord(dataDirectory, 'grants.json'), pluginId, manifest)
  return issue ? { issue } : { manifest, release: { id, version, digest } }
}

function isReviewedOrigin(value: unknown, release: ReviewedRelease) {
  const origin = asRecord(value)
  // An npm origin must name the exact package and version. A GitHub origin needs just an official
  // repository and some release name, so there the digest check ties the contents to the release.
  if (origin.type === 'npm')
    return (
      origin.package === release.package &&
      origin.version === release.version &&
      PLUGIN_NPM_REGISTRIES.some((registry) => registry === origin.registry)
    )
  return (
    origin.type === 'github' &&
    typeof origin.release === 'string' &&
    typeof origin.repository === 'string' &&
    isOfficialRepository(origin.repository)
  )
}

function grantIssue(grants: Record<string, unknown> | undefined, pluginId: string, manifest: PluginManifest) {
  if (!grants || (grants.schema !== 2 && grants.schema !== 3) || !isRecord(grants.plugins))
    return 'plugin-grants-needs-refresh'
  const { enabled, everyProject, allowed } = asRecord(ownEntry(grants.plugins, pluginId))
  // Being enabled isn't enough: a plugin turned on for single projects has no `everyProject` and
  // stops here.
  if (enabled !== true || everyProject !== true) return 'plugin-not-enabled'
  const isAllowed =
    Array.isArray(allowed) &&
    allowed.every((grant) => typeof grant === 'string') &&
    missingGrants(capabilityGrants(manifest), allowed).length === 0
  return isAllowed ? undefined : 'plugin-permissions-missing'
}

/** `undefined` for a missing file. */
async function readRecord(dataDirectory: string, name: string) {
  // Only a missing file becomes `undefined`. A link in the path or broken JSON still throws, so it
  // isn't taken for a plugin that isn't installed.
  const path = await ownPath(dataDirectory, [name], 'file').catch(ifMissing(undefined))
  if (path === undefined) return undefined
  const value: unknown = JSON.parse(await readFile(path, 'utf8'))
  if (!isRecord(value)) throw new Error('Invalid migration source record')
  return value
}

/** A path in the plugin store that leads through no link. */
async function ownPath(dataDirectory: string, parts: string[], kind: 'file' | 'folder') {
  let path = dataDirectory
  for (const [index, part] of [STORE, ...parts].entries()) {
    path = join(path, part)
    const status = await lstat(path)
    // `STORE` comes first in the loop, so the last part has the index `parts.length`: for
    // ["index.json"], 0 is the store and 1 the file.
    const isFile = kind === 'file' && index === parts.length
    // `lstat` doesn't follow symbolic links, so one counts as neither file nor folder. The link
    // count also refuses a file that has a second hard link.
    if (isFile ? !status.isFile() || status.nlink !== 1 : !status.isDirectory())
      throw new Error('Invalid migration source path')
  }
  return path
}
