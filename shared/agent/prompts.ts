// What a message to the agent carries beside its text.

export const PROMPT_IMAGE_MEDIA_TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif'] as const
export type PromptImageMediaType = (typeof PROMPT_IMAGE_MEDIA_TYPES)[number]

export interface PromptImage {
  mediaType: PromptImageMediaType
  /** Base64; empty once the image left the service, which then gives `url`. */
  data: string
  url?: string
  /** The attachment's relative path. */
  name?: string
}

export interface PluginMention {
  name: string
  displayName: string
  marketplaceId: string
}

export interface PromptReference {
  type: 'workspace-file'
  /** Relative to the workspace. */
  path: string
}

export const ATTACHMENT_KINDS = [
  'image',
  'text',
  'document',
  'audio',
  'video',
  'model',
  'archive',
  'binary',
] as const
export type AttachmentKind = (typeof ATTACHMENT_KINDS)[number]

export interface ConversationAttachment {
  name: string
  relativePath: string
  size: number
  kind: AttachmentKind
  mediaType?: string
}

export interface ContextLabel {
  kind: 'design-document' | 'canvas-board' | 'preview-element' | 'plugin-panel' | 'skill-request'
  label: string
}

/** The plugin ("publisher/name") that supplied a message instead of the person. */
export interface PromptSource {
  plugin: string
}

export type PromptMode = 'normal' | 'planning'
