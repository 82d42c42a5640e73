/*
 * Switches fullscreen on and off for one element, by a returned function or by a key. Leaving is
 * separate, so that other code can await it before it goes on.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import { isEditableTarget, isModalOpen } from '../../../ui/behavior/key-presses.ts'

/** Fullscreen for the element that takes `ref`. While `enabled`, the F key toggles it too. */
export function useFullscreen(enabled: boolean) {
  const ref = useRef<HTMLDivElement>(null)
  const toggle = () => {
    if (document.fullscreenElement) void leaveFullscreen()
    else ref.current!.requestFullscreen().catch(() => {}) // the browser may refuse
  }
  // Lets the listener call the latest handler without being registered again at each render.
  const handleKey = useEffectEvent((event: KeyboardEvent) => {
    if (!isFullscreenKey(event)) return
    event.preventDefault()
    toggle()
  })
  useEffect(() => {
    if (!enabled) return
    const listener = (event: KeyboardEvent) => handleKey(event)
    window.addEventListener('keydown', listener)
    return () => window.removeEventListener('keydown', listener)
  }, [enabled])
  return { ref, toggle }
}

export async function leaveFullscreen(): Promise<void> {
  if (document.fullscreenElement) await document.exitFullscreen().catch(() => {}) // it may be ending already
}

function isFullscreenKey({ key, metaKey, ctrlKey, altKey, repeat, defaultPrevented, target }: KeyboardEvent) {
  // A held key repeats, which would switch back and forth. Shortcuts such as Ctrl+F keep their
  // meaning, and an F typed into a field or a dialog is left alone.
  if ((key !== 'f' && key !== 'F') || metaKey || ctrlKey || altKey || repeat || defaultPrevented) return false
  const isInDialog =
    isModalOpen() || (target instanceof Element && target.closest('[role="dialog"]') !== null)
  return !isInDialog && !isEditableTarget(target)
}
