import type { PluginRole } from './plugin-roles.ts'

/** A plugin that a prompt can name. */
export interface ComposerPlugin {
  /** "publisher/name" */
  id: string
  name: string
  displayName: string
  description: string
  marketplaceId: string
  marketplaceDisplayName?: string
  roles?: readonly PluginRole[]
  icon?: { type: string; path: string }
  iconRevision?: string
  /** The types of project that it is made for; without them it suits all. */
  appliesTo?: readonly string[]
  /** Those of the application's own types that `appliesTo` covers. */
  projectTypes?: readonly string[]
  /** It would first have to be turned on in the project. */
  off?: boolean
  /** The grant strings that turning it on would allow. */
  asks?: readonly string[]
}

export interface ComposerSkill {
  name: string
  displayName?: string
  description: string
  /** The plugin that it comes with. */
  pluginDisplayName?: string
  marketplaceDisplayName?: string
  /** It lives in the project itself. */
  fromProject?: boolean
}

/** What a prompt can name. */
export interface ComposerCapabilities {
  plugins: readonly ComposerPlugin[]
  skills: readonly ComposerSkill[]
}
