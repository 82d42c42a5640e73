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
/** The limit of a notice, and of the reason that a tool gate gives. */
export const HOOK_NOTICE_MAX_CHARS = 300
/** The most changed files that one "turn.completed" carries. */
export const HOOK_CHANGES_MAX = 500
/** The limit of a prompt that "image.beforeGenerate" sets. */
export const HOOK_PROMPT_MAX_CHARS = 8000

/** What "image.beforeGenerate" may change, in the order in which changes are checked and recorded. */
export const IMAGE_HOOK_CHANGE_FIELDS = [
  'prompt',
  'imageModel',
  'size',
  'resolution',
  'aspectRatio',
  'transparentBackground',
] as const
export type ImageHookField = (typeof IMAGE_HOOK_CHANGE_FIELDS)[number]

export function isPluginHook(value: unknown): value is PluginHook {
  return PLUGIN_HOOKS.some((hook) => hook === value)
}

/** The known hooks that a manifest lists, in its order. */
export function manifestHooks(manifest: { contributes?: { hooks?: unknown } }): PluginHook[] {
  return asList(manifest.contributes?.hooks).filter(isPluginHook)
}
