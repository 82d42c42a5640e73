import type { ConversationSummary } from '#shared/agent/turns.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

/** The service's name for a conversation without one. */
export const DEFAULT_CONVERSATION_TITLE = 'New conversation'

export function conversationDisplayTitle({ title }: Pick<ConversationSummary, 'title'>): string {
  return title === DEFAULT_CONVERSATION_TITLE ? t('conversations.untitled') : title
}
