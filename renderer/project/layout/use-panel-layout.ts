import { useRef, useState } from 'react'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { findPanelArea, showPanel, visiblePanels, type PanelLayout } from '../../ui/dock/panel-layout.ts'
import { defaultDockLayout, type LayoutPreset } from '../../widgets/panel-layout/layout-presets.ts'
import {
  availablePanels,
  canEnableWebPreview,
  defaultPanelArea,
  initiallyClosedPanels,
  type PanelId,
} from '../../widgets/panel-layout/panels.ts'
import {
  keepMissingPanels,
  loadDockLayout,
  reconcileDockLayout,
  saveWorkspaceLayout,
  type WorkspaceLayout,
} from '../../widgets/panel-layout/workspace-layout.ts'
import type { PluginPanel } from '../plugins/plugin-contributions.ts'
import { pluginPanelKey } from '../plugins/window-panels.ts'

/** Which panels a project offers, where they stand, and how they are brought forward. */
export function usePanelLayout(project: ProjectRecord | undefined, contributed: readonly PluginPanel[]) {
  const [saved, setSaved] = useState<WorkspaceLayout>()
  const [gameRequested, setGameRequested] = useState(false)
  const lastKept = useRef<WorkspaceLayout>(undefined)
  if (!project) return undefined

  const pluginPanels = new Map(contributed.map((panel) => [pluginPanelKey(panel), panel]))
  const homes = new Map([...pluginPanels].map(([key, { area }]) => [key, area]))
  const offered = [...availablePanels(project, gameRequested), ...pluginPanels.keys()]
  const listed = [...availablePanels(project, true), ...pluginPanels.keys()]
  const onRequest = new Set([
    ...initiallyClosedPanels(project),
    ...contributed.filter(({ opens }) => opens === 'onRequest').map(pluginPanelKey),
  ])
  const stored = saved ?? loadDockLayout(project.id, offered, homes, onRequest)
  if (!saved) setSaved(stored)

  const reconciled = (panels: readonly string[]) =>
    reconcileDockLayout(stored, panels, defaultDockLayout('default', panels, homes, onRequest), onRequest)
  const layout = reconciled(offered)
  const save = (kept: WorkspaceLayout) => {
    lastKept.current = kept
    setSaved(kept)
    saveWorkspaceLayout(project.id, kept)
  }
  const keep = (next: PanelLayout, panels: readonly string[]) => save(keepMissingPanels(stored, next, panels))

  const show = (panel: PanelId) => {
    if (offered.includes(panel))
      return keep(showPanel(layout, panel, defaultPanelArea(panel, homes)), offered)
    if (panel !== 'game' || !canEnableWebPreview(project)) return
    // The person wants a game where there is none yet: from now on the project offers the panel.
    setGameRequested(true)
    keep(showPanel(reconciled(listed), panel, defaultPanelArea(panel)), listed)
  }
  return {
    layout,
    offered,
    listed,
    /** By their id in the layout. */
    pluginPanels,
    visible: new Set(visiblePanels(layout, new Set(offered))) as ReadonlySet<PanelId>,
    show,
    awaitsGame: stored.awaitsGame === true,
    /** The person works with the panels that are there, so the game won't come forward by itself. */
    leaveAsIs: () => save({ layout: stored.layout, known: stored.known }),
    /** Returns the function that brings this layout back, unless it has been changed again by then. */
    showBriefly: (panel: PanelId) => {
      const before = lastKept.current ?? stored // a capture may follow another's restore before the next render
      show(panel)
      const shown = lastKept.current
      return () => {
        if (lastKept.current === shown) save(before)
      }
    },
    apply: (next: PanelLayout) => {
      const asksForGame = !offered.includes('game') && findPanelArea(next, 'game')
      if (asksForGame) show('game')
      else keep(next, offered)
    },
    applyPreset: (preset: LayoutPreset) =>
      keep(defaultDockLayout(preset, offered, homes, onRequest), offered),
  }
}

export type PanelLayoutControls = NonNullable<ReturnType<typeof usePanelLayout>>
