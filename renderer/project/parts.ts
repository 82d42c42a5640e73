import type { ComponentType } from 'react'
import { lazyPart } from '../ui/kit/lazy-part.tsx'
import { ChatComposer } from './composer/chat-composer.tsx'
import { FloatingChat } from './composer/floating-chat.tsx'
import { AgentAccountPicker } from './conversation-menu/agent-account-picker.tsx'
import { ConversationMenu } from './conversation-menu/conversation-menu.tsx'
import { CodingWorkspacePane } from './panels/coding-workspace-pane.tsx'
import type {
  ChatComposerProps,
  ConversationInstructionsProps,
  ConversationMenuProps,
  FloatingChatProps,
  ProjectPluginsProps,
  ProjectSettingsDialogProps,
  WorkspacePaneProps,
} from './part-props.ts'

interface Parts {
  /** In the chat, below the cards. */
  ChatComposer?: ComponentType<ChatComposerProps>
  /** Over the center while the chat panel is out of sight. */
  FloatingChat?: ComponentType<FloatingChatProps>
  /** In the chat panel's toolbar. */
  ConversationMenu?: ComponentType<ConversationMenuProps>
  AgentAccountPicker?: ComponentType
  ConversationInstructionsDialog?: ComponentType<ConversationInstructionsProps>
  ProjectSettingsDialog?: ComponentType<ProjectSettingsDialogProps>
  ProjectPluginsDialog?: ComponentType<ProjectPluginsProps>
  /** The game, design, canvas, code and assets panels. */
  CodingWorkspacePane?: ComponentType<WorkspacePaneProps>
}

/** The parts of the window that live in folders of their own. One that isn't built yet is absent. */
export const parts: Parts = {
  AgentAccountPicker,
  ChatComposer,
  CodingWorkspacePane,
  ConversationInstructionsDialog: lazyPart(
    async () =>
      (await import('./conversation-menu/conversation-instructions-dialog.tsx'))
        .ConversationInstructionsDialog,
  ),
  ConversationMenu,
  FloatingChat,
  ProjectPluginsDialog: lazyPart(
    async () => (await import('./plugins/project-plugins-sheet.tsx')).ProjectPluginsSheet,
  ),
  ProjectSettingsDialog: lazyPart(
    async () => (await import('./settings/project-settings-dialog.tsx')).ProjectSettingsDialog,
  ),
}
