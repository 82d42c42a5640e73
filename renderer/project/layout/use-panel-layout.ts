import { useState } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { findPanelArea, showPanel, visiblePanels, type PanelLayout } from '../../ui/dock/panel-layout.ts'
import { defaultDockLayout, type LayoutPreset } from '../../widgets/panel-layout/layout-presets.ts'
import {
  availablePanels,
  canEnableWebPreview,
  defaultPanelArea,
  initiallyClosedPanels,
  isPanelBuilt,
} from '../../widgets/panel-layout/panels.ts'
import {
  keepPluginPanels,
  loadDockLayout,
  reconcileDockLayout,
  saveWorkspaceLayout,
  type WorkspaceLayout,
} from '../../widgets/panel-layout/workspace-layout.ts'

/** Which panels a project offers, where they stand, and how they are brought forward. */
export function usePanelLayout(project: ProjectRecord | undefined) {
  const [saved, setSaved] = useState<WorkspaceLayout>()
  const [gameRequested, setGameRequested] = useState(false)
  if (!project) return undefined

  const offered = availablePanels(project, gameRequested).filter(isPanelBuilt)
  const listed = availablePanels(project, true).filter(isPanelBuilt)
  const onRequest = new Set(initiallyClosedPanels(project))
  const stored = saved ?? loadDockLayout(project.id, offered, undefined, onRequest)
  if (!saved) setSaved(stored)

  const reconciled = (panels: readonly string[]) =>
    reconcileDockLayout(stored, panels, defaultDockLayout('default', panels, undefined, onRequest), onRequest)
  const layout = reconciled(offered)
  const keep = (next: PanelLayout, panels: readonly string[]) => {
    const kept = keepPluginPanels(stored, next, panels)
    setSaved(kept)
    saveWorkspaceLayout(project.id, kept)
  }

  const show = (panel: string) => {
    if (offered.includes(panel)) return keep(showPanel(layout, panel, defaultPanelArea(panel)), offered)
    if (panel !== 'game' || !canEnableWebPreview(project)) return
    // The person wants a game where there is none yet: from now on the project offers the panel.
    setGameRequested(true)
    keep(showPanel(reconciled(listed), panel, defaultPanelArea(panel)), listed)
  }
  return {
    layout,
    offered,
    listed,
    visible: new Set(visiblePanels(layout, new Set(offered))),
    show,
    apply: (next: PanelLayout) => {
      const asksForGame = !offered.includes('game') && findPanelArea(next, 'game')
      if (asksForGame) show('game')
      else keep(next, offered)
    },
    applyPreset: (preset: LayoutPreset) =>
      keep(defaultDockLayout(preset, offered, undefined, onRequest), offered),
  }
}

export type PanelLayoutControls = NonNullable<ReturnType<typeof usePanelLayout>>
