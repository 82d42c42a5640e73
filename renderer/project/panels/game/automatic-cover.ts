import { useEffect, useEffectEvent, useState } from 'react'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { getProjectCoverState, uploadProjectCover } from '../../../client/requests/projects.ts'
import { capturePreviewBlob } from '../preview-capture.ts'

/** The game has drawn its first pictures by then. */
const COVER_DELAY = 1000
const COVER_WIDTH = 800

interface AutomaticCoverOptions {
  projectId: string
  /** Rises after each turn of the agent. */
  revision: number
  /** The game is here as it is: no error, no filter, and a service that can take the picture. */
  isClean: boolean
  /** How the shell's own view gives its picture. */
  capture?: () => Promise<Uint8Array<ArrayBuffer>>
}

/** Keeps the project's cover a picture of its game, where a shell can take one. Tell it whenever the game has loaded. */
export function useAutomaticCover({ projectId, revision, isClean, capture }: AutomaticCoverOptions) {
  const [loaded, setLoaded] = useState<{ element: Element }>()
  const take = useEffectEvent(async ({ element }: { element: Element }) => {
    const { mode } = await getProjectCoverState(projectId)
    if (mode === 'custom' || document.querySelector('[role="dialog"][aria-modal="true"]')) return
    const cover = await capturePreviewBlob(element, COVER_WIDTH, capture)
    if (cover) await uploadProjectCover(projectId, cover, 'auto')
  })
  useEffect(() => {
    if (!loaded || !isClean || !desktopBridge()?.capturePage) return
    const timer = setTimeout(() => take(loaded).catch(() => undefined), COVER_DELAY) // the old cover serves on
    return () => clearTimeout(timer)
  }, [loaded, isClean, revision])
  return (element: Element) => setLoaded({ element })
}
