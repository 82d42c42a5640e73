import { useEffect, type ReactNode } from 'react'
import { hasLostFocus } from '../../ui/behavior/lost-focus.ts'
import { CloseIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import './game-drawer.css'

interface GameDrawerProps {
  className: string
  title: string
  closeLabel: string
  onClose: () => void
  children: ReactNode
}

/** A drawer over the side of the game, which keeps running. */
export function GameDrawer({ className, title, closeLabel, onClose, children }: GameDrawerProps) {
  useEffect(() => {
    const opener = document.activeElement
    return () => {
      if (hasLostFocus() && opener instanceof HTMLElement) opener.focus()
    }
  }, [])
  return (
    <aside className={`game-drawer ${className}`} aria-label={title} data-native-preview-overlay>
      <header>
        <strong>{title}</strong>
        <IconButton size="sm" label={closeLabel} onClick={onClose}>
          <CloseIcon size="sm" />
        </IconButton>
      </header>
      {children}
    </aside>
  )
}
