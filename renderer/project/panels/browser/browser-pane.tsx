import { useEffect, useState } from 'react'
import { createPortal } from 'react-dom'
import type { BrowserBridge } from '#shared/desktop/bridge.ts'
import { ErrorBoundary } from '../../../ui/behavior/error-boundary.tsx'
import { lazyPart } from '../../../ui/behavior/lazy-part.tsx'
import { panelLabel } from '../../../widgets/panel-layout/panels.ts'
import { useProjectWindow, useWindowState } from '../../window/use-project-window.ts'

const BrowserPanel = lazyPart(async () => (await import('./browser-panel.tsx')).BrowserPanel)

interface BrowserPaneProps {
  bridge: BrowserBridge
  body: HTMLElement
  /** The layout holds the panel, in front or behind another. */
  isPlaced: boolean
  visible: boolean
}

/** Joins the panel to the project's window. Once placed it stays mounted, or closing it would end its pages. */
export function BrowserPane({ bridge, body, isPlaced, visible }: BrowserPaneProps) {
  const projectWindow = useProjectWindow()
  const { projectId } = projectWindow
  const pluginsRevision = useWindowState((state) => state.pluginsRevision)
  const requests = useWindowState((state) => state.browserRequests)
  const [wasPlaced, setWasPlaced] = useState(false)
  if (isPlaced && !wasPlaced) setWasPlaced(true)
  useEffect(
    () =>
      bridge.onCommand((id, command) => {
        if (id === projectId && command === 'reveal') projectWindow.host.showPanel('browser')
      }),
    [bridge, projectWindow, projectId],
  )
  if (!wasPlaced) return null
  return createPortal(
    <ErrorBoundary label={panelLabel('browser')} resetKey={projectId}>
      <BrowserPanel
        bridge={bridge}
        projectId={projectId}
        visible={visible}
        pluginsRevision={pluginsRevision}
        requests={requests}
        onOpened={(opened) =>
          projectWindow.set({
            browserRequests: projectWindow.state.browserRequests.filter((request) => request !== opened),
          })
        }
      />
    </ErrorBoundary>,
    body,
  )
}
