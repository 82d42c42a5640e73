import { TOOL_IDS, type ToolId } from '#shared/core/contracts.ts'

/** The tools that generate media, by their ids. */
export const PI_TOOL_NAMES: Readonly<Record<ToolId, string>> = {
  'generate-image': 'generate_image',
  'remove-image-background': 'remove_image_background',
  'image-to-3d': 'generate_3d_asset',
  'generate-video': 'generate_video',
  'animate-3d': 'animate_3d_asset',
  'generate-audio': 'generate_audio',
}
const CANVAS_GENERATION = 'generate_canvas_media'

/** Tools that may run for minutes, and several at once: each only adds files of its own. */
export const GENERATION_TOOL_NAMES: ReadonlySet<string> = new Set([
  ...Object.values(PI_TOOL_NAMES),
  CANVAS_GENERATION,
])

/** Tools that the lists below handle by name; any other tool of a session counts as an extension. */
export const PI_BUILTIN_TOOL_NAMES: ReadonlySet<string> = new Set([
  'read',
  'write',
  'edit',
  'bash',
  'powershell',
  'grep',
  'find',
  'ls',
  'web_fetch',
  'web_search',
  'update_plan',
  'questionnaire',
  'install_plugin',
  'fork_plugin',
  CANVAS_GENERATION,
])
/** Read-only extension tools. */
const PLANNING_EXTENSIONS = [
  'canvas_read',
  'project_guide',
  'panel_screenshot',
  'inspect_media_models',
  'asset_search',
]

export interface ToolChoice {
  enabledTools?: readonly ToolId[]
  /** Every tool that the session has. */
  registered?: readonly string[]
  webSearch?: boolean
  platform?: NodeJS.Platform
}

/** The tools that a turn may use. Names that the session doesn't have are ignored. */
export function projectPiToolNames(mode: 'normal' | 'planning', choice: ToolChoice = {}): string[] {
  if (mode === 'normal') return activePiToolNames(choice)
  const { registered = [], webSearch } = choice
  return [
    ...planningPiToolNames(webSearch),
    ...PLANNING_EXTENSIONS.filter((name) => registered.includes(name)),
  ]
}

export function activePiToolNames({
  enabledTools = TOOL_IDS,
  registered = [],
  webSearch = true,
  platform = process.platform,
}: ToolChoice = {}): string[] {
  const generation = Object.values(PI_TOOL_NAMES)
  const extensions = registered.filter(
    (name) => !generation.includes(name) && !PI_BUILTIN_TOOL_NAMES.has(name),
  )
  const onCanvas = enabledTools.length > 0 && registered.includes(CANVAS_GENERATION)
  return [
    ...new Set([
      ...extensions,
      'read',
      'write',
      'edit',
      'bash',
      // The framework registers it on every system, but it only runs on Windows.
      ...(platform === 'win32' ? ['powershell'] : []),
      'web_fetch',
      ...(webSearch ? ['web_search'] : []),
      'questionnaire',
      'update_plan',
      'install_plugin',
      'fork_plugin',
      ...enabledTools.map((id) => PI_TOOL_NAMES[id]),
      ...(onCanvas ? [CANVAS_GENERATION] : []),
    ]),
  ]
}

/** Tools that write nothing, or only through the service, though they may wait or run for minutes. */
const SEEN_TOOLS: ReadonlySet<string> = new Set([
  ...planningPiToolNames(),
  ...PLANNING_EXTENSIONS,
  ...GENERATION_TOOL_NAMES,
  'update_plan',
  'game_use',
  'browser_use',
])

/** Whether a tool may write files that the service doesn't learn of, as commands and MCP servers do. */
export function mayWriteUnseen(tool: string): boolean {
  return !SEEN_TOOLS.has(tool)
}

/** A planning turn reads and asks; nothing of it writes, generates or runs code. */
export function planningPiToolNames(webSearch = true): string[] {
  return ['read', 'grep', 'find', 'ls', 'web_fetch', ...(webSearch ? ['web_search'] : []), 'questionnaire']
}
