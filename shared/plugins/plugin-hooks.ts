import { asList } from '#shared/core/record.ts'

/** The events of a project that a plugin's native code can hear. */
export const PLUGIN_HOOKS = [
  'asset.added',
  'turn.completed',
  'build.started',
  'build.completed',
  'files.changed',
  'image.beforeGenerate',
  'tool.beforeCall',
  'tool.afterCall',
] as const
export type PluginHook = (typeof PLUGIN_HOOKS)[number]

export const PLUGIN_INSTRUCTIONS_MAX_CHARS = 8000

export function isPluginHook(value: unknown): value is PluginHook {
  return PLUGIN_HOOKS.some((hook) => hook === value)
}

/** The known hooks that a manifest lists, in its order. */
export function manifestHooks(manifest: { contributes?: { hooks?: unknown } }): PluginHook[] {
  return asList(manifest.contributes?.hooks).filter(isPluginHook)
}
