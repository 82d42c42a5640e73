import '../../shell/sidebar/texts.ts'
import { useState } from 'react'
import { t } from '../../i18n/translate.ts'
import { NewChatIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { startConversation } from '../commands/conversation-list.ts'
import { parts } from '../parts.ts'
import { useProjectWindow, useWindowState } from '../window/use-project-window.ts'
import { runningTurn } from '../window/window-values.ts'

/** The tools in the header of the chat panel. */
export function ChatToolbar() {
  const projectWindow = useProjectWindow()
  const conversations = useWindowState((state) => state.conversations)
  const conversationId = useWindowState(({ conversation }) => conversation.conversation?.id)
  const runningConversationId = useWindowState((state) => runningTurn(state)?.conversationId)
  const creating = useWindowState((state) => state.creatingConversation)
  const hasProject = useWindowState(({ conversation }) => conversation.project !== undefined)
  const [instructionsShown, setInstructionsShown] = useState(false)
  const { AgentAccountPicker, ConversationMenu, ConversationInstructionsDialog } = parts
  return (
    <div className="chat-tools">
      {AgentAccountPicker && <AgentAccountPicker />}
      {ConversationMenu && (
        <ConversationMenu
          conversations={conversations}
          conversationId={conversationId}
          runningConversationId={runningConversationId}
          disabled={!conversationId}
          onOpen={(id) => projectWindow.host.openConversation(id)}
          onShowInstructions={() => setInstructionsShown(true)}
        />
      )}
      <IconButton
        size="sm"
        label={t('projectShell.newConversation')}
        disabled={!hasProject || creating}
        onClick={() => startConversation(projectWindow)}
      >
        {creating ? <Spinner size="sm" /> : <NewChatIcon />}
      </IconButton>
      {ConversationInstructionsDialog && instructionsShown && conversationId && (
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
