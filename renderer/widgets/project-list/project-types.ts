import { PROJECT_TYPE_IDS, type ProjectTypeId } from '#shared/core/contracts.ts'
import { defaultProjectName } from '#shared/projects/project-names.ts'
import { PLUGIN_PROJECT_KINDS } from '#shared/projects/project-runtime.ts'
import type { ProjectTypeOption } from '#shared/projects/project-types.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

/** A type that an installed plugin adds. */
export type PluginProjectTypeOption = ProjectTypeOption & Required<Pick<ProjectTypeOption, 'plugin'>>

/** What a new game can be without any plugin. The first is meant wherever no type is named. */
export const HOME_PROJECT_TYPES = ['web-game', 'general', 'asset-canvas'] as const
export const DEFAULT_PROJECT_TYPE = 'web-game'

/** For filters: "general" holds whatever is nothing more special, so it comes last. */
export const PROJECT_TYPE_OPTIONS = [
  ...PROJECT_TYPE_IDS.filter((type) => type !== 'general'),
  'general' as const,
].map((value) => ({ value, label: projectTypeLabel(value) }))

export function isBuiltInProjectType(type: string): type is ProjectTypeId {
  return PROJECT_TYPE_IDS.some((id) => id === type)
}

export function projectTypeLabel(type: string): string {
  return isBuiltInProjectType(type) || type === 'plugin' ? t(`projectType.${type}`) : type
}

export function builtInTypeDescription(type: string): string {
  return isBuiltInProjectType(type) ? t(`projectTypeDescription.${type}`) : ''
}

export function projectTypeTitle(type: string, pluginTypes: readonly PluginProjectTypeOption[]): string {
  if (isBuiltInProjectType(type)) return projectTypeLabel(type)
  return pluginTypes.find(({ id }) => id === type)?.title ?? type
}

export function projectTypeDescription(
  type: string,
  pluginTypes: readonly PluginProjectTypeOption[],
): string {
  if (isBuiltInProjectType(type)) return builtInTypeDescription(type)
  return pluginTypes.find(({ id }) => id === type)?.description ?? ''
}

/** What plugins are tested against that suit only some types of project. */
export function projectTypeScope(type: string): { type: string; pluginType?: { id: string } } {
  if (isBuiltInProjectType(type)) {
    const id = PLUGIN_PROJECT_KINDS[type]
    return id ? { type, pluginType: { id } } : { type }
  }
  const builtIn = Object.keys(PLUGIN_PROJECT_KINDS).find((kind) => PLUGIN_PROJECT_KINDS[kind] === type)
  return { type: builtIn ?? 'general', pluginType: { id: type } }
}

/** The part of a request for a new project that says its type. */
export function projectTypeRequest(type: string): { type: ProjectTypeId } | { projectType: string } {
  return isBuiltInProjectType(type) ? { type } : { projectType: type }
}

export const untitledProjectName = defaultProjectName

export const NEW_GAME_EVENT = 'brivalto:new-game'

export interface NewGameRequest {
  type?: string
  /** Where the dialog grows from. */
  from?: Pick<DOMRect, 'left' | 'top' | 'width' | 'height'>
}

/** Opens the new-game dialog from anywhere in the window. */
export function openNewGame({ type, from }: { type?: string; from?: Element } = {}) {
  const detail: NewGameRequest = { type, from: from?.getBoundingClientRect() }
  window.dispatchEvent(new CustomEvent(NEW_GAME_EVENT, { detail }))
}
