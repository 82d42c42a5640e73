import type { RuntimeEventData } from './event-data.ts'

// The vocabulary that service, shell and interface share. Lists stand in the order in which they are shown.

export const PROJECT_TYPE_IDS = ['general', 'web-game', 'asset-canvas', 'godot-game'] as const
export type ProjectTypeId = (typeof PROJECT_TYPE_IDS)[number]

export const PROJECT_PACKAGE_MANAGERS = ['npm', 'pnpm', 'yarn', 'bun'] as const
export type ProjectPackageManager = (typeof PROJECT_PACKAGE_MANAGERS)[number]

export const PREVIEW_VIEWPORTS = ['fit', 'tablet', 'mobile', 'mobile-landscape'] as const
export type BuiltinPreviewViewport = (typeof PREVIEW_VIEWPORTS)[number]

/** A device that a plugin adds: "publisher/name:device". */
export const PLUGIN_PREVIEW_DEVICE_PATTERN =
  '^[a-z0-9]+(?:-[a-z0-9]+)*/[a-z0-9]+(?:-[a-z0-9]+)*:[a-z0-9]+(?:-[a-z0-9]+)*$'
const MAX_PREVIEW_DEVICE_LENGTH = 200
const pluginPreviewDevice = new RegExp(PLUGIN_PREVIEW_DEVICE_PATTERN)

export function isBuiltinPreviewViewport(value: unknown): value is BuiltinPreviewViewport {
  return PREVIEW_VIEWPORTS.some((viewport) => viewport === value)
}

/** The plugin that a device names need not be installed any more. */
export function isPreviewViewport(value: unknown): value is string {
  if (isBuiltinPreviewViewport(value)) return true
  return (
    typeof value === 'string' && value.length <= MAX_PREVIEW_DEVICE_LENGTH && pluginPreviewDevice.test(value)
  )
}

export const PROJECT_FILE_OPEN_MODES = ['default', 'reveal', 'vscode', 'zed', 'text-editor'] as const
export type ProjectFileOpenMode = (typeof PROJECT_FILE_OPEN_MODES)[number]
export const PROJECT_FILE_EDITORS = { vscode: 'VS Code', zed: 'Zed' } as const

export const AGENT_REASONING_LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const
export type AgentReasoningLevel = (typeof AGENT_REASONING_LEVELS)[number]

/** Audio has three purposes, since an audio model as a rule makes only one of them. */
export const MEDIA_MODEL_USAGES = ['image', 'video', '3d', 'speech', 'sound-effect', 'music'] as const
export type MediaModelUsage = (typeof MEDIA_MODEL_USAGES)[number]

interface GenerationSettings {
  mediaGenerationOff?: readonly MediaModelUsage[]
  mediaModelDefaults?: Partial<Record<MediaModelUsage, unknown>>
}

/** Whether the agent may not generate this kind of media: the project's own choice goes before the global list. */
export function isMediaGenerationOff(
  usage: MediaModelUsage,
  project: GenerationSettings | undefined,
  globallyOff: readonly MediaModelUsage[],
): boolean {
  if (project?.mediaGenerationOff?.includes(usage)) return true
  if (project?.mediaModelDefaults?.[usage]) return false
  return globallyOff.includes(usage)
}

export const IMAGE_OUTPUT_FORMATS = ['webp', 'endpoint'] as const
/** The lowest polycount that a 3D request or a stored 3D setting may carry; models have narrower ranges. */
export const MODEL_3D_MIN_POLYCOUNT = 48
export const RESPONSES_TRANSPORT_MODES = ['auto', 'sse', 'websocket'] as const
export type ResponsesTransportMode = (typeof RESPONSES_TRANSPORT_MODES)[number]

export const CUSTOM_MODEL_APIS = [
  'openai-completions',
  'openai-responses',
  'anthropic-messages',
  'google-generative-ai',
  'google-vertex',
] as const
export type CustomModelApi = (typeof CUSTOM_MODEL_APIS)[number]
export const CUSTOM_IMAGE_MODEL_APIS = ['openai-completions', 'openai-responses'] as const
export const DISCOVERED_LANGUAGE_FIELDS = [
  'contextWindow',
  'maxTokens',
  'reasoning',
  'supportsImages',
] as const

/** The code of the answer to a text request while no language model is configured at all. */
export const NO_TEXT_MODEL = 'no_text_model'

export const IMAGE_SIZES = ['1024x1024', '1536x1024', '1024x1536'] as const
export const IMAGE_MAX_REFERENCE_IMAGES = 16
export const IMAGE_RESOLUTIONS = ['512', '1K', '2K', '4K'] as const
export const IMAGE_ASPECT_RATIOS = [
  '1:1',
  '2:3',
  '3:2',
  '3:4',
  '4:3',
  '4:5',
  '5:4',
  '9:16',
  '16:9',
  '21:9',
] as const
export const IMAGE_SIZE_ASPECT_RATIOS = {
  '1024x1024': '1:1',
  '1536x1024': '3:2',
  '1024x1536': '2:3',
} as const
export const IMAGE_OUTPUT_COUNTS = [1, 2, 3, 4] as const

export const VIDEO_ASPECT_RATIOS = [
  'adaptive',
  '21:9',
  '16:9',
  '4:3',
  '3:2',
  '1:1',
  '2:3',
  '3:4',
  '9:16',
  '9:21',
] as const
/** Reference images of a video are its first and last frames, or references. */
export const VIDEO_REFERENCE_MODES = ['frame', 'reference'] as const
export const VIDEO_RESOLUTIONS = ['480p', '720p', '768p', '1080p', '1K', '2K', '4K'] as const

export const TOOL_IDS = [
  'generate-image',
  'remove-image-background',
  'image-to-3d',
  'generate-video',
  'animate-3d',
  'generate-audio',
] as const
export type ToolId = (typeof TOOL_IDS)[number]

/** Clients drop events whose name isn't here, so a new type begins in this list. */
export const RUNTIME_EVENT_TYPES = [
  'conversations.changed',
  'conversation.renamed',
  'conversation.model.changed',
  'conversation.settings.changed',
  'project.renamed',
  'project.updated',
  'project.removed',
  'project.plugins.changed',
  'plugin.command.progress',
  'plugin.commands.running',
  'plugin.command.ended',
  'plugin.notice',
  'plugin.draft.capture',
  'plugin.panel.capture',
  'plugin.panel.capture.cancel',
  'plugin.page.tool',
  'plugin.page.tool.cancel',
  'plugin.panel.open',
  'project.files.changed',
  'preview.updated',
  'preview.picked',
  'preview.tuning',
  'agent.started',
  'agent.nativeActivity.changed',
  'checkpoint.created',
  'checkpoint.completed',
  'workspace.restored',
  'workspace.undone',
  'workspace.reapplied',
  'history.cleared',
  'item.started',
  'item.updated',
  'item.completed',
  'item.agentMessage.delta',
  'item.reasoning.textDelta',
  'agent.completed',
  'agent.cancelled',
  'agent.error',
  'prompt.queued',
  'prompt.steered',
  'prompt.removed',
  'scheduled.changed',
  'publish.started',
  'publish.completed',
  'publish.error',
] as const satisfies (keyof RuntimeEventData)[]
export type RuntimeEventType = (typeof RUNTIME_EVENT_TYPES)[number]
