import type { ReactNode } from 'react'
import { createPortal } from 'react-dom'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { t } from '../../i18n/translate.ts'
import { ErrorBoundary } from '../../ui/behavior/error-boundary.tsx'
import type { DockViewNodes } from '../../ui/dock/dock-nodes.ts'
import { DockToolbarProvider } from '../../ui/dock/dock-toolbar.tsx'
import { panelLabel, type PanelId } from '../../widgets/panel-layout/panels.ts'
import './panel-portals.css'
import './texts.ts'

type WorkspacePanel = 'game' | 'design' | 'canvas' | 'code' | 'assets'

export interface WorkspacePanelsProps {
  project: ProjectRecord
  nodes: Record<WorkspacePanel, DockViewNodes>
  visible: ReadonlySet<PanelId>
}

export interface PanelContent {
  id: WorkspacePanel
  toolbar?: ReactNode
  body: ReactNode
}

interface PanelPortalsProps {
  panel: PanelContent
  nodes: DockViewNodes
  projectId: string
  children?: ReactNode
}

/** Draws a panel into the elements that the dock moves. */
export function PanelPortals({
  panel: { id, toolbar, body },
  nodes,
  projectId,
  children,
}: PanelPortalsProps) {
  return (
    <>
      {createPortal(
        <ErrorBoundary label={panelLabel(id)} resetKey={projectId}>
          <section
            className="viewer-pane coding-workspace"
            data-active-tab={id === 'game' ? 'preview' : id}
            aria-label={t('workspace.label')}
          >
            {body}
            {children}
          </section>
        </ErrorBoundary>,
        nodes.body,
      )}
      {toolbar &&
        createPortal(
          <DockToolbarProvider element={nodes.toolbar}>{toolbar}</DockToolbarProvider>,
          nodes.toolbar,
        )}
    </>
  )
}
