/*
 * Turns a tool call into the icon and the words that stand for it, while it runs and after it has
 * ended. toolLook is the core: MCP calls are handled first, then the built-in tools, then tools
 * with texts of their own, then plugin tools, and a name made readable is the last resort.
 * Separate labels cover calls still being prepared and the shorter line of a group. Many text keys
 * are put together from a verb and a form, so a new verb needs its texts for each form.
 */
import { t } from '../../i18n/translate.ts'
import {
  CodeIcon,
  FileTextIcon,
  GamepadIcon,
  EditIcon,
  PlugIcon,
  SearchIcon,
  ToolboxIcon,
} from '../../ui/icons/icon-set.tsx'
import type { Icon } from '../../ui/icons/icon.tsx'
import type { ToolCall } from '../timeline/turn-display.ts'
import { GodotBrandIcon } from './godot-brand-icon.tsx'
import { argumentList, argumentPath, argumentQuery, argumentText } from './tool-arguments.ts'
import {
  humanizeToolName,
  isStillComing,
  mcpServerBrand,
  mcpToolLabel,
  pluginToolLabel,
  pluginToolName,
  toolDisplayName,
  toolPresentation,
  type NamedPlugin,
} from './tool-names.ts'
import './tool-texts.ts'

/** How a tool call looks in one line. */
export interface ToolLook {
  /**
   * Required even with a plugin, although ToolPresentationIcon then draws the plugin's icon.
   */
  icon: Icon
  label: string
  /** Its own icon is drawn instead. */
  plugin?: NamedPlugin
}

export function runningToolPresentation(item: ToolCall, plugins: readonly NamedPlugin[]): ToolLook {
  return toolLook(item, plugins, false)
}

export function finishedToolPresentation(item: ToolCall, plugins: readonly NamedPlugin[]): ToolLook {
  return toolLook(item, plugins, true)
}

function toolLook(item: ToolCall, plugins: readonly NamedPlugin[], done: boolean): ToolLook {
  const { tool } = item
  // The type decides before the name does, so a server's tool called "edit" isn't taken for the
  // built-in one.
  if (item.type === 'mcpToolCall') {
    const icon = mcpServerBrand(item.server) ? GodotBrandIcon : PlugIcon
    return { icon, label: mcpToolLabel(item.server, tool) }
  }
  switch (tool) {
    case 'bash': {
      const command = argumentText(item, 'command') ?? t('timeline.detail.command')
      return { icon: CodeIcon, label: t(done ? 'timeline.ran' : 'timeline.running', { command }) }
    }
    case 'edit':
      return { icon: EditIcon, label: targetLabel(item, done ? 'edited' : 'editing') }
    case 'write':
      // A write changes its icon and verb when it ends: it is "writing" while it runs and shares
      // "edited" with the edit tool afterwards.
      return done
        ? { icon: EditIcon, label: targetLabel(item, 'edited') }
        : { icon: FileTextIcon, label: targetLabel(item, 'writing') }
    case 'read':
      return { icon: FileTextIcon, label: targetLabel(item, done ? 'read' : 'reading') }
    case 'ls':
      return { icon: FileTextIcon, label: targetLabel(item, done ? 'listed' : 'listing') }
    case 'grep':
      return { icon: SearchIcon, label: searchLabel(item, done ? 'searchedFor' : 'searchingFor') }
    case 'find':
      return { icon: SearchIcon, label: searchLabel(item, done ? 'searchedFor' : 'finding') }
    case 'web_search':
      return { icon: SearchIcon, label: searchLabel(item, done ? 'searchedWeb' : 'searchingWeb') }
    case 'game_use':
      return { icon: GamepadIcon, label: playtestStepLabel(item, done) }
  }
  const own = toolPresentation(tool)
  // Must come before the next line, which would call a generation done although its artifact
  // hasn't arrived.
  if (own && done && isStillComing(item)) return { icon: own.icon, label: t('timeline.stillComing') }
  if (own) return { icon: own.icon, label: done ? own.done() : own.running }
  const plugin = pluginToolName(tool, plugins)
  // The label can't be undefined here, since pluginToolLabel parses the same name with the same
  // plugins that just gave a match.
  if (plugin) return { icon: PlugIcon, label: pluginToolLabel(tool, plugins)!, plugin: plugin.plugin }
  const name = humanizeToolName(tool)
  // While the tool runs, its bare name is the label; the wording for a used tool is added at the
  // end.
  return { icon: ToolboxIcon, label: done ? t('timeline.used', { tool: name }) : name }
}

function targetLabel(item: ToolCall, verb: string) {
  const target = argumentPath(item)
  return target ? t(`timeline.target.${verb}.with`, { target }) : t(`timeline.target.${verb}.without`)
}

function searchLabel(item: ToolCall, verb: string) {
  const query = argumentQuery(item)
  const target = argumentPath(item)
  // Four forms, by what is known: a query "jump" with the path "src" gives queryIn, the query
  // alone gives query, the path alone filesIn, and neither gives files.
  const form = query ? (target ? 'queryIn' : 'query') : target ? 'filesIn' : 'files'
  return t(`timeline.search.${verb}.${form}`, { query, target })
}

const PLAYTEST_OPERATIONS = ['open', 'inspect', 'capture', 'close']

/**
 * Names the step by its operation. The list guards the text key, so a missing or unfamiliar
 * operation gets the general text instead of a key that may not exist.
 */
export function playtestStepLabel(item: ToolCall, finished: boolean): string {
  const form = finished ? 'done' : 'running'
  const operation = argumentText(item, 'operation') ?? ''
  if (PLAYTEST_OPERATIONS.includes(operation)) return t(`timeline.playtest.${operation}.${form}`)
  if (operation !== 'act') return t(`timeline.playtest.other.${form}`)
  // An "act" step with exactly one action gets the singular. A missing or empty list takes the
  // plural form, as several actions do.
  const isOne = argumentList(item, 'actions').length === 1
  return t(`timeline.playtest.${isOne ? 'action' : 'actions'}.${form}`)
}

/**
 * Names that have a text of their own under "timeline.preparing". Adding one here without its text
 * would break the label.
 */
const PREPARED_TOOLS = ['bash', 'read', 'write', 'edit', 'web_search', 'mcp', 'game_use', 'tool']

/** The label while a call's arguments are still streaming. */
export function preparingToolLabel(tool: string, plugins: readonly NamedPlugin[]): string {
  return PREPARED_TOOLS.includes(tool)
    ? t(`timeline.preparing.${tool}`)
    : t('timeline.preparing.other', { tool: toolDisplayName(tool, plugins) })
}

/**
 * Reads, edits, searches and the like get a fixed text without a file name, which is what keeps
 * the line steady as one call follows another.
 */
const GROUP_LABELS = new Map([
  ['edit', 'edit'],
  ['write', 'edit'],
  ['read', 'read'],
  ['grep', 'search'],
  ['find', 'search'],
  ['ls', 'list'],
  ['web_search', 'web'],
])

/** What a group says while this is its running call: short, so that it doesn't flicker from file to file. */
export function toolGroupLabel(
  item: ToolCall,
  runningLabel: string,
  plugins: readonly NamedPlugin[],
): string {
  // MCP calls and tools outside the map keep the label of the running call, as there is no group
  // text for them.
  if (item.type === 'mcpToolCall') return runningLabel
  const group = GROUP_LABELS.get(item.tool)
  if (group) return t(`timeline.group.${group}`)
  return item.status === 'preparing' ? preparingToolLabel(item.tool, plugins) : runningLabel
}

/** The call is ready and waits for others of its group. */
export function isQueuedToolCall(item: ToolCall): boolean {
  // The arguments tell two kinds of preparing apart: while they are undefined the call is still
  // being put together, and once they are set it is waiting to run.
  return item.type === 'dynamicToolCall' && item.status === 'preparing' && item.arguments !== undefined
}
