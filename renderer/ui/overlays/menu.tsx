import {
  useEffect,
  useRef,
  useState,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type Ref,
} from 'react'
import { createPortal, flushSync } from 'react-dom'
import { t } from '../../i18n/translate.ts'
import { moveFocusByKey } from '../behavior/arrow-keys.ts'
import { isComposingKey } from '../behavior/key-presses.ts'
import { CheckIcon, ChevronRightIcon } from '../icons/icon-set.tsx'
import { classes } from '../kit/classes.ts'
import { SearchInput } from '../kit/fields.tsx'
import '../kit/texts.ts'
import { focusRestorer, openModals } from './modal-focus.ts'
import type { ElementRef, Placement } from './placement.ts'
import { Popover } from './popover.tsx'
import { useFocusReturn } from './use-focus-return.ts'

export type MenuItem = 'separator' | { heading: string } | MenuEntry

interface MenuEntry {
  label: string
  icon?: ReactNode
  description?: string
  tooltip?: string
  shortcut?: string
  /** Makes the item checkable; with `radio` it is one of a group. */
  checked?: boolean
  radio?: boolean
  disabled?: boolean
  danger?: boolean
  onSelect?: () => void
  /** A submenu. It opens on hover, on a press and with the right arrow. */
  items?: readonly MenuItem[]
}

interface MenuListProps {
  items: readonly MenuItem[]
  onClose: () => void
  label?: string
  /** False for a submenu that the pointer opened. */
  takesFocus?: boolean
  /** The item that opened this submenu. */
  opener?: ElementRef
}

interface Submenu {
  /** The index of its item. */
  at: number
  takesFocus: boolean
  placement: Placement
}

/** How long an open submenu waits for a pointer that crosses other items on its way there. */
const SUBMENU_GRACE = 200
/** A screen reader is silent about a dialog when the menu that opened it goes earlier. The dialog lies above it. */
const TIME_TO_READ_DIALOG = 100

export function MenuList({ items, onClose, label, takesFocus = true, opener }: MenuListProps) {
  const menu = useRef<HTMLDivElement>(null)
  const [submenu, setSubmenu] = useState<Submenu>()
  const grace = useRef<ReturnType<typeof setTimeout>>(undefined)
  const keepSubmenu = () => clearTimeout(grace.current)
  useEffect(() => {
    if (takesFocus) enabledItems(menu.current!)[0]?.focus({ preventScroll: true })
    return () => clearTimeout(grace.current)
  }, [takesFocus])

  const moveFocus = (event: KeyboardEvent) => {
    if (!menu.current!.contains(event.target as Node)) return // React bubbles a submenu's keys through its portal
    if (event.key === 'Tab') {
      event.stopPropagation() // the popover would lead it back into the menu
      return onClose()
    }
    if (moveFocusByKey(event, enabledItems(menu.current!), { wrap: true, homeAndEnd: true }) !== undefined)
      setSubmenu(undefined)
  }
  /** Once a submenu had to open leftwards, the next goes on that way instead of covering the first menu. */
  const placement = (): Placement => {
    const from = opener?.current?.getBoundingClientRect()
    return from && menu.current!.getBoundingClientRect().left < from.left ? 'left-start' : 'right-start'
  }
  const hover = (at: number, entry: MenuEntry, button: HTMLElement) => {
    keepSubmenu()
    if (submenu?.at === at || (!submenu && !entry.items)) return
    const follow = () => {
      button.focus({ preventScroll: true }) // the focus may be in the submenu that closes
      setSubmenu(
        entry.items && !entry.disabled ? { at, takesFocus: false, placement: placement() } : undefined,
      )
    }
    if (submenu) grace.current = setTimeout(follow, SUBMENU_GRACE)
    else follow()
  }
  // If one item has an icon, all get the column, so that labels line up.
  const withIcons = items.some((item) => typeof item === 'object' && 'label' in item && item.icon != null)
  return (
    <div ref={menu} className="ui-menu" role="menu" aria-label={label} tabIndex={-1} onKeyDown={moveFocus}>
      {items.map((item, at) => {
        if (item === 'separator') return <div key={at} className="ui-menu-separator" role="separator" />
        if ('heading' in item) {
          return (
            <div key={at} className="ui-menu-heading" role="presentation">
              {item.heading}
            </div>
          )
        }
        return (
          <MenuRow
            key={at}
            entry={item}
            withIcon={withIcons}
            submenu={submenu?.at === at ? submenu : undefined}
            onHover={(button) => hover(at, item, button)}
            onSubmenuHover={keepSubmenu}
            onSubmenuChange={(open) => {
              keepSubmenu()
              setSubmenu(open ? { at, takesFocus: true, placement: placement() } : undefined)
            }}
            onClose={onClose}
          />
        )
      })}
    </div>
  )
}

function enabledItems(menu: HTMLElement) {
  return [...menu.querySelectorAll<HTMLButtonElement>('.ui-menu-item:enabled')]
}

interface MenuRowProps {
  entry: MenuEntry
  withIcon: boolean
  /** Set while this row's submenu is open. */
  submenu: Submenu | undefined
  onHover: (button: HTMLElement) => void
  onSubmenuHover: () => void
  onSubmenuChange: (open: boolean) => void
  onClose: () => void
}

function MenuRow({
  entry,
  withIcon,
  submenu,
  onHover,
  onSubmenuHover,
  onSubmenuChange,
  onClose,
}: MenuRowProps) {
  const { label, icon, description, tooltip, shortcut, checked, radio, disabled, danger, onSelect, items } =
    entry
  const button = useRef<HTMLButtonElement>(null)
  const activate = () => {
    if (items) return onSubmenuChange(true)
    onClose() // what is chosen may take the focus
    onSelect?.()
  }
  const enterSubmenu = (event: KeyboardEvent) => {
    if (items && event.key === 'ArrowRight') onSubmenuChange(true)
  }
  const leaveSubmenu = (event: KeyboardEvent) => {
    if (event.key !== 'ArrowLeft') return
    event.stopPropagation() // closes one level only
    onSubmenuChange(false)
    button.current!.focus()
  }
  return (
    <>
      <button
        ref={button}
        type="button"
        role={checked === undefined ? 'menuitem' : radio ? 'menuitemradio' : 'menuitemcheckbox'}
        className={classes(
          'ui-menu-item',
          danger && 'is-danger',
          description && 'has-description',
          submenu && 'is-active',
        )}
        title={tooltip}
        aria-checked={checked}
        aria-haspopup={items && 'menu'}
        aria-expanded={items && submenu !== undefined}
        disabled={disabled}
        onClick={activate}
        onKeyDown={enterSubmenu}
        onPointerEnter={({ currentTarget }) => onHover(currentTarget)}
      >
        {withIcon && <span className="ui-option-icon">{icon}</span>}
        <span>
          {label}
          {description && <small>{description}</small>}
        </span>
        {shortcut && <kbd className="ui-menu-shortcut">{shortcut}</kbd>}
        {checked && <CheckIcon size="sm" />}
        {items && <ChevronRightIcon size="sm" />}
      </button>
      {items && submenu && (
        <Popover
          open
          onClose={() => onSubmenuChange(false)}
          anchor={button}
          placement={submenu.placement}
          className="ui-popover-menu ui-submenu"
          label={label}
        >
          <div role="presentation" onPointerEnter={onSubmenuHover} onKeyDown={leaveSubmenu}>
            <MenuList
              items={items}
              label={label}
              takesFocus={submenu.takesFocus}
              opener={button}
              onClose={onClose}
            />
          </div>
        </Popover>
      )}
    </>
  )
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
  /** Names the search field of a menu that lists as many things as the person has. */
  search?: string
  placement?: Placement
}

export function PopoverMenu({ trigger, items, label, search, placement }: PopoverMenuProps) {
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const [name, setName] = useState('')
  const returnFocus = useFocusReturn(button, open)
  /** Set while the menu stays below a dialog that a choice has opened. */
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined)
  const show = (next: boolean) => {
    clearTimeout(leaving.current)
    leaving.current = undefined
    setOpen(next)
  }
  const closeAfterChoice = () => {
    returnFocus()
    const modals = openModals.length
    queueMicrotask(() => {
      flushSync(() => {}) // draws what the choice opens
      if (openModals.length > modals) leaving.current = setTimeout(() => show(false), TIME_TO_READ_DIALOG)
      else show(false)
    })
  }
  return (
    <>
      {trigger({
        ref: button,
        onClick: ({ currentTarget }) => {
          setName(currentTarget.ariaLabel ?? currentTarget.textContent ?? '')
          show(leaving.current !== undefined || !open)
        },
        'aria-expanded': open,
        'aria-haspopup': 'menu',
      })}
      <Popover
        open={open}
        onClose={() => show(false)}
        anchor={button}
        placement={placement}
        className="ui-popover-menu"
        label={label ?? name}
      >
        {search ? (
          <SearchedMenu items={items} search={search} onClose={closeAfterChoice} />
        ) : (
          <MenuList items={items} onClose={closeAfterChoice} />
        )}
      </Popover>
    </>
  )
}

function SearchedMenu({ items, search, onClose }: { search: string } & MenuListProps) {
  const [query, setQuery] = useState('')
  const menu = useRef<HTMLDivElement>(null)
  useEffect(() => menu.current!.querySelector('input')!.focus({ preventScroll: true }), [])

  const wanted = query.trim().toLowerCase()
  const found = items.filter(
    (item) => typeof item === 'object' && 'label' in item && item.label.toLowerCase().includes(wanted),
  )
  const handleKey = (event: KeyboardEvent) => {
    const entries = enabledItems(menu.current!)
    if (event.key === 'Enter' && wanted && !isComposingKey(event)) {
      event.preventDefault() // the key would also press the trigger, which gets the focus
      entries[0]?.click()
    } else moveFocusByKey(event, entries, { wrap: true })
  }
  return (
    <div ref={menu}>
      <div role="presentation" className="ui-menu-search" onKeyDown={handleKey}>
        <SearchInput size="sm" value={query} onChange={setQuery} label={search} placeholder={search} />
      </div>
      {found.length > 0 ? (
        <MenuList items={wanted ? found : items} takesFocus={false} onClose={onClose} />
      ) : (
        <div className="ui-listbox-empty" role="status">
          {t('ui.noMatchingOptions')}
        </div>
      )}
    </div>
  )
}

interface Point {
  x: number
  y: number
}

interface ContextMenuProps extends Omit<MenuListProps, 'takesFocus' | 'opener'> {
  /** In the window. Without a point the menu is closed. */
  point: Point | undefined
  className?: string
}

export function ContextMenu({ point, ...menu }: ContextMenuProps) {
  return point && <OpenContextMenu point={point} {...menu} />
}

function OpenContextMenu({ point, items, onClose, label, className }: ContextMenuProps & { point: Point }) {
  const anchor = useRef<HTMLSpanElement>(null)
  const [restoreFocus] = useState(focusRestorer)
  useEffect(() => restoreFocus, [restoreFocus])
  return (
    <>
      {/* In the body: inside a transformed ancestor, a fixed position isn't relative to the window. */}
      {createPortal(
        <span ref={anchor} className="ui-context-anchor" style={{ left: point.x, top: point.y }} />,
        document.body,
      )}
      <Popover
        open
        onClose={onClose}
        anchor={anchor}
        className={classes('ui-popover-menu', className)}
        label={label ?? t('ui.contextMenu')}
      >
        <MenuList items={items} label={label} onClose={onClose} />
      </Popover>
    </>
  )
}

interface ContextMenuOptions {
  disabled?: boolean
  /** Stops the click from reaching the menus of enclosing areas. */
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
