import { useEffect } from 'react'
import type { ProjectView } from '../../navigation/hash-routes.ts'
import type { PanelLayoutControls } from './use-panel-layout.ts'

/** The address ends in "/design" while the canvas of a game project is in view. */
export function useDesignRoute(
  /** Of a game project; the canvas of another has no address of its own. */
  layout: PanelLayoutControls | undefined,
  view: ProjectView | undefined,
  onViewChange: (view: ProjectView | 'workspace', options: { replace: boolean }) => void,
) {
  const hasLayout = layout !== undefined
  const canvasVisible = layout?.visible.has('canvas') ?? false
  const wantsCanvas = view === 'design'

  // An address that asks for the canvas opens it; after that, the address follows the panels.
  useEffect(() => {
    if (wantsCanvas && !canvasVisible) layout?.show('canvas')
    // Runs only when the address changes.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [hasLayout, wantsCanvas])
  useEffect(() => {
    if (layout && canvasVisible !== wantsCanvas) {
      onViewChange(canvasVisible ? 'design' : 'workspace', { replace: true })
    }
    // Runs only when the panels change.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [hasLayout, canvasVisible])
}
