/*
 * Draws the icon of a single call's look and picks one icon for a whole group. A look with a
 * plugin gets that plugin's icon, and other looks bring a component along. For groups, fixed
 * priorities come first, then the tool's own icon, then the MCP servers.
 */
import {
  CodeIcon,
  EditIcon,
  FileTextIcon,
  GamepadIcon,
  PlugIcon,
  SearchIcon,
  SkillIcon,
  ToolboxIcon,
} from '../../ui/icons/icon-set.tsx'
import type { Icon } from '../../ui/icons/icon.tsx'
import { PluginIcon } from '../../widgets/plugins/plugin-icon.tsx'
import { useTimelineScope } from '../timeline/timeline-context.ts'
import type { ToolCall } from '../timeline/turn-display.ts'
import { GodotBrandIcon } from './godot-brand-icon.tsx'
import type { ToolLook } from './tool-labels.ts'
import { mcpServerBrand, pluginToolName, toolPresentation } from './tool-names.ts'

const SIZE = 13

export function ToolPresentationIcon({ look: { icon: ToolIcon, plugin } }: { look: ToolLook }) {
  const { plugins } = useTimelineScope()
  if (!plugin) return <ToolIcon size={SIZE} />
  // The scope's entry is preferred because the look carries just an id and a name. The look's own
  // plugin serves when the scope doesn't list it.
  const known = plugins.find(({ id }) => id === plugin.id) ?? plugin
  return (
    <span className="tool-plugin-icon">
      <PluginIcon plugin={known} name={plugin.displayName} size={SIZE} />
    </span>
  )
}

/**
 * The order is the priority, whatever the order of the calls: a bash call followed by an edit
 * gives the edit icon.
 */
const GROUP_ICONS: [icon: Icon, tools: string[]][] = [
  [SkillIcon, ['generate_image']],
  [EditIcon, ['edit', 'write']],
  [FileTextIcon, ['read', 'ls']],
  [SearchIcon, ['grep', 'find']],
  [CodeIcon, ['bash']],
  [GamepadIcon, ['game_use']],
]

/** The icon of a group's most significant call. */
export function toolGroupIcon(tools: readonly ToolCall[]): Icon {
  const own = tools.filter(({ type }) => type === 'dynamicToolCall')
  const [icon] = GROUP_ICONS.find(([, names]) => own.some(({ tool }) => names.includes(tool))) ?? []
  if (icon) return icon
  for (const { tool } of own) {
    // The plugin list is empty on purpose here: the shape of the name is enough to tell a plugin's
    // tool, and the name found is not used.
    const known = toolPresentation(tool)?.icon ?? (pluginToolName(tool, []) && PlugIcon)
    if (known) return known
  }
  const servers = tools.flatMap((item) => (item.type === 'mcpToolCall' ? [item.server] : []))
  if (servers.some(mcpServerBrand)) return GodotBrandIcon
  return servers.length > 0 ? PlugIcon : ToolboxIcon
}
