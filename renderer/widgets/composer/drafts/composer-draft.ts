import type { UploadedAttachment } from '#shared/agent/api.ts'
import type { PluginMention, PromptReference } from '#shared/agent/turns.ts'
import type { AttachmentDraft } from '../attachments/attachment-drafts.ts'

export interface DesignReference {
  references: PromptReference[]
  context: { kind: 'design-document'; label: string; text: string }
}

/** A message that is being written. Each change makes a new object. */
export interface ComposerDraft {
  prompt: string
  mentions: readonly PluginMention[]
  /** The composer mentions it when it opens the draft. */
  selectedPlugin?: PluginMention
  extraPlugins?: readonly PluginMention[]
  /** Quoted text that the message is about. */
  reference?: { text: string }
  designReference?: DesignReference
  /** The message asks for a skill made of the conversation, or of its style. */
  skillRequest?: 'conversation' | 'style'
  planning: boolean
  attachments: readonly AttachmentDraft[]
  uploaded?: readonly Pick<UploadedAttachment, 'id' | 'batchId' | 'relativePath' | 'size'>[]
  /** Oldest first. The box is free for the next message meanwhile. */
  sending: readonly SendingMessage[]
  /** A new id asks the editor to take the focus. */
  focusRequestId?: string
}

/** The fields that sending clears. Plan mode stays. */
export const SENT_FIELDS = [
  'prompt',
  'mentions',
  'selectedPlugin',
  'extraPlugins',
  'attachments',
  'uploaded',
  'reference',
  'designReference',
  'skillRequest',
] as const satisfies (keyof ComposerDraft)[]

/** A message on its way to the service. It comes back into the box when the service doesn't take it. */
export interface SendingMessage extends Omit<ComposerDraft, 'sending'> {
  /** The text that the conversation will show. */
  text: string
  sentAt: number
  /** The service's answer never came, so that only the conversation tells whether it has the message. */
  interrupted?: true
}

export const EMPTY_DRAFT: ComposerDraft = {
  prompt: '',
  mentions: [],
  planning: false,
  attachments: [],
  sending: [],
}

/** Something that could be sent. */
export function hasContent({ prompt, attachments, uploaded, skillRequest }: ComposerDraft): boolean {
  return Boolean(prompt.trim() || attachments.length > 0 || uploaded?.length || skillRequest)
}
