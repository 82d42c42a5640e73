/*
 * Shows commands in a modal list that narrows as the person types, and runs the one picked with
 * Enter or a click. The query and the active index are the only state; the matches are worked out
 * from the query on each render. The index counts through the grouped result of `findCommands`,
 * which is also the order on the screen, so keys, option ids and highlight mean the same row.
 */
import { Fragment, useId, useState, type KeyboardEvent, type ReactNode } from 'react'
import { t } from '../../i18n/translate.ts'
import { indexAfterKey, useActiveOptionInView } from '../behavior/arrow-keys.ts'
import { isComposingKey } from '../behavior/key-presses.ts'
import { SearchIcon } from '../icons/icon-set.tsx'
import { classes } from '../kit/classes.ts'
import { Kbd } from '../kit/marks.tsx'
import { Modal } from './modal.tsx'
import './texts.ts'

export interface CommandItem {
  /**
   * Serves as the row's React key, so it must be unique among the commands.
   */
  id: string
  label: string
  group: string
  /** More words to find it by. */
  keywords?: string
  icon?: ReactNode
  shortcut?: string
  run: () => void
}

interface CommandListProps {
  open: boolean
  onClose: () => void
  commands: readonly CommandItem[]
  placeholder?: string
}

/**
 * The inner component exists only while the list is open, so each opening starts with an empty
 * query and the first row active.
 */
export function CommandList({ open, ...list }: CommandListProps) {
  return open && <OpenCommandList {...list} />
}

function OpenCommandList({
  onClose,
  commands,
  placeholder = t('commandMenu.placeholder'),
}: Omit<CommandListProps, 'open'>) {
  const id = useId()
  const [query, setQuery] = useState('')
  const [active, setActive] = useState(0)
  const found = findCommands(commands, query)
  useActiveOptionInView(id, active)

  // Asks to close before the command runs, so that what the command opens comes after that
  // request.
  const run = (command: CommandItem) => {
    onClose()
    command.run()
  }
  const handleKey = (event: KeyboardEvent) => {
    // While an input method composes text, Enter and the arrows belong to it; confirming a
    // candidate must not run a command.
    if (isComposingKey(event)) return
    setActive(indexAfterKey(event, active, found.length) ?? active)
    // Undefined when nothing matches, and Enter then runs nothing.
    const command = found[active]
    if (event.key === 'Enter' && command) {
      event.preventDefault()
      run(command)
    }
  }
  return (
    <Modal
      onClose={onClose}
      backdropClassName="ui-command-backdrop"
      className="ui-command"
      aria-label={t('commandMenu.label')}
    >
      <div>
        <SearchIcon />
        <input
          role="combobox"
          aria-label={t('commandMenu.label')}
          aria-expanded={found.length > 0}
          aria-controls={`${id}-list`}
          aria-activedescendant={found[active] && `${id}-${active}`}
          placeholder={placeholder}
          value={query}
          onChange={(event) => {
            // The index goes back to 0 with each change, since the new list may be shorter: with
            // row 7 active and 2 matches left, Enter would find no command.
            setQuery(event.target.value)
            setActive(0)
          }}
          onKeyDown={handleKey}
        />
        <Kbd>Esc</Kbd>
      </div>
      {found.length === 0 ? (
        <div className="ui-command-empty" role="status">
          {t('commandMenu.empty', { query: query.trim() })}
        </div>
      ) : (
        <div id={`${id}-list`} className="ui-command-list" role="listbox" aria-label={t('commandMenu.label')}>
          {found.map((command, at) => (
            <Fragment key={command.id}>
              {command.group !== found[at - 1]?.group && (
                <div className="ui-command-heading" role="presentation">
                  {command.group}
                </div>
              )}
              <button
                id={`${id}-${at}`}
                type="button"
                role="option"
                className={classes('ui-command-item', at === active && 'is-active')}
                aria-selected={at === active}
                tabIndex={-1}
                onPointerMove={() => setActive(at)}
                onClick={() => run(command)}
              >
                {command.icon}
                <span>{command.label}</span>
                {command.shortcut && <kbd className="ui-menu-shortcut">{command.shortcut}</kbd>}
              </button>
            </Fragment>
          ))}
        </div>
      )}
    </Modal>
  )
}

/** The matches by group; groups stand in the order in which they first appear. */
function findCommands(commands: readonly CommandItem[], query: string): CommandItem[] {
  // An empty query keeps all commands, as every string includes the empty one.
  const wanted = query.trim().toLowerCase()
  // The query must occur in one piece in the joined text: label `Open` in group `File` is found by
  // `open file`, but without keywords not by `file open`.
  const matches = commands.filter(({ label, group, keywords = '' }) =>
    `${label} ${group} ${keywords}`.toLowerCase().includes(wanted),
  )
  // Brings scattered members together: groups A, B, A become A, A, B. The list draws a heading
  // wherever the group differs from the row before, so without this A would get two.
  return [...Map.groupBy(matches, ({ group }) => group).values()].flat()
}
