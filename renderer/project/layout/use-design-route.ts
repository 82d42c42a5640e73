import { useEffect } from 'react'
import type { ProjectShellProps } from '../../navigation/page-props.ts'
import type { PanelLayoutControls } from './use-panel-layout.ts'

/** The address ends in "/design" while the canvas of a game project is in view. */
export function useDesignRoute(
  layout: PanelLayoutControls | undefined,
  view: ProjectShellProps['view'],
  onViewChange: ProjectShellProps['onViewChange'],
) {
  const applies = layout !== undefined && ['code', 'game'].some((panel) => layout.listed.includes(panel))
  const canvasVisible = layout?.visible.has('canvas') ?? false
  const wantsCanvas = view === 'design'

  // An address that asks for the canvas opens it; from then on the panels lead and the address follows.
  useEffect(() => {
    if (applies && wantsCanvas) layout.show('canvas')
    // Only a new address asks.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [applies, wantsCanvas])
  useEffect(() => {
    if (applies && canvasVisible !== wantsCanvas) {
      onViewChange(canvasVisible ? 'design' : 'workspace', { replace: true })
    }
    // Only a change of the panels moves the address.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [applies, canvasVisible])
}
