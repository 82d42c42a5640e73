import {
  useEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
} from 'react'
import { t } from '../../i18n/translate.ts'
import { CheckIcon } from '../icons/icon-set.tsx'
import { classes } from '../kit/classes.ts'
import '../kit/texts.ts'
import type { Placement } from './placement.ts'
import { Popover } from './popover.tsx'

export type MenuItem =
  | 'separator'
  | { heading: string }
  | {
      label: string
      icon?: ReactNode
      description?: string
      shortcut?: string
      /** Given, the item is one that can be checked; with `radio` it is one of a group. */
      checked?: boolean
      radio?: boolean
      disabled?: boolean
      danger?: boolean
      onSelect?: () => void
    }

interface MenuListProps {
  items: readonly MenuItem[]
  onClose: () => void
}

export function MenuList({ items, onClose }: MenuListProps) {
  const menu = useRef<HTMLDivElement>(null)
  useEffect(() => enabledItems(menu.current!)[0]?.focus({ preventScroll: true }), [])
  const moveFocus = (event: KeyboardEvent) => {
    const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
    if (!step) return
    event.preventDefault()
    const enabled = enabledItems(menu.current!)
    const current = enabled.indexOf(document.activeElement as HTMLButtonElement)
    enabled[(current + step + enabled.length) % enabled.length]?.focus()
  }
  // With one icon all labels stand in line after an icon's space.
  const withIcons = items.some((item) => typeof item === 'object' && 'label' in item && item.icon != null)
  return (
    <div ref={menu} className="ui-menu" role="menu" tabIndex={-1} onKeyDown={moveFocus}>
      {items.map((item, at) => {
        if (item === 'separator') return <div key={at} className="ui-menu-separator" role="separator" />
        if ('heading' in item) {
          return (
            <div key={at} className="ui-menu-heading" role="presentation">
              {item.heading}
            </div>
          )
        }
        const { label, icon, description, shortcut, checked, radio, disabled, danger, onSelect } = item
        return (
          <button
            key={at}
            type="button"
            role={checked === undefined ? 'menuitem' : radio ? 'menuitemradio' : 'menuitemcheckbox'}
            className={classes('ui-menu-item', danger && 'is-danger', description && 'has-description')}
            aria-checked={checked}
            disabled={disabled}
            onClick={() => {
              onSelect?.()
              onClose()
            }}
          >
            {withIcons && <span className="ui-option-icon">{icon}</span>}
            <span>
              {label}
              {description && <small>{description}</small>}
            </span>
            {shortcut && <kbd className="ui-menu-shortcut">{shortcut}</kbd>}
            {checked && <CheckIcon size="sm" />}
          </button>
        )
      })}
    </div>
  )
}

function enabledItems(menu: HTMLElement) {
  return [...menu.querySelectorAll<HTMLButtonElement>('.ui-menu-item:enabled')]
}

interface TriggerProps {
  ref: Ref<HTMLButtonElement>
  onClick: (event: MouseEvent<HTMLButtonElement>) => void
  'aria-expanded': boolean
  'aria-haspopup': 'menu'
}

interface PopoverMenuProps {
  /** Draws the button that opens the menu, with these attributes on it. */
  trigger: (props: TriggerProps) => ReactNode
  items: readonly MenuItem[]
  /** The menu's name, where the trigger's own text says too little. */
  label?: string
  placement?: Placement
}

export function PopoverMenu({ trigger, items, label, placement }: PopoverMenuProps) {
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const [name, setName] = useState('')
  const closeAfterChoice = () => {
    setOpen(false)
    button.current?.focus()
  }
  return (
    <>
      {trigger({
        ref: button,
        onClick: ({ currentTarget }) => {
          setName(currentTarget.ariaLabel ?? currentTarget.textContent ?? '')
          setOpen(!open)
        },
        'aria-expanded': open,
        'aria-haspopup': 'menu',
      })}
      <Popover
        open={open}
        onClose={() => setOpen(false)}
        anchor={button}
        placement={placement}
        className="ui-popover-menu"
        label={label ?? name}
      >
        <MenuList items={items} onClose={closeAfterChoice} />
      </Popover>
    </>
  )
}

interface Point {
  x: number
  y: number
}

interface ContextMenuProps extends MenuListProps {
  /** In the window. Without a point the menu is closed. */
  point: Point | undefined
  className?: string
}

export function ContextMenu({ point, items, onClose, className }: ContextMenuProps) {
  return point && <OpenContextMenu point={point} items={items} onClose={onClose} className={className} />
}

function OpenContextMenu({ point, items, onClose, className }: ContextMenuProps & { point: Point }) {
  // The menu measures its anchor, so it waits until that is on the page.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null)
  const anchorRef = useMemo(() => ({ current: anchor }), [anchor])
  useEffect(() => {
    const before = document.activeElement
    return () => {
      if (before instanceof HTMLElement) before.focus({ preventScroll: true })
    }
  }, [])
  return (
    <>
      <span ref={setAnchor} className="ui-context-anchor" style={{ left: point.x, top: point.y }} />
      <Popover
        open={anchor !== null}
        onClose={onClose}
        anchor={anchorRef}
        className={classes('ui-popover-menu', className)}
        label={t('ui.contextMenu')}
      >
        <MenuList items={items} onClose={onClose} />
      </Popover>
    </>
  )
}

interface ContextMenuOptions {
  disabled?: boolean
  /** Menus of enclosing areas don't hear of the click. */
  contained?: boolean
  menuClassName?: string
}

/** A context menu for an element: `onContextMenu` goes on the element, `menu` is drawn beside it. */
export function useContextMenu(
  items: readonly MenuItem[],
  { disabled = false, contained = false, menuClassName }: ContextMenuOptions = {},
) {
  const [point, setPoint] = useState<Point>()
  const onContextMenu = (event: MouseEvent) => {
    event.preventDefault()
    if (disabled) return
    if (contained) event.stopPropagation()
    setPoint({ x: event.clientX, y: event.clientY })
  }
  const menu = (
    <ContextMenu point={point} items={items} onClose={() => setPoint(undefined)} className={menuClassName} />
  )
  return { onContextMenu, menu }
}

interface ContextMenuAreaProps {
  items: readonly MenuItem[]
  disabled?: boolean
  inline?: boolean
  menuClassName?: string
  children: ReactNode
}

export function ContextMenuArea({
  items,
  disabled,
  inline = false,
  menuClassName,
  children,
}: ContextMenuAreaProps) {
  const { onContextMenu, menu } = useContextMenu(items, { disabled, contained: inline, menuClassName })
  const Area = inline ? 'span' : 'div'
  return (
    <>
      <Area className="ui-context-area" onContextMenu={onContextMenu}>
        {children}
      </Area>
      {menu}
    </>
  )
}
