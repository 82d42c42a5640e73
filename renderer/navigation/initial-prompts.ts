import type { UploadedAttachment } from '#shared/agent/api.ts'
import type { PluginMention } from '#shared/agent/turns.ts'

/** The message that a project was created with. */
export interface InitialPrompt {
  /** Settles once the service has taken or refused it. */
  answer: Promise<void>
  projectId: string
  conversationId: string
  prompt: string
  mentions: PluginMention[]
  mode: 'planning' | 'normal'
  attachments: UploadedAttachment[]
}

/** A prompt to begin a new conversation with, which the person still edits and sends. */
export interface InitialDraft {
  conversationId: string
  draft: { prompt: string; mentions: PluginMention[]; skillRequest?: 'conversation' | 'style' }
}

interface PluginTry {
  mention?: PluginMention
  /** The id of a plugin that the project must have on. */
  turnOn?: string
  newProjectType?: string
  skillRequest?: 'conversation' | 'style'
}

/** Opens a conversation with a prompt that uses a plugin or a skill, in a project of its own if none is given. */
export type OnTryPlugin = (what: PluginTry, text: string, projectId?: string) => Promise<void>
