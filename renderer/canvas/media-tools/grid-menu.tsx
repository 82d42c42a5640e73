import { useState, type KeyboardEvent, type SyntheticEvent } from 'react'
import { t } from '../../i18n/translate.ts'
import { ChevronRightIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { clamp } from '../model/board-layout.ts'
import './texts.ts'

const PRESET_SIDES = [2, 3, 4, 5]
const MAX_SIDE = 8
const SUBMENU_WIDTH = 190
const CELL_STEPS: Record<string, number> = {
  ArrowLeft: -1,
  ArrowRight: 1,
  ArrowUp: -MAX_SIDE,
  ArrowDown: MAX_SIDE,
}

interface GridSize {
  columns: number
  rows: number
}

interface GridMenuProps {
  disabled: boolean
  onPick: (size: GridSize) => void
}

export function GridMenuItems({ disabled, onPick }: GridMenuProps) {
  const [side, setSide] = useState<'left' | 'right'>()
  const openSubmenu = ({ currentTarget }: SyntheticEvent) => {
    if (disabled) return
    const edge = Math.min(innerWidth, currentTarget.closest('.react-flow')!.getBoundingClientRect().right)
    setSide(currentTarget.getBoundingClientRect().right + SUBMENU_WIDTH <= edge ? 'right' : 'left')
  }
  const enterSubmenu = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowRight') return
    event.currentTarget.nextElementSibling?.querySelector<HTMLElement>('[tabindex="0"]')?.focus()
  }
  return (
    <>
      {PRESET_SIDES.map((count) => (
        <button
          key={count}
          type="button"
          role="menuitem"
          className="ui-menu-item"
          disabled={disabled}
          onPointerEnter={() => setSide(undefined)}
          onClick={() => onPick({ columns: count, rows: count })}
        >
          <span>
            {t('assetCanvas.mediaTools.gridPreset', { count: count ** 2, columns: count, rows: count })}
          </span>
        </button>
      ))}
      <div
        className="canvas-grid-custom"
        role="presentation"
        onPointerEnter={openSubmenu}
        onPointerLeave={() => setSide(undefined)}
        onFocus={openSubmenu}
        onBlur={({ currentTarget, relatedTarget }) =>
          currentTarget.contains(relatedTarget) || setSide(undefined)
        }
      >
        <button
          type="button"
          role="menuitem"
          className={classes('ui-menu-item', side && 'is-active')}
          aria-haspopup="true"
          aria-expanded={side !== undefined}
          disabled={disabled}
          onClick={openSubmenu}
          onKeyDown={enterSubmenu}
        >
          <span>{t('assetCanvas.mediaTools.gridCustom')}</span>
          <ChevronRightIcon size="sm" />
        </button>
        {side && <GridSizePicker className={`is-${side}`} onPick={onPick} />}
      </div>
    </>
  )
}

function GridSizePicker({ className, onPick }: { className: string; onPick: GridMenuProps['onPick'] }) {
  const [current, setCurrent] = useState(MAX_SIDE + 1) // 2 × 2
  const shown = sizeOfCell(current)
  const moveFocus = (event: KeyboardEvent<HTMLElement>, at: number) => {
    const step = CELL_STEPS[event.key]
    if (step === undefined) return
    event.preventDefault()
    const cells = event.currentTarget.parentElement!.querySelectorAll('button')
    cells[clamp(at + step, 0, cells.length - 1)]!.focus()
  }
  return (
    <div className={classes('canvas-grid-picker', className)}>
      {Array.from({ length: MAX_SIDE ** 2 }, (_, at) => {
        const size = sizeOfCell(at)
        return (
          <button
            key={at}
            type="button"
            className={classes(size.columns <= shown.columns && size.rows <= shown.rows && 'is-inside')}
            aria-label={`${size.columns} × ${size.rows}`}
            tabIndex={at === current ? 0 : -1}
            onPointerEnter={() => setCurrent(at)}
            onFocus={() => setCurrent(at)}
            onKeyDown={(event) => moveFocus(event, at)}
            onClick={() => onPick(size)}
          />
        )
      })}
      <output>{`${shown.columns} × ${shown.rows}`}</output>
    </div>
  )
}

function sizeOfCell(at: number): GridSize {
  return { columns: (at % MAX_SIDE) + 1, rows: Math.floor(at / MAX_SIDE) + 1 }
}
