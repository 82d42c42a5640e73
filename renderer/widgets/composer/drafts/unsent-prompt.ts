import type { InitialPrompt } from '../../../navigation/initial-prompts.ts'
import type { SendingMessage } from './composer-draft.ts'
import { composerDrafts } from './composer-drafts.ts'

type FirstMessage = Omit<InitialPrompt, 'answer'>

/** Puts a new project's first message, which the service has refused, into its composer. */
export function keepRefusedPrompt(initial: FirstMessage) {
  const draft = composerDrafts.get(initial)
  draft.takeBack([messageOf(initial, Date.now())])
  draft.update({ focusRequestId: crypto.randomUUID() })
}

/** Leaves it to the project's composer to find out whether the first message has arrived. */
export function keepInterruptedPrompt(initial: FirstMessage, sentAt: number) {
  composerDrafts.get(initial).interrupt(messageOf(initial, sentAt))
}

function messageOf({ prompt, mentions, mode, attachments }: FirstMessage, sentAt: number): SendingMessage {
  const planning = mode === 'planning'
  return { prompt, text: prompt, mentions, planning, attachments: [], uploaded: attachments, sentAt }
}
