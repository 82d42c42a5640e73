const PLUGIN_ID_PATTERN = /^[a-z0-9]+(?:-[a-z0-9]+)*\/[a-z0-9]+(?:-[a-z0-9]+)*$/
const MAX_PLUGIN_ID_LENGTH = 129

/** "publisher/name". An id that passes is safe to use as two folder names. */
export function isPluginId(id: string): boolean {
  return id.length <= MAX_PLUGIN_ID_LENGTH && PLUGIN_ID_PATTERN.test(id)
}
