import type { ReactNode } from 'react'
import type { ConversationSummary } from '#shared/agent/turns.ts'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import type { InitialDraft } from '../navigation/page-props.ts'
import type { CurrentConversations } from '../shell/sidebar/project-entry.tsx'
import type { DockViewNodes } from '../ui/dock/dock-nodes.ts'

// The props that the window passes to its parts. They select everything else with `useWindowState`, and act through the
// functions in `commands/`.

export interface ChatComposerProps {
  projectId: string
  conversationId: string
  /** Overrides the empty box's hint, for a page that hosts the window. */
  placeholder?: string
  /** Shown above the box while newer messages are out of sight. */
  jumpToLatest?: ReactNode
  initialDraft?: InitialDraft['draft']
  onInitialDraftHandled: () => void
}

export interface FloatingChatProps {
  conversationId: string
  turnCount: number
  /** The newest turns, from an index on. */
  renderTimeline: (start: number) => ReactNode
  running: boolean
  /** An approval or a question is waiting. */
  waiting: boolean
  /** Shows the chat panel. */
  onExpand: () => void
  /** Holds the cards and the composer. Moved with `moveDockNode`, never recreated. */
  chatInput: HTMLElement
}

export interface ConversationMenuProps {
  conversations: readonly ConversationSummary[]
  conversationId: string | undefined
  runningConversationId: string | undefined
  disabled: boolean
  onOpen: (conversationId: string) => void
  onShowInstructions: () => void
}

export interface ConversationInstructionsProps {
  projectId: string
  conversationId: string
  onClose: () => void
}

export interface ProjectSettingsDialogProps {
  project: ProjectRecord
  tab: 'general' | 'workspace'
  /** The title of the tab with the run settings; without it there is none. */
  workspaceTab?: string
  /** Receives the portal target for the run settings. */
  onWorkspaceElement: (element: HTMLElement | null) => void
  busy: boolean
  onRename: (name: string) => Promise<void>
  onClose: () => void
}

export interface ProjectPluginsProps {
  project: ProjectRecord
  onClose: () => void
}

export type WorkspacePanel = 'game' | 'design' | 'canvas' | 'code' | 'assets'

export type CanvasPanelsProps = Pick<WorkspacePaneProps, 'project' | 'nodes' | 'visible'>

/** The panels of a game project. Each is portalled into its own elements, which the dock moves. */
export interface WorkspacePaneProps {
  project: ProjectRecord
  nodes: Record<WorkspacePanel, DockViewNodes>
  visible: ReadonlySet<string>
  /** In the top bar, for the play controls. */
  playSlot: HTMLElement | null
  /** In the settings dialog while it is open, for the run settings. */
  settingsSlot: HTMLElement | null
  /** The run settings are being saved: the dialog must stay open. */
  onSettingsBusy: (busy: boolean) => void
  /** The service has restarted since the window opened. */
  previewPaused: boolean
}

/** A page that embeds the project window, such as the plugin builder. */
export interface HostedWorkspace {
  rail: (conversations: CurrentConversations) => ReactNode
  /** What the empty chat and the composer say. */
  placeholder: string
  /** Draws the page's own view into the plugin panel, and a `ProjectTitleMenu` for the top bar. */
  render: (view: HostedView) => ReactNode
}

export interface HostedView {
  busy: boolean
  workspaceRevision: number
  ask: (text: string) => void
  openFile: (path: string) => void
  nodes: DockViewNodes
}
