import type { ReactNode } from 'react'
import type { CurrentConversations } from '../shell/sidebar/project-entry.tsx'
import type { DockViewNodes } from '../ui/dock/dock-nodes.ts'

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
