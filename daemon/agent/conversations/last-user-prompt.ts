/*
 * Finds the newest user entry on a branch and gathers its mentions, references, attachments and
 * images, leaving out the words themselves. Details from `storedPromptBefore` win; parsing the
 * sent text is the fallback.
 */
import type { SessionEntry } from '@earendil-works/pi-coding-agent'
import type { PromptImage } from '#shared/agent/turns.ts'
import { imageContent, withFileNames } from '../messages/message-content.ts'
import { storedPromptBefore } from '../messages/prompt-details.ts'
import { parseUserPrompt, sentText, type ParsedUserPrompt } from '../messages/wire-prompt.ts'

interface LastUserPrompt extends Omit<ParsedUserPrompt, 'text'> {
  /** The message's entry. */
  id: string
  images: PromptImage[]
}

/** The last message of a branch with what it carried, for editing it. */
export function lastUserPrompt(branch: readonly SessionEntry[]): LastUserPrompt | undefined {
  const index = branch.findLastIndex((entry) => entry.type === 'message' && entry.message.role === 'user')
  // With no user message the index is -1, so `entry` is undefined and the check below returns.
  const entry = branch[index]
  if (entry?.type !== 'message' || entry.message.role !== 'user') return undefined
  const wirePrompt = sentText(entry.message.content)
  const { mentions, references, attachments, attachmentContext } =
    storedPromptBefore(branch, index, wirePrompt) ?? parseUserPrompt(wirePrompt)
  // Needs the attachments from the step above, whichever source they came from.
  const images = withFileNames(imageContent(entry.message.content), attachments)
  return { id: entry.id, mentions, references, images, attachments, attachmentContext }
}
