import type { ComposerCapabilities, ComposerPlugin } from '#shared/plugins/composer-capabilities.ts'

export const NO_CAPABILITIES: ComposerCapabilities = { plugins: [], skills: [] }

/** Plugins that only bring models or agents have nothing that a prompt could ask for. */
export function isMentionablePlugin({ roles }: Pick<ComposerPlugin, 'roles'>): boolean {
  return !roles || roles.includes('engines') || roles.includes('tools')
}

export function isEnginePlugin({ roles }: Pick<ComposerPlugin, 'roles'>): boolean {
  return roles?.includes('engines') ?? false
}
