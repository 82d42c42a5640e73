import type { ReactNode, Ref } from 'react'
import { classes } from './classes.ts'
import { CategoryMark, type Category } from './marks.tsx'

interface MediaTileProps {
  name: string
  category: Category
  src?: string
  /** Drawn where there is no image address. */
  preview?: ReactNode
  meta?: ReactNode
  badge?: ReactNode
  selected?: boolean
  onClick?: () => void
  ratio?: string
  ref?: Ref<HTMLButtonElement>
}

export function MediaTile({
  name,
  category,
  src,
  preview,
  meta,
  badge,
  selected = false,
  onClick,
  ratio = '4 / 3',
  ref,
}: MediaTileProps) {
  return (
    <button
      ref={ref}
      type="button"
      className={classes('ui-media', selected && 'is-selected')}
      aria-pressed={onClick && selected}
      onClick={onClick}
    >
      <span className="ui-media-preview" style={{ aspectRatio: ratio }}>
        {src ? (
          <img src={src} alt="" loading="lazy" draggable={false} />
        ) : (
          (preview ?? <CategoryMark category={category} size={20} />)
        )}
        {badge && <span className="ui-media-badge">{badge}</span>}
      </span>
      <span className="ui-media-name" title={name}>
        <CategoryMark category={category} size={8} />
        <span className="ui-media-name-text">{name}</span>
      </span>
      {meta && <span className="ui-media-meta">{meta}</span>}
    </button>
  )
}
