import '../../shell/sidebar/texts.ts'
import { useState } from 'react'
import { t } from '../../i18n/translate.ts'
import { lazyPart } from '../../ui/behavior/lazy-part.tsx'
import { NewChatIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { openConversation, startConversation } from '../commands/conversation-list.ts'
import { AgentAccountPicker } from '../conversation-menu/agent-account-picker.tsx'
import { ConversationMenu } from '../conversation-menu/conversation-menu.tsx'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { runningTurn } from '../window/window-values.ts'

const ConversationInstructionsDialog = lazyPart(
  async () =>
    (await import('../conversation-menu/conversation-instructions-dialog.tsx'))
      .ConversationInstructionsDialog,
)

/** The tools in the header of the chat panel. */
export function ChatToolbar() {
  const projectWindow = useProjectWindow()
  const conversations = useWindowState((state) => state.conversations)
  const conversationId = useWindowState(({ conversation }) => conversation.conversation?.id)
  const runningConversationId = useWindowState((state) => runningTurn(state)?.conversationId)
  const creating = useWindowState((state) => state.creatingConversation !== undefined)
  const hasProject = useWindowState(({ conversation }) => conversation.project !== undefined)
  const [instructionsShown, setInstructionsShown] = useState(false)
  return (
    <div className="chat-tools">
      <AgentAccountPicker />
      <ConversationMenu
        conversations={conversations}
        conversationId={conversationId}
        runningConversationId={runningConversationId}
        disabled={!conversationId}
        onOpen={(id) => openConversation(projectWindow, id)}
        onShowInstructions={() => setInstructionsShown(true)}
      />
      <IconButton
        size="sm"
        label={t('projectShell.newConversation')}
        disabled={!hasProject || creating}
        onClick={() => startConversation(projectWindow)}
      >
        {creating ? <Spinner size="sm" /> : <NewChatIcon />}
      </IconButton>
      {instructionsShown && conversationId && (
        <ConversationInstructionsDialog
          key={conversationId}
          projectId={projectWindow.projectId}
          conversationId={conversationId}
          onClose={() => setInstructionsShown(false)}
        />
      )}
    </div>
  )
}
