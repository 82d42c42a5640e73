/*
 * Finds names for tools and recognises special kinds of them. A tool name is looked up in a table
 * of texts and icons, then tried as a plugin's tool, and at last split into readable words. MCP
 * servers are named in the same way, with two known server ids shown as Godot. The helpers that
 * change the case of a first letter are shared with the group summary.
 */
import { GODOT_MCP_SERVER_ID, GODOT_PLUGIN_MCP_SERVER_ID } from '#shared/agent/mcp.ts'
import { t } from '../../i18n/translate.ts'
import {
  BookIcon,
  BoxIcon,
  CameraIcon,
  GalleryIcon,
  GamepadIcon,
  GlobeIcon,
  GridIcon,
  ImportIcon,
  MaximizeIcon,
  MusicIcon,
  PlanIcon,
  PlugIcon,
  ProcessorIcon,
  QuestionIcon,
  RunningIcon,
  ScissorsIcon,
  SearchIcon,
  SkillIcon,
  UsersIcon,
  VideoIcon,
} from '../../ui/icons/icon-set.tsx'
import type { Icon } from '../../ui/icons/icon.tsx'
import type { ToolCall } from '../timeline/turn-display.ts'
import './texts.ts'
import './tool-texts.ts'

/** A plugin as far as the timeline names and draws it. */
export interface NamedPlugin {
  id: string
  displayName: string
}

/** Tools with words of their own: `timeline.tools.<key>` has a name, and the forms for running and done. */
const TOOL_TABLE = new Map<string, [key: string, icon: Icon]>([
  ['generate_image', ['generateImage', SkillIcon]],
  ['remove_image_background', ['removeBackground', ScissorsIcon]],
  ['crop_image', ['cropImage', MaximizeIcon]],
  ['image_grid_split', ['splitGrid', GridIcon]],
  ['recall_image', ['recallImage', GalleryIcon]],
  ['recall_history', ['recallHistory', SearchIcon]],
  ['generate_video', ['generateVideo', VideoIcon]],
  ['video_frame_strip', ['videoFrames', VideoIcon]],
  ['video_compose_frames', ['composeVideo', VideoIcon]],
  ['extract_gif_frames', ['gifFrames', GalleryIcon]],
  ['compose_gif', ['composeGif', GalleryIcon]],
  ['generate_3d_asset', ['generate3d', BoxIcon]],
  ['animate_3d_asset', ['animate3d', RunningIcon]],
  ['generate_audio', ['generateAudio', MusicIcon]],
  ['inspect_media_models', ['mediaModels', ProcessorIcon]],
  ['list_background_removal_models', ['mediaModels', ProcessorIcon]],
  ['canvas_read', ['canvasRead', GridIcon]],
  ['canvas_edit', ['canvasEdit', GridIcon]],
  ['canvas_check', ['canvasCheck', GridIcon]],
  ['canvas_initialize', ['canvasInit', GridIcon]],
  ['generate_canvas_media', ['canvasMedia', SkillIcon]],
  ['project_guide', ['projectGuide', BookIcon]],
  ['panel_screenshot', ['panelScreenshot', CameraIcon]],
  ['browser_use', ['browser', GlobeIcon]],
  ['web_fetch', ['webFetch', GlobeIcon]],
  ['questionnaire', ['questionnaire', QuestionIcon]],
  ['AskUserQuestion', ['questionnaire', QuestionIcon]], // Claude Code's
  ['spawn_agent', ['subagent', UsersIcon]],
  ['update_plan', ['updatePlan', PlanIcon]],
  ['install_plugin', ['installPlugin', PlugIcon]],
  ['fork_plugin', ['forkPlugin', PlugIcon]],
  ['plugin_manage', ['managePlugins', PlugIcon]],
  ['game_sdk_setup', ['gameSdk', GamepadIcon]],
  ['multiplayer_setup', ['multiplayerSetup', UsersIcon]],
  ['multiplayer_rules_test', ['multiplayerTest', UsersIcon]],
  ['asset_search', ['assetSearch', SearchIcon]],
  ['asset_use', ['assetUse', ImportIcon]],
  ['library_search', ['assetSearch', SearchIcon]],
  ['library_use', ['assetUse', ImportIcon]],
])

/**
 * Gives undefined for a tool outside the table, which callers take as the sign to try the plugin
 * name next. The texts are looked up on each call, since the table holds just keys and icons.
 */
export function toolPresentation(tool: string) {
  const [key, icon] = TOOL_TABLE.get(tool) ?? []
  if (!key || !icon) return undefined
  return {
    icon,
    name: t(`timeline.tools.${key}.name`),
    running: t(`timeline.tools.${key}.running`),
    // Without a count it gives the form for one call. With 3 it uses the doneMany text and fills
    // in the number.
    done: (count = 1) =>
      count === 1 ? t(`timeline.tools.${key}.done`) : t(`timeline.tools.${key}.doneMany`, { count }),
  }
}

/**
 * The tools whose open calls get a spinner in the artifact strip, and whose completed calls are
 * expected to carry an artifact.
 */
const GENERATING_TOOLS = ['generate_image', 'generate_video', 'generate_3d_asset', 'animate_3d_asset']

export function isGeneration(call: ToolCall): boolean {
  return call.type === 'dynamicToolCall' && GENERATING_TOOLS.includes(call.tool)
}

/** The agent was stopped while it waited. The output is paid for, and is put on the canvas when it arrives. */
export function isStillComing(call: ToolCall): boolean {
  // A completed generation without an artifact is the mark of this state. A failed one doesn't
  // count, nor does another tool that simply produces no artifact.
  return isGeneration(call) && call.status === 'completed' && call.artifact === undefined
}

/** "publisher__name__tool" is a plugin's tool. */
export function pluginToolName(tool: string, plugins: readonly NamedPlugin[]) {
  // Exactly three parts, none of them empty, are accepted. "acme__tiles__make_grid" gives the id
  // "acme/tiles" and the tool "Make grid", while "acme__tiles" and a name with four parts give
  // undefined.
  const [publisher, name, ownName, ...more] = tool.split('__')
  if (!publisher || !name || !ownName || more.length > 0) return undefined
  const id = `${publisher}/${name}`
  // A plugin that isn't in the list still gets a name, made from its part of the tool name:
  // "tiles" becomes "Tiles".
  const displayName = plugins.find((plugin) => plugin.id === id)?.displayName ?? humanizeToolName(name)
  return { plugin: { id, displayName }, tool: humanizeToolName(ownName) }
}

export function toolDisplayName(tool: string, plugins: readonly NamedPlugin[]): string {
  // The table goes first because its names are translated. The last step gives a string for
  // whatever name comes in, so a caller needs no fallback of its own.
  return toolPresentation(tool)?.name ?? pluginToolLabel(tool, plugins) ?? humanizeToolName(tool)
}

export function pluginToolLabel(tool: string, plugins: readonly NamedPlugin[]): string | undefined {
  const named = pluginToolName(tool, plugins)
  // Passes on the undefined of a name that isn't a plugin's, which lets toolDisplayName move on to
  // its next choice.
  return named && t('timeline.pluginTool', { plugin: named.plugin.displayName, tool: named.tool })
}

/**
 * Words with a fixed spelling. The keys are in lower case because words are lowered before they
 * are looked up.
 */
const SPELLED_WORDS = new Map([
  ['godot', 'Godot'],
  ['id', 'ID'],
  ['mcp', 'MCP'],
  ['uid', 'UID'],
  ['url', 'URL'],
])

/** "generateSprite_sheet" reads "Generate sprite sheet". */
export function humanizeToolName(identifier: string): string {
  // A space goes in where a small letter or digit meets a capital, and this has to happen before
  // the text is lowered, or the borders would be lost. A run of capitals is not split from the
  // word after it: "getURLPath" becomes "Get urlpath", while "get_url" becomes "Get URL".
  const words = identifier
    .replace(/([a-z0-9])([A-Z])/g, '$1 $2')
    .replace(/[_-]+/g, ' ')
    .trim()
    .toLowerCase()
    .split(/\s+/)
    .filter(Boolean)
  // A name of nothing but separators, or an empty one, leaves no words and would give an empty
  // label.
  if (words.length === 0) return 'Tool'
  // The fixed spelling wins at each position, so "node_id" gives "Node ID". Other words get a
  // capital just at the start.
  return words.map((word, at) => SPELLED_WORDS.get(word) ?? (at === 0 ? upperFirst(word) : word)).join(' ')
}

export function mcpToolLabel(server: string | undefined, tool: string): string {
  // A server "pixel_tools" with the tool "draw_line" reads "Pixel tools: Draw line".
  return `${mcpServerLabel(server)}: ${humanizeToolName(tool)}`
}

export function mcpServerLabel(server: string | undefined): string {
  // A call can come without a server, and the label then falls back to the general word.
  if (!server) return 'MCP'
  return mcpServerBrand(server) ? 'Godot' : humanizeToolName(server)
}

/**
 * Two ids stand for the same brand. Other servers, and a missing one, give undefined, so the
 * result also serves as a yes or no.
 */
export function mcpServerBrand(server: string | undefined): 'godot' | undefined {
  return server === GODOT_MCP_SERVER_ID || server === GODOT_PLUGIN_MCP_SERVER_ID ? 'godot' : undefined
}

export function upperFirst(text: string): string {
  // An empty text stays empty, because charAt gives an empty string past the end. The rest of the
  // text keeps its case.
  return text.charAt(0).toUpperCase() + text.slice(1)
}

export function lowerFirst(text: string): string {
  return text.charAt(0).toLowerCase() + text.slice(1)
}
