import type { ProjectTypeId } from '#shared/core/contracts.ts'
import { BoxIcon, GalleryIcon, GamepadIcon, GlobeIcon } from '../../ui/icons/icon-set.tsx'
import type { Option } from '../../ui/kit/choices.tsx'
import { builtInTypeDescription, projectTypeLabel, type PluginProjectTypeOption } from './project-types.ts'
import './project-type-marks.css'

const ICONS: Partial<Record<string, typeof GlobeIcon>> = {
  general: GamepadIcon,
  'web-game': GlobeIcon,
  'asset-canvas': GalleryIcon,
}

export function ProjectTypeIcon({ type, size = 14 }: { type: string; size?: number }) {
  const TypeIcon = ICONS[type]
  if (TypeIcon) return <TypeIcon size={size} />
  return <span className="project-type-godot-icon" style={{ width: size, height: size }} aria-hidden />
}

export function ProjectTypeMark({ type }: { type: string }) {
  return (
    <span className={`project-type-mark is-${type}`}>
      <ProjectTypeIcon type={type} size={13} />
    </span>
  )
}

export function PluginTypeMark() {
  return (
    <span className="project-type-mark is-plugin">
      <BoxIcon size={13} />
    </span>
  )
}

/** The choices of a list of project types. */
export function projectTypeOptions(
  builtIn: readonly ProjectTypeId[],
  pluginTypes: readonly PluginProjectTypeOption[],
): Option[] {
  return [
    ...builtIn.map((type) => ({
      value: type,
      label: projectTypeLabel(type),
      description: builtInTypeDescription(type),
      icon: <ProjectTypeMark type={type} />,
    })),
    ...pluginTypes.map(({ id, title, description }) => ({
      value: id,
      label: title,
      ...(description && { description }),
      icon: <PluginTypeMark />,
    })),
  ]
}

/** The type as a small mark: its name is the tooltip. */
export function ProjectTypeBadge({ type }: { type: string }) {
  const label = projectTypeLabel(type)
  return (
    <span className="project-type-badge" role="img" aria-label={label} title={label}>
      <ProjectTypeIcon type={type} />
    </span>
  )
}
