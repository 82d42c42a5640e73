import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

interface PublishFlags {
  publishing: boolean
  agentBusy: boolean
  /** How many plugins offer to publish the project. */
  plugins: number
}

interface PublishButtonState {
  disabled: boolean
  label: string
  /** The application itself can publish the project. */
  builtIn: boolean
}

/** `undefined` for a project that has nothing to publish. */
export function publishButtonState(
  { type, pluginType }: Pick<ProjectRecord, 'type' | 'pluginType'>,
  { publishing, agentBusy, plugins }: PublishFlags,
): PublishButtonState | undefined {
  if (type === 'asset-canvas' && plugins === 0) return undefined
  const builtIn = type !== 'asset-canvas' && type !== 'godot-game' && pluginType?.preview !== 'native'
  const label =
    type === 'godot-game' && plugins === 0
      ? 'workspace.godotPublishing'
      : publishing
        ? 'workspace.publishing'
        : 'workspace.publish'
  return { disabled: (!builtIn && plugins === 0) || publishing || agentBusy, label: t(label), builtIn }
}
