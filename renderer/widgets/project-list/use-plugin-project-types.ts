import type { ProjectTypeOption } from '#shared/projects/project-types.ts'
import { listProjectTypes } from '../../client/requests/plugins.ts'
import { useRead } from '../../client/use-read.ts'
import type { PluginProjectTypeOption } from './project-types.ts'

interface PluginProjectTypes {
  /** `undefined` until they have loaded. */
  types: PluginProjectTypeOption[] | undefined
  failed: boolean
  retry: () => void
}

/** The project types that installed plugins add. */
export function usePluginProjectTypes(enabled = true): PluginProjectTypes {
  const { data, error, reload } = useRead(
    ['plugin-project-types'],
    async () => ((await listProjectTypes()) as ProjectTypeOption[]).filter(isFromPlugin),
    { enabled },
  )
  return {
    types: enabled ? data : undefined,
    failed: enabled && error !== undefined,
    retry: () => void reload(),
  }
}

function isFromPlugin(option: ProjectTypeOption): option is PluginProjectTypeOption {
  return option.plugin !== undefined
}
