import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { InitialDraft } from '../../navigation/initial-prompts.ts'
import type { ComposerDraftSession } from '../../widgets/composer/drafts/composer-drafts.ts'
import { composerDrafts } from '../../widgets/composer/drafts/composer-drafts.ts'
import { usePromptText, type EarlierPrompt } from '../../widgets/composer/drafts/use-prompt-text.ts'
import type { PromptEditorHandle } from '../../widgets/composer/editor/prompt-editor.tsx'
import { pluginMentionText } from '../../widgets/composer/mentions/mention-suggestions.ts'
import { parseSkillCommand, skillCommandText } from '../../widgets/composer/mentions/skill-command.ts'
import type { WindowState } from '../window/project-window.ts'
import { useProjectWindow } from '../window/use-project-window.ts'

export interface ChatDraftOptions {
  projectId: string
  conversationId: string
  initialDraft?: InitialDraft['draft']
  onInitialDraftHandled: () => void
}

/** The next message of a conversation. Its draft outlives the composer that shows it. */
export function useChatDraft(options: ChatDraftOptions) {
  const { projectId, conversationId, initialDraft, onInitialDraftHandled } = options
  const projectWindow = useProjectWindow()
  const input = useRef<PromptEditorHandle>(null)
  const [session] = useState(() => {
    const opened = composerDrafts.get({ projectId, conversationId }, initialDraft)
    placeSelectedPlugin(opened)
    return opened
  })
  const text = usePromptText(session, input, () => earlierPrompts(projectWindow.state))

  const beginInitialDraft = useEffectEvent(() => {
    if (!initialDraft) return
    onInitialDraftHandled()
    input.current?.focus(session.getSnapshot().prompt.length)
  })
  useEffect(() => {
    const frame = requestAnimationFrame(() => beginInitialDraft())
    return () => cancelAnimationFrame(frame)
  }, [])
  return { session, input, ...text }
}

/** Takes the focus when something outside put a text into the draft. */
export function useFocusRequests(
  session: ComposerDraftSession,
  input: { current: PromptEditorHandle | null },
  requestId: string | undefined,
  blocked: boolean,
) {
  useLayoutEffect(() => {
    if (!requestId) return
    if (blocked) {
      // Whoever goes on elsewhere until then stays there.
      const giveUp = () => session.update({ focusRequestId: undefined })
      document.addEventListener('focusin', giveUp, { once: true })
      return () => document.removeEventListener('focusin', giveUp)
    }
    input.current?.focus(session.getSnapshot().prompt.length) // the next key may come before the next frame
    const frame = requestAnimationFrame(() => {
      const { focusRequestId, prompt } = session.getSnapshot()
      if (focusRequestId !== requestId) return
      // Again, since a menu that closes gives the focus back to its button.
      input.current?.focus(prompt.length)
      session.update({ focusRequestId: undefined })
    })
    return () => cancelAnimationFrame(frame)
  }, [session, input, requestId, blocked])
}

/** A plugin that was chosen elsewhere is named at the start of the text, after the skill that begins it. */
function placeSelectedPlugin(session: ComposerDraftSession) {
  const { selectedPlugin, prompt, mentions } = session.getSnapshot()
  if (!selectedPlugin) return
  const skill = parseSkillCommand(prompt)
  const named = pluginMentionText(selectedPlugin, skill?.prompt ?? prompt)
  session.update({
    prompt: skillCommandText(skill?.name, named),
    mentions: [...mentions, selectedPlugin],
    selectedPlugin: undefined,
  })
}

function earlierPrompts({ conversation: { turns, pendingPrompts } }: WindowState): EarlierPrompt[] {
  const sent = turns.flatMap(({ items }) =>
    items.flatMap((item) =>
      item.type === 'userMessage' ? [{ prompt: item.text, mentions: item.mentions }] : [],
    ),
  )
  return [...sent, ...pendingPrompts].filter(({ prompt }) => prompt.trim())
}
