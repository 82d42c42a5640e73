// Places in a project's workspace that belong to the application, from its root and with "/".

/** Travels with the project, except for `local` and `build` in it. Nothing here is the game's own file. */
export const PROJECT_DATA_DIRECTORY = '.brivalto'
/** Stays on this computer. */
export const PROJECT_LOCAL_DIRECTORY = '.brivalto/local'
/** What plugins build; made again when it is missing. */
export const PROJECT_BUILD_DIRECTORY = '.brivalto/build'

/** The project file at the workspace's root: the project's type, and how its plugins and Skills differ. */
export const PROJECT_FILE_NAME = 'brivalto.json'
export const PROJECT_SETTINGS_FILE = '.brivalto/settings.json'
export const ASSET_METADATA_FILE = '.brivalto/assets.json'
export const ASSET_PREVIEWS_DIRECTORY = '.brivalto/asset-previews'
export const MEDIA_JOBS_DIRECTORY = '.brivalto/jobs'
/** Media that the application made or copied in; a game uses it by copying it into its own files. */
export const PROJECT_MEDIA_DIRECTORY = '.brivalto/media'
/** Plugins that the project carries, each a whole package in "publisher/name". */
export const PROJECT_PLUGINS_DIRECTORY = '.brivalto/plugins'

/** The project's own Skills, and what begins the names of folders in which some of them are being changed. */
export const PROJECT_SKILLS_FOLDER = '.agents/skills'
export const SKILL_STAGING_PREFIX = '.skill-staging-'

export const AGENT_ATTACHMENTS_DIRECTORY = '.brivalto/local/attachments'
export const CONVERSATION_REFERENCES_DIRECTORY = '.brivalto/local/references'
export const PROJECT_PLUGIN_ERRORS_DIRECTORY = '.brivalto/local/plugin-errors'
export const AUTOMATIC_COVER_FILE = '.brivalto/local/cover-auto.webp'
// Only where older projects' caches are moved to. Legacy: before beta.5.5.
export const NODE_THUMBNAILS_DIRECTORY = '.brivalto/local/thumbnails'
export const STORY_RUNTIME_UPDATES_DIRECTORY = '.brivalto/local/story-runtime'

/** Marks a workspace whose packages were not all installed. */
export const INSTALL_PENDING_FILE = '.brivalto-install-pending'

/**
 * Where builds put their output, at the root only: a game may have folders of the same names further down. Some games
 * keep files of their own in one.
 */
export const BUILD_FOLDERS = ['dist', 'build', 'out'] as const

/**
 * Packages, and what development tools write while they run, in any folder. Only names that nobody gives to files of their
 * own.
 */
export const TOOL_FOLDERS: readonly string[] = [
  'node_modules',
  '.angular',
  '.astro',
  '.next',
  '.nuxt',
  '.parcel-cache',
  '.react-router',
  '.svelte-kit',
  '.turbo',
]

/**
 * Regenerable or machine-local paths, which neither the file history nor an archive includes, but for the archive's
 * media jobs and a game's own build folders.
 */
export const PASSING_WORKSPACE_PATHS = [
  ...BUILD_FOLDERS,
  '.godot',
  PROJECT_LOCAL_DIRECTORY,
  PROJECT_BUILD_DIRECTORY,
  MEDIA_JOBS_DIRECTORY,
  INSTALL_PENDING_FILE,
  '.data/agent-attachments', // Legacy: before beta.5.5.
  'canvas/jobs.json', // Legacy: before beta.5.13.
] as const

/** Files that travel with the project, but that going back to an earlier turn keeps as they are now. */
export const PROJECT_IDENTITY_FILES = [
  PROJECT_SETTINGS_FILE,
  '.brivalto/cover.webp',
  '.brivalto/cover-frozen.webp',
  '.brivalto/cover-state.json',
  '.brivalto/logo.webp',
] as const

/** The text of `.brivalto/.gitignore`. */
export const PROJECT_DATA_GITIGNORE = 'local/\nbuild/\n'

export function isProjectDataPath(path: string): boolean {
  return path === PROJECT_DATA_DIRECTORY || path.startsWith(`${PROJECT_DATA_DIRECTORY}/`)
}

export function isConversationReferencePath(path: string): boolean {
  return path.startsWith(`${CONVERSATION_REFERENCES_DIRECTORY}/`)
}

/** Whether the asset panel shows this file of the data folder. */
export function isProjectMediaPath(path: string): boolean {
  return isConversationReferencePath(path) || path.startsWith(`${PROJECT_MEDIA_DIRECTORY}/`)
}
