import type { PluginManifest } from '../manifest/schema.ts'
import type { PluginAdds } from '../plugin-package.ts'

/** What to add a plugin from. An uploaded archive has routes of its own. */
export type PluginSource =
  | { type: 'market'; id: string; version: string }
  | { type: 'github'; url: string; commit?: string }
  | { type: 'directory'; path: string; development?: true }

/** Where an installed version came from. An upload or a plain folder has none. */
export type PluginOrigin = GitHubOrigin | NpmOrigin | { type: 'development'; folder: string }

export interface GitHubOrigin {
  type: 'github'
  /** "owner/repo". */
  repository: string
  commit: string
  /** The tag of a signed release. */
  release?: string
  /** The branch or tag that the person named. */
  ref?: string
}

export interface NpmOrigin {
  type: 'npm'
  /** "npmjs", "npmmirror" or an address. */
  registry: string
  package: string
  version: string
}

/** What the person reviews before a plugin is added. */
export interface PluginSourcePreview {
  /** To install from, pinned to what was reviewed. */
  source?: PluginSource
  digest: string
  id: string
  version: string
  displayName: string
  description: string
  appWide: boolean
  /** Where it is turned on once added, if not in every project. */
  activation?: PluginManifest['activation']
  /** Grant strings. */
  asks: string[]
  adds: PluginAdds
  settings: boolean
  /** Newest first. */
  installedVersions: string[]
  /** Only for an installed plugin: what it asks beyond what the person allowed. */
  newAsks?: string[]
  origin?: PluginOrigin
}

/** The `code` of a refused review or add. */
export type PluginSourceErrorCode = 'needs-app-update' | 'needs-plugin-update' | 'official-publisher'

export type PluginUpdate =
  | { id: string; version: string; source: Extract<PluginSource, { type: 'market' }> }
  | { id: string; commit: string; source: Extract<PluginSource, { type: 'github' }> }

/** How an installed version got here. */
export interface PluginProvenance {
  preinstalled?: true
  origin?: PluginOrigin
  /** Why a folder in development could not be watched or added again. */
  developmentError?: string
}
