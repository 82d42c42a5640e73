import { lstat, realpath } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { ownEntry } from '#shared/core/record.ts'
import type { ManifestPanel } from '#shared/plugins/manifest/contributions-schema.ts'
import type { PluginManifest } from '#shared/plugins/manifest/schema.ts'
import { PLUGIN_UI_MAJORS } from '#shared/plugins/pages/component-versions.ts'
import type { ModuleTokens } from './module-tokens.ts'

interface Package {
  root: string
  manifest: PluginManifest
}

type Found = Package | undefined | Promise<Package | undefined>

export interface PageSources {
  index: { get(id: string, version: string): Package | undefined }
  /** The copy that a project carries, while the project uses it. */
  projectCopy: (projectId: string, pluginId: string) => Found
  /** A Plugin Builder workspace's draft as it is now. */
  draftPackage: (workspaceId: string) => Found
  modules: ModuleTokens
  sdkDirectory: string
}

export interface PagePackage {
  /** The path below which its files are served, with a slash at both ends. */
  base: string
  /** The plugin id whose module token it may use. */
  owner: string
  manifest: PluginManifest
}

export interface ServedFile {
  file: string
  /** The person's own work is only for sandboxed pages, whose origin is "null". */
  readers: '*' | 'null'
  /** For the files of a package, which are served with a policy. */
  page?: PagePackage
}

/** The file at a URL path. `undefined` or a rejection both mean that there is none. */
export async function servedFile(path: string, sources: PageSources): Promise<ServedFile | undefined> {
  const parts = decodeURIComponent(path).split('/').slice(1)
  if (parts.some((part) => part === '' || part.startsWith('.') || part.includes('\\'))) return undefined

  async function inPackage(found: Found, baseLength: number, owner: string, readers: ServedFile['readers']) {
    const rest = parts.slice(baseLength)
    const { root, manifest } = (await found) ?? {}
    if (!root || !manifest || !servable(manifest, rest.join('/'))) return undefined
    const base = `/${parts.slice(0, baseLength).map(policySegment).join('/')}/`
    return { file: await packageFile(root, rest), readers, page: { base, owner, manifest } }
  }

  const [first, second = '', third = '', fourth = ''] = parts
  switch (first) {
    case '_brivalto':
      return sdkFile(parts.slice(1).join('/'), sources.sdkDirectory)
    case '_modules':
      return projectModule(second, parts.slice(3), sources.modules) // the third part only makes the address new
    case '_copy':
      return inPackage(sources.projectCopy(second, `${third}/${fourth}`), 4, `${third}/${fourth}`, 'null')
    case '_draft':
      return inPackage(sources.draftPackage(second), 2, `_draft/${second}`, 'null')
    default:
      return inPackage(sources.index.get(`${first}/${second}`, third), 3, `${first}/${second}`, '*')
  }
}

/** A version may hold a "+", which addresses keep as it is. */
function policySegment(part: string) {
  return encodeURIComponent(part).replaceAll('%2B', '+')
}

const SDK_FILES = { 'plugin-ui.css': 'plugin-ui.css', 'plugin-ui.js': 'index.js' }
const COMPONENT = /^ui\/([^/]+)\/[a-z0-9-]{1,64}\.js$/

async function sdkFile(path: string, sdkDirectory: string): Promise<ServedFile | undefined> {
  const isComponent = PLUGIN_UI_MAJORS.includes(COMPONENT.exec(path)?.[1] ?? '')
  const name = isComponent ? path : ownEntry(SDK_FILES, path)
  return name ? { file: await realpath(join(sdkDirectory, name)), readers: '*' } : undefined
}

async function projectModule(token: string, parts: string[], modules: ModuleTokens) {
  const path = parts.join('/')
  const location = /\.m?js$/i.test(path) ? await modules.located(token) : undefined
  if (!location?.folders.some((folder) => path.startsWith(`${folder}/`))) return undefined
  return { file: await packageFile(location.root, parts), readers: 'null' as const }
}

/** Only the panels' folders and "assets/" are served: never the manifest, nor native code. */
export function servable(manifest: PluginManifest, relative: string): boolean {
  const pages = manifest.contributes?.panels?.map(entryPath) ?? []
  return (
    relative.startsWith('assets/') ||
    pages.some((page) => relative === page || relative.startsWith(`${posix.dirname(page)}/`))
  )
}

export function entryPath({ entry }: ManifestPanel): string {
  return entry.replace(/^\.\//, '')
}

/** Rejects when a part below the root is missing or a link. */
export async function packageFile(root: string, parts: string[]): Promise<string> {
  let path = await realpath(root)
  for (const part of parts) {
    path = join(path, part)
    if ((await lstat(path)).isSymbolicLink()) throw new Error(`${path} is a link`)
  }
  return path
}
