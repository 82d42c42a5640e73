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
  /** The application's own types that `appliesTo` covers. */
  projectTypes?: readonly string[]
  /** The plugin would first have to be turned on in the project. */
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
  /** The Skill lies in the project's folder, where an outside agent finds it by itself. */
  fromProject?: boolean
}

/** What a prompt can name. */
export interface ComposerCapabilities {
  plugins: readonly ComposerPlugin[]
  skills: readonly ComposerSkill[]
}
