import { currentLanguage } from '../i18n/language.ts'
import { apiRequest } from './api-request.ts'

interface TurnAttachment {
  id: string
  batchId: string
}

/** Sends a prompt. The service starts the turn, or queues it while the agent works. */
export function postTurn(
  projectId: string,
  conversationId: string,
  prompt: string,
  references: readonly unknown[] = [],
  images: readonly unknown[] = [],
  mode: 'normal' | 'planning' = 'normal',
  mentions: readonly unknown[] = [],
  attachments: readonly TurnAttachment[] = [],
  contexts: readonly unknown[] = [],
): Promise<{ turnId: string; queued: boolean }> {
  const path = `/projects/${encodeURIComponent(projectId)}/conversations/${encodeURIComponent(conversationId)}/turns`
  return apiRequest(`${path}?locale=${currentLanguage}`, {
    method: 'POST',
    body: JSON.stringify({
      prompt,
      mode: mode === 'planning' ? mode : undefined,
      mentions: given(mentions),
      references: given(references),
      images: given(images),
      attachments: given(attachments.map(({ id, batchId }) => ({ id, batchId }))),
      contexts: given(contexts),
    }),
  })
}

/** JSON leaves out what is undefined. */
function given<Item>(list: readonly Item[]) {
  return list.length > 0 ? list : undefined
}
