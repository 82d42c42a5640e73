import type { CSSProperties } from 'react'
import './game-icon.css'
import { GAME_ICONS } from './glyphs.ts'

interface GameIconProps {
  name: keyof typeof GAME_ICONS
  tone: 'neutral' | 'blue' | 'orange' | 'pink' | 'green' | 'purple' | 'teal' | 'gold'
  size?: number
}

/** A playful picture for empty places and plugins without an icon of their own. */
export function GameIcon({ name, tone, size = 40 }: GameIconProps) {
  const style = {
    '--game-icon-size': `${size}px`,
    '--game-icon-glyph': `url("data:image/svg+xml,${encodeURIComponent(GAME_ICONS[name])}")`,
  } as CSSProperties
  return <span className={`game-icon is-${tone}`} style={style} aria-hidden />
}
