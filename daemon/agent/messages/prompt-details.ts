import { hash } from 'node:crypto'
import type { SessionEntry, SessionManager } from '@earendil-works/pi-coding-agent'
import Type from 'typebox'
import {
  ATTACHMENT_KINDS,
  type ConversationAttachment,
  type PluginMention,
  type PromptReference,
  type PromptSource,
} from '#shared/agent/turns.ts'
import { jsonCheck } from '#shared/core/json-check.ts'

/** Custom type of the entry that keeps what a person wrote beside the text that the agent got. */
export const USER_PROMPT_ENTRY = 'brivalto-user-prompt'

interface DescribedPrompt {
  prompt: string
  source?: PromptSource
  mentions: PluginMention[]
  references: PromptReference[]
  attachments: ConversationAttachment[]
  /** The private context that follows the message. */
  attachmentContext: string
}

const StoredAttachment = Type.Object({
  name: Type.String(),
  relativePath: Type.String(),
  size: Type.Number(),
  kind: Type.Enum([...ATTACHMENT_KINDS]),
  mediaType: Type.Optional(Type.String()),
})

const PromptDetails = Type.Object({
  version: Type.Literal(1),
  wirePromptHash: Type.String(),
  prompt: Type.String(),
  source: Type.Optional(Type.Object({ plugin: Type.String({ pattern: '^[a-z0-9-]+/[a-z0-9-]+$' }) })),
  mentions: Type.Array(
    Type.Object({ name: Type.String(), displayName: Type.String(), marketplaceId: Type.String() }),
  ),
  references: Type.Array(Type.Object({ type: Type.Literal('workspace-file'), path: Type.String() })),
  attachments: Type.Array(StoredAttachment),
  attachmentContext: Type.String(),
})
export type PromptDetails = Type.Static<typeof PromptDetails>

const checkDetails = jsonCheck(PromptDetails)
const checkAttachment = jsonCheck(StoredAttachment)

/** Call just before the message is stored. Plain messages and mentions need no entry: they are parsed from the text. */
export function appendPromptDetails(
  session: Pick<SessionManager, 'appendCustomEntry'>,
  message: DescribedPrompt,
  wirePrompt: string,
) {
  const { prompt, source, mentions, references, attachments, attachmentContext } = message
  if (!references.length && !attachments.length && !source && !attachmentContext.trim()) return
  const details: PromptDetails = {
    version: 1,
    wirePromptHash: promptHash(wirePrompt),
    prompt,
    ...(source && { source }),
    mentions,
    references,
    attachments,
    attachmentContext,
  }
  session.appendCustomEntry(USER_PROMPT_ENTRY, details)
}

export function promptHash(value: string): string {
  return hash('sha256', value)
}

export function parseStoredPromptDetails(value: unknown): PromptDetails | undefined {
  return checkDetails(value).value
}

export function isConversationAttachment(value: unknown): value is ConversationAttachment {
  return checkAttachment(value).value !== undefined
}

/** The details stored for a message: the last entry since the previous message, if its text matches. */
export function storedPromptBefore(
  entries: readonly SessionEntry[],
  userIndex: number,
  wirePrompt: string,
): PromptDetails | undefined {
  for (const entry of entries.slice(0, userIndex).reverse()) {
    if (entry.type === 'message' && entry.message.role === 'user') return undefined
    if (entry.type !== 'custom' || entry.customType !== USER_PROMPT_ENTRY) continue
    const details = parseStoredPromptDetails(entry.data)
    return details?.wirePromptHash === promptHash(wirePrompt) ? details : undefined
  }
  return undefined
}
