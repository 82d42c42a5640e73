import type { AgentMessage } from '@earendil-works/pi-agent-core'
import type { CustomMessageEntry, SessionEntry } from '@earendil-works/pi-coding-agent'
import type { WorkspaceNotice } from '../../history/workspace-notice.ts'

const RESTORE_NOTICE = 'brivalto-restore-notice'

/**
 * The hidden message that tells the model once that the project's files were replaced. In the system prompt the notice
 * would cost the provider's cache of the whole conversation.
 */
export function noticeMessage({ id, text }: WorkspaceNotice) {
  return {
    customType: RESTORE_NOTICE,
    content: `Workspace restore notice (inspect current files before continuing):\n${text}`,
    display: false,
    details: id,
  }
}

export function isTold({ id }: WorkspaceNotice, branch: readonly SessionEntry[]): boolean {
  return noticesOf(branch).some(({ details }) => details === id)
}

/** A compaction cuts notices off with what came before them. The last of them then stands before the summary. */
export function withCutNotice(messages: AgentMessage[], branch: readonly SessionEntry[]): AgentMessage[] {
  const isKept = (id: unknown) => messages.some((each) => each.role === 'custom' && each.details === id)
  const cut = noticesOf(branch).findLast(({ details }) => !isKept(details))
  if (!cut) return messages
  const { customType, content, display, details } = cut
  return messages.toSpliced(1, 0, { role: 'custom', customType, content, display, details, timestamp: 0 })
}

function noticesOf(branch: readonly SessionEntry[]): CustomMessageEntry[] {
  return branch
    .filter((entry) => entry.type === 'custom_message')
    .filter(({ customType }) => customType === RESTORE_NOTICE)
}
