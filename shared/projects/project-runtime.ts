import { PROJECT_TYPE_IDS } from '#shared/core/contracts.ts'
import { ownEntry } from '#shared/core/record.ts'
import type { PreviewSettings } from '#shared/preview/preview-settings.ts'
import type { PluginProjectType, ProjectRecord, ProjectType } from './project-record.ts'

/** Kinds of project that are a plugin's type now, though the application still names them. */
export const PLUGIN_PROJECT_KINDS: Readonly<Record<string, string>> = {
  'godot-game': 'brivalto/godot:godot-game',
}

type Kind = Pick<ProjectRecord, 'type' | 'pluginType' | 'webPreviewEnabled'>
type RunSettings = Kind &
  PreviewSettings &
  Pick<ProjectRecord, 'startupDirectory' | 'startupScript' | 'packageManager'>

export function isProjectType(value: unknown): value is ProjectType {
  return value === 'plugin' || PROJECT_TYPE_IDS.some((type) => type === value)
}

/** Whether workspaces of this type can use the platform's web runtime: run settings, builds and publishing. */
export function isWebRuntimeProjectType(type: string): boolean {
  return type === 'web-game' || type === 'general'
}

export function buildsWebPreview(project: { pluginType?: PluginProjectType } | undefined): boolean {
  return project?.pluginType?.preview === 'web-build'
}

/** Whether the project can have a web preview at all, ready or not. */
export function supportsWebPreview(project: Kind | undefined): boolean {
  if (!project) return false
  if (buildsWebPreview(project)) return true
  if (project.pluginType?.preview === 'native') return false
  return project.type === 'web-game' || (project.type === 'general' && project.webPreviewEnabled === true)
}

export function projectTypeForCreation(type: string): string {
  return ownEntry(PLUGIN_PROJECT_KINDS, type) ?? type
}

/** Whether a plugin made for these types suits a project type, under either of its names. */
export function pluginAppliesTo(appliesTo: readonly string[] | undefined, type: string): boolean {
  if (!appliesTo) return true
  const aliases = Object.entries(PLUGIN_PROJECT_KINDS).filter((names) => names.includes(type))
  return [type, ...aliases.flat()].some((name) => appliesTo.includes(name))
}

/** Whether a plugin that is on for every project suits this one. */
export function appWidePluginSuits(
  appliesTo: readonly string[] | undefined,
  project: { type: string; pluginType?: Pick<PluginProjectType, 'id'> },
): boolean {
  if (pluginAppliesTo(appliesTo, project.type)) return true
  return Boolean(project.pluginType && appliesTo?.includes(project.pluginType.id))
}

/** Whether a running preview must start again after this change. */
export function webPreviewSettingsChanged(before: RunSettings, after: RunSettings): boolean {
  const mode = before.previewMode ?? 'auto'
  if (
    supportsWebPreview(before) !== supportsWebPreview(after) ||
    (before.startupDirectory ?? '.') !== (after.startupDirectory ?? '.') ||
    mode !== (after.previewMode ?? 'auto') ||
    before.previewPort !== after.previewPort
  )
    return true

  switch (mode) {
    case 'static':
      return false
    case 'command':
      return (before.previewCommand ?? '').trim() !== (after.previewCommand ?? '').trim()
    case 'auto':
    case 'script':
      return (
        (before.startupScript ?? 'dev') !== (after.startupScript ?? 'dev') ||
        before.packageManager !== after.packageManager ||
        JSON.stringify(before.previewArguments) !== JSON.stringify(after.previewArguments)
      )
  }
}

/** Whether the project may run its own code unasked: made here, or already played or talked to. */
export function projectEngaged(project: Pick<ProjectRecord, 'origin' | 'engagedAt'>): boolean {
  return project.origin === undefined || project.engagedAt !== undefined
}

/** Why the game may not start unasked; `undefined` when it may. */
export function startRefusal(
  project: Pick<ProjectRecord, 'origin' | 'engagedAt' | 'startChangedBy'>,
): string | undefined {
  if (!projectEngaged(project)) return PROJECT_NOT_STARTED
  if (project.startChangedBy === undefined) return undefined
  return `${project.startChangedBy} changed what runs when the game starts, so it runs only once the person starts it.`
}

export const PROJECT_NOT_STARTED = 'This project came from elsewhere and runs only once the person starts it.'
