/*
 * Builds the tool list that outside agents see when they connect. Six session and job tools are
 * described here by hand. The project's own tools come in as definitions and pass a fixed
 * allowlist of names. publicTools joins the two groups, and listed turns the definitions into
 * plain listings through a ToolBridge. The code only describes tools and runs none of them.
 */
import { definedOnly } from '#shared/core/record.ts'
import { ToolBridge, type BridgeTool } from '../../agent-runtimes/session/tool-bridge.ts'
import type { ToolDefinition } from '../../tools/tool-definition.ts'

/** Sent to every client when it connects. */
export const INSTRUCTIONS = [
  "Brivalto's tools for game projects: image, video, 3D and audio generation with the person's configured providers, the Design and Asset Canvas, and playtesting the game in a real window.",
  'Every tool except list_projects and open_project acts on one Brivalto project. Working in a project folder selects it; otherwise call list_projects and open_project.',
  'Call inspect_media_models when you need to know the selected project’s effective model or its capabilities.',
  'Generation tools return their result when it is ready within about 45 seconds; otherwise they return a jobId. Call wait_job with it until the job finishes, and do not start the same generation again.',
  "Generated files are saved in the project workspace; results name each file's workspace-relative path. Read them with your own file tools.",
  'In a project with a canvas, media tools also put what they make on it and say which board and node; to redo one, call the tool again with that boardId and nodeId.',
].join('\n')

/** The project's tools that outside agents may call. Their names and schemas are a public contract. */
export const EXTERNAL_PROJECT_TOOLS: ReadonlySet<string> = new Set([
  'list_background_removal_models',
  'inspect_media_models',
  'generate_image',
  'remove_image_background',
  'generate_video',
  'generate_3d_asset',
  'animate_3d_asset',
  'generate_audio',
  'canvas_read',
  'canvas_edit',
  'project_guide',
  'generate_canvas_media',
  'asset_search',
  'game_use',
  'browser_use',
  'panel_screenshot',
  'web_fetch',
  'fork_plugin',
])

/**
 * The upper bound in wait_job's schema. INSTRUCTIONS and the timeoutSeconds description spell out
 * 45 as text, so a new value has to be written there too.
 */
export const MAX_WAIT_SECONDS = 45

/**
 * Spread into the object schemas below so that an argument they don't name fails validation
 * instead of being ignored.
 */
const closed = { additionalProperties: false }
const nothing = { type: 'object', properties: {}, ...closed }
const jobId = { type: 'string', minLength: 1, description: 'The jobId a generation tool returned' }
/**
 * Shared by the three job tools. wait_job spreads it and replaces only `properties`, so jobId
 * stays required there while timeoutSeconds is optional.
 */
const job = { type: 'object', properties: { jobId }, required: ['jobId'], ...closed }
const timeoutSeconds = {
  type: 'integer',
  minimum: 1,
  maximum: MAX_WAIT_SECONDS,
  description: 'How long to wait; defaults to 45',
}

/**
 * These need no ToolDefinition, as their schemas are written out in listing form. They skip the
 * allowlist, so whatever is added here is listed for every client.
 */
const OWN_TOOLS = [
  {
    name: 'list_projects',
    description:
      'List Brivalto projects with their ID, name, type and workspace folder, and which one this session uses.',
    inputSchema: nothing,
  },
  {
    name: 'open_project',
    description:
      'Use a Brivalto project for the rest of this session, chosen by its ID or by a folder inside its workspace.',
    inputSchema: {
      type: 'object',
      properties: {
        project: {
          type: 'string',
          minLength: 1,
          maxLength: 4096,
          description: 'Project ID or absolute workspace path',
        },
      },
      required: ['project'],
      ...closed,
    },
  },
  {
    name: 'get_project',
    description: 'Describe the project this session uses: ID, name, type and workspace folder.',
    inputSchema: nothing,
  },
  {
    name: 'get_job',
    description: "Report a generation job's status, with its result once finished, without waiting.",
    inputSchema: job,
  },
  {
    name: 'wait_job',
    description:
      'Wait for a generation job to finish and return its result. Returns the status again if it is still running after the wait.',
    inputSchema: { ...job, properties: { jobId, timeoutSeconds } },
  },
  {
    name: 'cancel_job',
    description: 'Cancel a running generation job. A provider may still charge for work it already started.',
    inputSchema: job,
  },
]

/**
 * `_meta` is taken out of the type, and listed leaves it out of the value by picking fields by
 * name.
 */
export type ListedTool = Omit<BridgeTool, '_meta'>

/** The same for every client, whichever project it uses. */
export function publicTools(definitions: readonly ToolDefinition[]): ListedTool[] {
  // Own tools come first, then the allowed ones in the order of `definitions`. An allowed name
  // without a definition is simply absent from the list, with no error.
  return [...OWN_TOOLS, ...listed(definitions.filter(({ name }) => EXTERNAL_PROJECT_TOOLS.has(name)))]
}

/**
 * Applies no allowlist of its own, so a caller that passes definitions directly gets all that the
 * bridge lists. A tool without an outputSchema has no such key, rather than one set to undefined.
 */
export function listed(tools: readonly ToolDefinition[]): ListedTool[] {
  return new ToolBridge(tools)
    .list()
    .map(({ name, description, inputSchema, outputSchema }) =>
      definedOnly({ name, description, inputSchema, outputSchema }),
    )
}
