import type { ProjectSettingKind } from '#shared/projects/project-archive.ts'
import { projectTypePlugin } from '#shared/projects/project-file.ts'
import type { LocalFields } from '#shared/projects/project-record.ts'
import { PLUGIN_PROJECT_KINDS } from '#shared/projects/project-runtime.ts'
import { ProjectWorkspaceError } from '../errors.ts'
import type { LegacyLibrary } from '../legacy/story-assets.ts'
import { migrateStoryProjectFile } from '../legacy/story-migration.ts'
import { readProjectFile, writeProjectFile } from '../project-file.ts'
import { readFolderSettings } from './folder-settings.ts'

export type KnownType = Pick<LocalFields, 'type' | 'pluginType'>

/** The application's project type for the type in a project file. `kind` distinguishes cases that the file can't. */
export function typeFromFile(
  fileType: string,
  kind: ProjectSettingKind | undefined,
  known?: KnownType,
): KnownType {
  const plugin = projectTypePlugin(fileType)
  // Explicitly none, in place of one that the record still has.
  if (plugin === undefined) return { type: kind ?? 'general', pluginType: undefined }

  const pluginType =
    known?.pluginType?.id === fileType
      ? known.pluginType
      : { id: fileType, plugin, preview: 'native' as const }
  return { type: kindOfPluginType(fileType) ?? 'general', pluginType }
}

/** The type to write into a project's file, or `undefined` for kinds that the file can't express. */
export function fileTypeOf({ type, pluginType }: KnownType): string | undefined {
  if (pluginType) return pluginType.id
  return type === 'godot-game' || type === 'plugin' ? undefined : 'general'
}

/**
 * The type that a folder's project file names. A folder of an old interactive story becomes a web game first;
 * one of another type than `expected` is refused.
 */
export async function readFolderType(
  workspacePath: string,
  library: LegacyLibrary,
  expected?: string,
): Promise<{ type: string } | 'missing' | 'unreadable'> {
  const result = await readProjectFile(workspacePath, { acceptLegacyStory: true }).catch(
    () => 'unreadable' as const,
  )
  if (result === 'unreadable') return result
  if (!result) return 'missing'
  if (!result.ok) {
    if (!result.legacyStory) return 'unreadable'
    throw new ProjectWorkspaceError(`Invalid Story project file: ${result.issues.join('; ')}`)
  }

  const { type } = result.file
  if (expected !== undefined && type !== expected)
    throw new ProjectWorkspaceError(`The folder's brivalto.json says it is ${type}`)
  if (result.legacyStory)
    await migrateStoryProjectFile(workspacePath, library).catch((cause: Error) => {
      throw new ProjectWorkspaceError(`Cannot migrate Story project: ${cause.message}`, undefined, { cause })
    })
  return { type }
}

/** What the new-project dialog preselects for a folder; changes nothing. */
export async function projectFolderType(workspacePath: string): Promise<string | undefined> {
  const result = await readProjectFile(workspacePath, { acceptLegacyStory: true }).catch(() => undefined)
  if (!result?.ok) return undefined
  if (result.legacyStory) return 'web-game'
  const { type } = result.file
  if (type !== 'general') return kindOfPluginType(type) ?? type

  const settings = await readFolderSettings(workspacePath)
  if (typeof settings === 'string') return undefined
  const { kind = 'general' } = settings
  return kind === 'godot-game' || kind === 'plugin' ? undefined : kind
}

/** Gives a folder without a project file one that names the project's type. A plugin's type is named by its plugin. */
export async function nameFolderType(workspacePath: string, project: KnownType) {
  if (fileTypeOf(project) !== 'general') return
  try {
    if (await readProjectFile(workspacePath)) return
    await writeProjectFile(workspacePath, (file) => file, { type: 'general' })
  } catch {
    // The folder can't take the file now, or another writer made it meanwhile; the next save tries again.
  }
}

function kindOfPluginType(type: string) {
  return PLUGIN_PROJECT_KINDS['godot-game'] === type ? ('godot-game' as const) : undefined
}
