import type { ProjectTypeId } from '#shared/core/contracts.ts'
import type { ComposerPlugin } from '#shared/plugins/composer-capabilities.ts'
import { appWidePluginSuits, projectTypeForCreation } from '#shared/projects/project-runtime.ts'
import {
  HOME_PROJECT_TYPES,
  isBuiltInProjectType,
  projectTypeScope,
  type PluginProjectTypeOption,
} from '../../widgets/project-list/project-types.ts'

interface ChoiceInput {
  /** What the person chose, or what their folder looks like. */
  chosen?: string
  /** What the dialog was opened for. */
  requested: string
  /** The plugins that the first message names. */
  mentioned: readonly ComposerPlugin[]
  /** `undefined` while they load. */
  pluginTypes: readonly PluginProjectTypeOption[] | undefined
}

interface ProjectTypeChoice {
  /** The type that the project gets. */
  type: string
  builtInTypes: ProjectTypeId[]
  pluginTypes: PluginProjectTypeOption[]
  /** Whether the type suits every plugin that the message names. */
  suits: boolean
  /** No installed plugin offers the wanted type. */
  unavailable: boolean
  /** Plugins that the message needs and that new projects don't have on. */
  turnOn: string[]
}

export function chooseProjectType({
  chosen,
  requested,
  mentioned,
  pluginTypes: allPluginTypes,
}: ChoiceInput): ProjectTypeChoice {
  const suitsAll = (type: string) =>
    mentioned.every(({ appliesTo }) => appWidePluginSuits(appliesTo, projectTypeScope(type)))
  const builtInTypes = HOME_PROJECT_TYPES.filter(suitsAll)
  const pluginTypes = (allPluginTypes ?? []).filter(({ id }) => suitsAll(id))
  const offered: string[] = [...builtInTypes, ...pluginTypes.map(({ id }) => id)]

  const desired = chosen ?? requested
  const unavailable =
    !isBuiltInProjectType(desired) &&
    allPluginTypes !== undefined &&
    !allPluginTypes.some(({ id }) => id === desired)
  const ofMentioned = pluginTypes.find(({ plugin }) => mentioned.some(({ id }) => id === plugin.id))
  const type = unavailable
    ? desired
    : ([chosen, requested].find((each) => each !== undefined && offered.includes(each)) ??
      ofMentioned?.id ??
      offered[0] ??
      requested)

  const supplier = pluginTypes.find(({ id }) => id === type)?.plugin.id
  const turnOn = mentioned.filter(
    ({ id, off, appliesTo }) =>
      off && id !== supplier && appWidePluginSuits(appliesTo, projectTypeScope(type)),
  )
  return {
    type,
    builtInTypes,
    pluginTypes,
    suits: offered.includes(type),
    unavailable,
    turnOn: turnOn.map(({ id }) => id),
  }
}

/** Whether a failure to load the plugins' project types affects this choice. */
export function pluginTypesMatter(type: string, mentioned: readonly ComposerPlugin[]): boolean {
  const maySuitThem = ({ appliesTo }: ComposerPlugin) =>
    !appliesTo ||
    appliesTo.some((name) => name === 'general' || !isBuiltInProjectType(projectTypeForCreation(name)))
  return !isBuiltInProjectType(type) || mentioned.every(maySuitThem)
}
