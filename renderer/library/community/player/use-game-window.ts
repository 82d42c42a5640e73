import { useEffect, useEffectEvent, useState } from 'react'
import { desktopBridge } from '../../../client/desktop-bridge.ts'
import { useAction } from '../../../client/use-action.ts'

/** The game's own window in the desktop shell. `isOpen` is `undefined` until the shell has answered. */
export function useGameWindow(gameId: string, onOpened: () => void) {
  const [windows] = useState(() => desktopBridge()?.communityGameWindow)
  const [isOpen, setOpen] = useState(windows ? undefined : false)
  const { error, fail, clearError } = useAction()

  const changed = useEffectEvent((open: boolean) => {
    setOpen(open)
    clearError()
    if (open) onOpened()
  })
  const unanswered = useEffectEvent((failure: unknown) => {
    setOpen(false) // the game can still be played here
    fail(failure)
  })
  useEffect(() => {
    if (!windows) return
    let isOutdated = false // a notice is newer than the answer
    const unsubscribe = windows.onChange((id, open) => {
      if (id !== gameId) return
      isOutdated = true
      changed(open)
    })
    windows.isOpen(gameId).then(
      (open) => isOutdated || changed(open),
      (failure: unknown) => isOutdated || unanswered(failure),
    )
    return () => {
      isOutdated = true
      unsubscribe()
    }
  }, [windows, gameId])

  // Not through `run`: `open` lasts until the game has loaded, and closing must work before that.
  return {
    isAvailable: windows !== undefined,
    isOpen,
    error,
    open: (url: string, title: string) => void windows?.open(gameId, url, title).catch(fail),
    close: () => void windows?.close(gameId).catch(fail),
  }
}
