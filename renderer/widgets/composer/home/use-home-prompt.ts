import type { RefObject } from 'react'
import { composerDrafts, homeDraftKey } from '../drafts/composer-drafts.ts'
import { usePromptText } from '../drafts/use-prompt-text.ts'
import type { PromptEditorHandle } from '../editor/prompt-editor.tsx'
import { readPromptHistory } from '../prompts/prompt-history.ts'

/** The text of a first message, with the prompts that began earlier projects. */
export function useHomePrompt(draftKey: string, input: RefObject<PromptEditorHandle | null>) {
  const session = composerDrafts.get(homeDraftKey(draftKey))
  return { session, ...usePromptText(session, input, readPromptHistory) }
}
