import { useEffect, useRef, useState } from 'react'
import type { ConversationSummary } from '#shared/agent/turns.ts'
import { listArchivedConversations } from '../../client/requests/conversations.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { conversationDisplayTitle } from '../../shell/sidebar/conversation-title.ts'
import { useFrozenOrder } from '../../shell/sidebar/use-frozen-order.ts'
import { ArchiveIcon, FileTextIcon, HistoryIcon, SpinnerIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton, PlainButton } from '../../ui/kit/button.tsx'
import { SearchInput } from '../../ui/kit/fields.tsx'
import { Popover } from '../../ui/overlays/popover.tsx'
import { useProjectWindow } from '../window/use-project-window.ts'
import './conversation-menu.css'
import { ArchivedConversations } from './archived-conversations.tsx'
import { ConversationRow } from './conversation-row.tsx'
import './texts.ts'

/** The list gets a search field from this many conversations on. */
const CONVERSATION_SEARCH_MIN = 8

interface ConversationMenuProps {
  conversations: readonly ConversationSummary[]
  conversationId: string | undefined
  runningConversationId: string | undefined
  disabled: boolean
  onOpen: (conversationId: string) => void
  onShowInstructions: () => void
}

/** The project's conversations: open, rename, archive and restore. */
export function ConversationMenu(props: ConversationMenuProps) {
  const trigger = useRef<HTMLButtonElement>(null)
  const [isOpen, setOpen] = useState(false)
  const [search, setSearch] = useState('')
  const close = () => setOpen(false)
  return (
    <>
      <IconButton
        ref={trigger}
        size="sm"
        label={t('conversations.history')}
        active={isOpen}
        aria-pressed={undefined}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        disabled={props.disabled}
        onClick={() => setOpen(!isOpen)}
      >
        <HistoryIcon />
      </IconButton>
      <Popover
        open={isOpen}
        onClose={close}
        anchor={trigger}
        placement="bottom-end"
        className="conversation-popover"
        label={t('conversations.label')}
      >
        <MenuContent
          {...props}
          search={search}
          onSearch={setSearch}
          onClose={close}
          onShowInstructions={() => {
            close()
            trigger.current!.focus() // the dialog gives it back there
            props.onShowInstructions()
          }}
        />
      </Popover>
    </>
  )
}

interface MenuContentProps extends ConversationMenuProps {
  search: string
  onSearch: (search: string) => void
  onClose: () => void
}

function MenuContent(props: MenuContentProps) {
  const { conversations, conversationId, runningConversationId, search, onSearch, onClose } = props
  const { projectId } = useProjectWindow()
  const content = useRef<HTMLDivElement>(null)
  const [archived, setArchived] = useState<ConversationSummary[]>()
  const action = useAction()
  const ordered = useFrozenOrder(conversations, true)
  const isSearchable = conversations.length >= CONVERSATION_SEARCH_MIN
  useEffect(() => {
    const frame = requestAnimationFrame(() =>
      content.current?.querySelector<HTMLElement>('input, .conversation-entry')?.focus(),
    )
    return () => cancelAnimationFrame(frame)
  }, [])

  const error = action.error && (
    <p className="conversation-menu-error" role="alert">
      {action.error}
    </p>
  )
  if (archived) {
    return (
      <ArchivedConversations
        archived={archived}
        action={action}
        onTaken={(id) => setArchived((shown) => shown?.filter((each) => each.id !== id))}
        onBack={() => setArchived(undefined)}
      >
        {error}
      </ArchivedConversations>
    )
  }
  const wanted = isSearchable ? search.trim().toLowerCase() : ''
  const shown = ordered.filter((each) => conversationDisplayTitle(each).toLowerCase().includes(wanted))
  const showArchived = () =>
    action.run(async () => setArchived(await listArchivedConversations(projectId)), 'archive')
  return (
    <div ref={content} className="conversation-menu">
      {isSearchable ? (
        <SearchInput
          size="sm"
          value={search}
          onChange={onSearch}
          label={t('conversations.search')}
          placeholder={t('conversations.search')}
        />
      ) : (
        <strong className="conversation-menu-title">{t('conversations.label')}</strong>
      )}
      <div className="conversation-list">
        {shown.map((conversation) => (
          <ConversationRow
            key={conversation.id}
            conversation={conversation}
            current={conversation.id === conversationId}
            running={conversation.id === runningConversationId}
            action={action}
            onOpen={() => {
              onClose()
              props.onOpen(conversation.id)
            }}
          />
        ))}
        {shown.length === 0 && <p className="conversation-menu-note">{t('conversations.noMatch')}</p>}
      </div>
      <footer>
        <PlainButton
          className="conversation-menu-link"
          disabled={action.busy}
          onClick={() => void showArchived()}
        >
          {action.running === 'archive' ? <SpinnerIcon size="sm" /> : <ArchiveIcon size="sm" />}
          {t('conversations.showArchived')}
        </PlainButton>
        {conversationId && (
          <button type="button" className="conversation-menu-link" onClick={props.onShowInstructions}>
            <FileTextIcon size="sm" />
            {t('conversations.instructions')}
          </button>
        )}
      </footer>
      {error}
    </div>
  )
}
