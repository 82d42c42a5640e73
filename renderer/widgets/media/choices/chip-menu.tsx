import { useEffect, useRef, useState, type KeyboardEvent } from 'react'
import { t } from '../../../i18n/translate.ts'
import { moveFocusByKey } from '../../../ui/behavior/arrow-keys.ts'
import { isComposingKey } from '../../../ui/behavior/key-presses.ts'
import { CheckIcon, SearchIcon, SettingsIcon } from '../../../ui/icons/icon-set.tsx'
import { useCloseOnMove } from '../../../ui/overlays/use-close-on-move.ts'
import { CHIP_SELECT_SEARCH_THRESHOLD, groupChipOptions, type ChipGroup } from '../media-choices.ts'
import type { ChipOption, ChipSelectProps } from './chip-select.tsx'
import './texts.ts'

interface ChipMenuProps extends ChipSelectProps {
  onPick: (value: string) => void
  onClose: () => void
}

const ITEMS = '.canvas-chip-menu-item, .canvas-chip-option-action, .canvas-chip-menu-action'

/** The open menu of a chip. The focus moves through it. */
export function ChipMenu(props: ChipMenuProps) {
  const { label, options, notes = [], placeholder, action, optionAction, onPick, onClose } = props
  const menu = useRef<HTMLDivElement>(null)
  const search = useRef<HTMLInputElement>(null)
  const [query, setQuery] = useState('')
  useCloseOnMove(menu, onClose)
  useEffect(() => {
    const first = menu.current!.querySelector<HTMLElement>('[aria-selected=true], [aria-checked=true]')
    const start = search.current ?? first ?? menu.current!.querySelector<HTMLElement>(ITEMS)
    start?.focus({ preventScroll: start === search.current })
  }, [])

  const wanted = query.trim().toLowerCase()
  const found = options.filter((option) =>
    `${option.label} ${option.group ?? ''}`.toLowerCase().includes(wanted),
  )
  const groups = groupChipOptions(found, wanted ? [] : notes)
  const hasSpareWidth = groups.length > 1 || notes.length > 0
  const pickFirst = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isComposingKey(event)) return
    event.preventDefault()
    if (found[0]) onPick(found[0].value)
  }
  return (
    <div
      ref={menu}
      className="canvas-chip-menu-body"
      role="presentation"
      data-native-preview-overlay
      style={{ minWidth: hasSpareWidth ? 212 : optionAction ? 172 : 112 }}
      onKeyDown={(event) =>
        moveFocusByKey(event, menu.current!.querySelectorAll<HTMLElement>(`input, ${ITEMS}`))
      }
    >
      {options.length > CHIP_SELECT_SEARCH_THRESHOLD && (
        <label className="canvas-chip-menu-search">
          <SearchIcon size="sm" />
          <input
            ref={search}
            role="searchbox"
            aria-label={t('chipSelect.search', { label })}
            placeholder={t('chipSelect.search', { label })}
            value={query}
            onChange={(event) => setQuery(event.target.value)}
            onKeyDown={pickFirst}
          />
        </label>
      )}
      {groups.length > 0 ? (
        <div className="canvas-chip-menu-list" role={optionAction ? 'menu' : 'listbox'} aria-label={label}>
          {groups.map((group) => (
            <MenuGroup key={group.name ?? ''} {...props} group={group} isOnly={groups.length === 1} />
          ))}
        </div>
      ) : (
        <p className="canvas-chip-menu-note" role="status">
          {wanted ? t('chipSelect.noMatches') : (placeholder ?? t('chipSelect.nothing'))}
        </p>
      )}
      {action && (
        <button
          type="button"
          className="ui-option canvas-chip-menu-action"
          onClick={() => {
            onClose()
            action.onSelect()
          }}
        >
          {action.icon ?? <SettingsIcon size={13} />}
          <span>{action.label}</span>
        </button>
      )}
    </div>
  )
}

interface MenuGroupProps extends ChipMenuProps {
  group: ChipGroup<ChipOption>
  isOnly: boolean
}

function MenuGroup({ group, isOnly, value, optionAction, onPick, onClose }: MenuGroupProps) {
  const { name, options, notes } = group
  return (
    <div className="canvas-chip-menu-group" role={name ? 'group' : 'presentation'} aria-label={name}>
      {name && (!isOnly || notes.length > 0) && (
        <div className="canvas-chip-menu-heading" aria-hidden>
          {options.find(({ mark }) => mark !== undefined)?.mark}
          {name}
        </div>
      )}
      {options.map((option) => {
        const isChosen = option.value === value
        const row = (
          <button
            key={option.value}
            type="button"
            className="ui-option canvas-chip-menu-item"
            role={optionAction ? 'menuitemradio' : 'option'}
            aria-checked={optionAction ? isChosen : undefined}
            aria-selected={optionAction ? undefined : isChosen}
            onClick={() => onPick(option.value)}
          >
            <span>
              {option.label}
              {option.description && <small>{option.description}</small>}
            </span>
            {isChosen && <CheckIcon size="sm" />}
          </button>
        )
        if (!optionAction) return row
        return (
          <div key={option.value} className="canvas-chip-menu-row" role="presentation">
            {row}
            <button
              type="button"
              role="menuitem"
              className="ui-icon-button ui-icon-button-sm canvas-chip-option-action"
              title={optionAction.label(option)}
              aria-label={optionAction.label(option)}
              onClick={({ currentTarget }) => {
                const place = currentTarget.getBoundingClientRect()
                onClose()
                optionAction.onSelect(option.value, place)
              }}
            >
              {optionAction.icon}
            </button>
          </div>
        )
      })}
      {notes.map((note) => (
        <p key={note} className="canvas-chip-menu-note">
          {note}
        </p>
      ))}
    </div>
  )
}
