import { useEffect, useEffectEvent } from 'react'
import type { PanelNodes } from './panel-nodes.ts'
import type { PanelLayoutControls } from './use-panel-layout.ts'

/** Shows the game when it runs for the first time, unless the person has chosen a panel or works on the canvas by then. */
export function useFirstGame(layout: PanelLayoutControls | undefined, nodes: PanelNodes, isRunning: boolean) {
  const awaitsGame = layout?.awaitsGame === true
  const isDue = awaitsGame && isRunning && layout.offered.includes('game')
  const showGame = useEffectEvent(() => layout?.show('game'))
  const leaveAsIs = useEffectEvent(() => layout?.leaveAsIs())
  useEffect(() => {
    if (isDue) showGame()
  }, [isDue])

  const canvas = nodes.canvas.body
  useEffect(() => {
    if (!awaitsGame) return
    const stay = () => leaveAsIs()
    canvas.addEventListener('pointerdown', stay, { capture: true, once: true })
    return () => canvas.removeEventListener('pointerdown', stay, { capture: true })
  }, [awaitsGame, canvas])
}
