import type { InterfaceLocale } from '#shared/core/interface-locale.ts'
import { PLUGIN_PROJECT_KINDS } from '#shared/projects/project-runtime.ts'
import type { ProjectKind, ProjectTypeOption } from '#shared/projects/project-types.ts'

export interface NewTypedProject {
  folder: string
  type: string
  name: string
  /** Versions of the plugins that the project begins with. */
  plugins: Record<string, string>
  signal: AbortSignal
}

/** The types of project that installed plugins add. */
export interface PluginProjectTypes {
  available(locale: InterfaceLocale): Promise<ProjectTypeOption[]>
  /** The types whose marker files a folder holds. */
  recognize(folder: string): Promise<ProjectTypeOption[]>
  /** Fills an empty folder with a new project. */
  create(project: NewTypedProject): Promise<void>
  /** Adopts a folder that already holds such a project. */
  adopt(project: { folder: string; type: string }): Promise<void>
  /** What the folder's project file names, if a plugin provides it. */
  kindAt(folder: string): Promise<ProjectKind | undefined>
}

const GENERAL_TITLE: Record<InterfaceLocale, string> = { en: 'General', 'zh-CN': '通用' }

/** Every type that a new project can have, the application's own first. */
export async function availableProjectTypes(
  plugins: PluginProjectTypes,
  locale: InterfaceLocale = 'en',
): Promise<ProjectTypeOption[]> {
  const general: ProjectTypeOption = { id: 'general', title: GENERAL_TITLE[locale], creates: 'template' }
  return [general, ...(await plugins.available(locale))]
}

/** The plugin type that a folder matches, if exactly one does. With several, the person chooses. */
export async function recognizedType(
  plugins: PluginProjectTypes,
  folder: string,
): Promise<string | undefined> {
  const types = await plugins.recognize(folder).catch(() => [])
  return types.length === 1 ? types[0]!.id : undefined
}

export function projectKind({ id, plugin, preview }: ProjectTypeOption): ProjectKind {
  if (!plugin || !preview) return { kind: 'general' }
  const kind = id === PLUGIN_PROJECT_KINDS['godot-game'] ? 'godot-game' : 'general'
  return { kind, pluginType: { id, plugin: plugin.id, preview } }
}
