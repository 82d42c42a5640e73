/** Lowercase words joined by single hyphens, as the source of a regular expression. */
export const SLUG_SOURCE = '[a-z0-9]+(?:-[a-z0-9]+)*'
export const SLUG_MAX_LENGTH = 64
const SLUG_PATTERN = new RegExp(`^${SLUG_SOURCE}$`)

export const PLUGIN_ID_PATTERN = `^${SLUG_SOURCE}/${SLUG_SOURCE}$`
export const PLUGIN_ID_MAX_LENGTH = 129
const pluginId = new RegExp(PLUGIN_ID_PATTERN)

/** The application's own plugins. */
export const BRIVALTO_PUBLISHER = 'brivalto'
/** Plugins that the person makes in the Plugin Builder. */
export const PERSONAL_PUBLISHER = 'personal'
/** Plugins made inside one project, which only that project carries. */
export const PROJECT_PUBLISHER = 'project'
/** A package that is added from outside may not use these. */
export const RESERVED_PUBLISHERS: ReadonlySet<string> = new Set([
  BRIVALTO_PUBLISHER,
  PERSONAL_PUBLISHER,
  PROJECT_PUBLISHER,
])

/** "publisher/name". An id that passes is safe to use as two folder names. */
export function isPluginId(id: string): boolean {
  return id.length <= PLUGIN_ID_MAX_LENGTH && pluginId.test(id)
}

/** Whether a value can be the id of something that a plugin adds: a command, a panel, a project type. */
export function isSlug(value: unknown): value is string {
  return typeof value === 'string' && value.length <= SLUG_MAX_LENGTH && SLUG_PATTERN.test(value)
}
