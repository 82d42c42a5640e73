import type { CSSProperties, ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import {
  BoxIcon,
  DatabaseIcon,
  FileCodeIcon,
  FileTextIcon,
  ImageIcon,
  MusicIcon,
  TextIcon,
  VideoIcon,
} from '../icons/icon-set.tsx'
import type { Icon } from '../icons/icon.tsx'
import { classes } from './classes.ts'
import './texts.ts'

export const CATEGORY_ICONS = {
  document: FileTextIcon,
  text: TextIcon,
  image: ImageIcon,
  video: VideoIcon,
  audio: MusicIcon,
  model: BoxIcon,
  code: FileCodeIcon,
  data: DatabaseIcon,
} satisfies Record<string, Icon>
export type Category = keyof typeof CATEGORY_ICONS

const categoryColor = (category: Category) => `var(--category-${category})`

export function CategoryMark({ category, size = 12 }: { category: Category; size?: number }) {
  const CategoryIcon = CATEGORY_ICONS[category]
  return (
    <span className="ui-category-mark" style={{ color: categoryColor(category) }} aria-hidden>
      <CategoryIcon size={size + 2} />
    </span>
  )
}

interface ChipProps {
  category?: Category
  outline?: boolean
  onRemove?: () => void
  children: ReactNode
}

export function Chip({ category, outline = false, onRemove, children }: ChipProps) {
  return (
    <span className={classes('ui-chip', outline && 'ui-chip-outline', category && 'ui-chip-with-mark')}>
      {category && <CategoryMark category={category} />}
      <span className="ui-chip-label">{children}</span>
      {onRemove && (
        <button type="button" className="ui-chip-remove" aria-label={t('ui.remove')} onClick={onRemove}>
          ×
        </button>
      )}
    </span>
  )
}

interface BadgeProps {
  tone?: 'neutral' | 'outline' | 'ink' | 'success' | 'danger'
  category?: Category
  children: ReactNode
}

export function Badge({ tone = 'neutral', category, children }: BadgeProps) {
  const color = category && ({ '--ui-badge-color': categoryColor(category) } as CSSProperties)
  return (
    <span className={`ui-badge ui-badge-${tone}`} style={color}>
      {children}
    </span>
  )
}

export function Kbd({ children }: { children: ReactNode }) {
  return <kbd className="ui-kbd">{children}</kbd>
}

interface AvatarProps {
  name: string
  picture?: string
  size?: number
}

export function Avatar({ name, picture, size = 28 }: AvatarProps) {
  const characters = Array.from(name)
  // A colour that stays the same for the same name.
  const hue = characters.reduce((sum, character) => sum + character.charCodeAt(0), 0) % 360
  return (
    <span
      className="ui-avatar"
      title={name}
      style={{ width: size, height: size, fontSize: size * 0.4, background: `oklch(0.62 0.09 ${hue})` }}
    >
      {picture ? <img src={picture} alt="" /> : characters[0]?.toUpperCase()}
    </span>
  )
}

export function Stat({ label, value, note }: { label: string; value: ReactNode; note?: ReactNode }) {
  return (
    <div className="ui-stat">
      <span className="ui-stat-label">{label}</span>
      <span className="ui-stat-value">{value}</span>
      {note && <span className="ui-stat-note">{note}</span>}
    </div>
  )
}
