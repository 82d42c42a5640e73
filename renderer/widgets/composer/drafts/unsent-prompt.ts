import type { InitialPrompt } from '../../../navigation/initial-prompts.ts'
import { composerDrafts } from './composer-drafts.ts'

/** Puts a new project's first message into its composer, before what is written there already. */
export function keepUnsentPrompt(initial: Omit<InitialPrompt, 'answer'>) {
  const { projectId, conversationId, prompt, mentions, mode, attachments } = initial
  composerDrafts.get({ projectId, conversationId }).update((draft) => ({
    prompt: draft.prompt.trim() ? `${prompt}\n${draft.prompt}` : prompt,
    mentions: [...mentions, ...draft.mentions],
    planning: draft.planning || mode === 'planning',
    uploaded: [...(draft.uploaded ?? []), ...attachments],
    focusRequestId: crypto.randomUUID(),
  }))
}
