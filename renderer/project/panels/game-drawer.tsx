import type { ReactNode } from 'react'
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
