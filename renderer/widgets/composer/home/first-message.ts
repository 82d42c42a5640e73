import type { PluginMention } from '#shared/agent/turns.ts'
import type { AttachmentDraft } from '../attachments/attachment-drafts.ts'

/** What the person writes before its project exists. */
export interface FirstMessage {
  prompt: string
  mentions: PluginMention[]
  attachments: AttachmentDraft[]
  mode: 'planning' | 'normal'
  /** The type that the project shall have: built in, or a plugin's. */
  type: string
}

/** What the new-game dialog gives the prompt box in it. */
export interface HomeComposerBoxProps {
  draftKey: string
  placeholder: string
  type: string
  /** The type is a plugin's that isn't known yet: sending waits. */
  typePending: boolean
  /** The project is being made. */
  disabled: boolean
  autoFocus: boolean
  /** Offered when there is no model to answer. */
  onConnectModel: () => void
  /** `clearDraft` empties the box once the project is there. */
  onSubmit: (firstMessage: FirstMessage, clearDraft: () => void) => void
}
