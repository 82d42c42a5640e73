import { useEffect, useState, type RefObject } from 'react'
import { LEAVE_GAME_KEY, LEAVE_GAME_MESSAGE } from '#shared/preview/preview-page.ts'
import { t } from '../../i18n/translate.ts'
import { focusableElements } from '../../ui/overlays/modal-focus.ts'
import './leave-game-hint.css'
import './texts.ts'

interface LeaveGameHintProps {
  frame: RefObject<HTMLIFrameElement | null>
  /** The game's address. */
  url: string
}

/** Names the key that leaves a game in a frame, while the game has the keyboard, and obeys it. */
export function LeaveGameHint({ frame, url }: LeaveGameHintProps) {
  useEffect(() => {
    const listen = ({ origin, data }: MessageEvent) => {
      // The key may have been pressed in a frame of the game's own.
      if (data === LEAVE_GAME_MESSAGE && origin === new URL(url).origin) leaveFrame(frame.current)
    }
    window.addEventListener('message', listen)
    return () => window.removeEventListener('message', listen)
  }, [frame, url])
  const hasKeyboard = useHasKeyboard(frame)
  return (
    <p className="leave-game-hint" role="status">
      {hasKeyboard && t('gameFrame.leave', { key: LEAVE_GAME_KEY })}
    </p>
  )
}

/** Puts the focus on what follows the game, if the game has it. */
function leaveFrame(frame: HTMLIFrameElement | null) {
  if (!frame || document.activeElement !== frame) return
  const controls = focusableElements(document.body)
  const isAfter = (control: HTMLElement) =>
    (frame.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0
  ;(controls.find(isAfter) ?? controls[0])?.focus()
}

/** A frame reports no focus of its own; the window loses it to the frame. */
function useHasKeyboard(frame: RefObject<HTMLIFrameElement | null>) {
  const [hasKeyboard, setHasKeyboard] = useState(false)
  useEffect(() => {
    const look = () => setHasKeyboard(document.activeElement === frame.current)
    const listening = new AbortController()
    for (const type of ['blur', 'focus']) window.addEventListener(type, look, { signal: listening.signal })
    return () => listening.abort()
  }, [frame])
  return hasKeyboard
}
