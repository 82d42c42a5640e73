import { useEffect, useState } from 'react'
import type { ProjectTypeOption } from '#shared/projects/project-types.ts'
import { listProjectTypes } from '../../client/requests/plugins.ts'
import type { PluginProjectTypeOption } from './project-types.ts'

interface PluginProjectTypes {
  /** Nothing until they have loaded. */
  types: PluginProjectTypeOption[] | undefined
  failed: boolean
  retry: () => void
}

/** The project types that installed plugins add. */
export function usePluginProjectTypes(enabled = true): PluginProjectTypes {
  const [attempt, setAttempt] = useState(0)
  const [types, setTypes] = useState<PluginProjectTypeOption[]>()
  const [failedAttempt, setFailedAttempt] = useState<number>()
  useEffect(() => {
    if (!enabled) return
    let gone = false
    listProjectTypes().then(
      (options) => !gone && setTypes((options as ProjectTypeOption[]).filter(isFromPlugin)),
      () => !gone && setFailedAttempt(attempt),
    )
    return () => {
      gone = true
    }
  }, [enabled, attempt])
  return {
    types: enabled ? types : undefined,
    failed: enabled && failedAttempt === attempt,
    retry: () => setAttempt(attempt + 1),
  }
}

function isFromPlugin(option: ProjectTypeOption): option is PluginProjectTypeOption {
  return option.plugin !== undefined
}
