import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { NativeGameView, WebGamePlayerBridge } from '#shared/desktop/bridge.ts'
import { NativeViewOcclusion } from './native-view-occlusion.ts'
import { visibleClientRect } from './visible-client-rect.ts'

interface NativePreviewFrameProps {
  player: WebGamePlayerBridge & { preview: NativeGameView }
  projectId: string
  url: string
  /** A higher number loads the game again. */
  reload: number
  /** Whether the game may be seen now. */
  visible: boolean
  onReady: (element: HTMLElement) => void
}

/** The placeholder over which the shell positions its native view of the game. */
export function NativePreviewFrame(props: NativePreviewFrameProps) {
  const { player, projectId, url, reload, visible, onReady } = props
  const bridge = player.preview
  const element = useRef<HTMLDivElement>(null)
  const occlusion = useRef<NativeViewOcclusion>(undefined)
  const [attachment] = useState(() => crypto.randomUUID())
  const [still, setStill] = useState<string>()
  const [error, setError] = useState<string>()
  const isWanted = visible && !error

  useEffect(() => {
    const keeper = new NativeViewOcclusion(
      element.current!,
      {
        capture: () => bridge.capture(projectId),
        layout: (layout) => bridge.layout(projectId, attachment, layout),
        detach: () => bridge.detach(projectId, attachment),
      },
      setStill,
    )
    occlusion.current = keeper
    return () => keeper.end()
  }, [bridge, projectId, attachment])
  useEffect(() => {
    occlusion.current!.wanted = isWanted
  }, [isWanted, bridge, projectId])

  const loadedReload = useRef(reload)
  const tellReady = useEffectEvent(() => onReady(element.current!))
  const currentLayout = useEffectEvent(() => visibleClientRect(element.current!, isWanted))
  useEffect(() => {
    let isCurrent = true
    const attach = async () => {
      setError(undefined)
      await bridge.attach(projectId, attachment, url, currentLayout())
      if (!isCurrent) return
      if (loadedReload.current !== reload) {
        loadedReload.current = reload
        await player.refresh(projectId, true)
      }
      if (!isCurrent) return
      occlusion.current!.synchronize()
      tellReady()
    }
    attach().catch((failure: Error) => isCurrent && setError(failure.message))
    return () => {
      isCurrent = false
    }
  }, [player, bridge, projectId, attachment, url, reload])

  return (
    <div ref={element} className="preview-frame" data-native-game-preview={projectId} data-native-view>
      {error ? (
        <p className="preview-status-panel" role="alert">
          {error}
        </p>
      ) : (
        still && <img className="preview-frame-still" src={still} alt="" />
      )}
    </div>
  )
}
