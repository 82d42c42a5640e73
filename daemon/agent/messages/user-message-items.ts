import type { ConversationAttachment, PluginMention, PromptImage, ThreadItem } from '#shared/agent/turns.ts'
import { promptContextLabels } from './prompt-context.ts'

interface MessageParts {
  source?: { plugin: string }
  mentions: PluginMention[]
  images: PromptImage[]
  attachments: ConversationAttachment[]
  /** The private context, of which only the labels are shown. */
  attachmentContext: string
}

/** What the conversation shows of a message beside its text; what is empty is left out. */
export function shownParts({ source, mentions, images, attachments, attachmentContext }: MessageParts) {
  const contexts = promptContextLabels(attachmentContext)
  return {
    ...(source && { source }),
    ...(mentions.length > 0 && { mentions }),
    ...(images.length > 0 && { images }),
    ...(attachments.length > 0 && { attachments }),
    ...(contexts.length > 0 && { contexts }),
  }
}

/** A message's items: the message itself, and a row saying that the agent viewed its images. */
export function userMessageItems(message: {
  id: string
  turnId: string
  text: string
  parts: ReturnType<typeof shownParts>
  checkpointId: string | undefined
  timestamp: number | undefined
}): ThreadItem[] {
  const { id, turnId, text, parts, checkpointId } = message
  const timestamp = message.timestamp !== undefined && { timestamp: message.timestamp }
  const item: ThreadItem = {
    id,
    turnId,
    type: 'userMessage',
    text,
    ...parts,
    ...(checkpointId && { checkpointId }),
    ...timestamp,
  }
  const count = parts.images?.length
  if (!count) return [item]
  return [
    item,
    { id: `${turnId}:images`, turnId, type: 'imageRead', count, status: 'completed', ...timestamp },
  ]
}
