import { useEffect, useRef, type ComponentProps, type KeyboardEvent } from 'react'
import type { ConversationSummary } from '#shared/agent/turns.ts'
import { t } from '../../i18n/translate.ts'
import { moveFocusByKey } from '../../ui/behavior/arrow-keys.ts'
import { ChatIcon, PlusIcon } from '../../ui/icons/icon-set.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { attentionDescription, AttentionMark } from '../../widgets/attention/attention-mark.tsx'
import { useProjectAttention } from '../../widgets/attention/attention-provider.tsx'
import { relativeEditTime } from '../../widgets/project-list/project-times.ts'
import { conversationDisplayTitle } from './conversation-title.ts'
import { useFrozenOrder } from './use-frozen-order.ts'
import './texts.ts'

interface ConversationPopoverProps extends ComponentProps<'div'> {
  projectId: string
  name: string
  updatedAt: string
  items: readonly ConversationSummary[]
  currentId: string | undefined
  /** Opened by the keyboard: the first item takes the focus as soon as it is there. */
  focusFirst: boolean
  onOpen: (conversationId: string) => void
  onNew: (() => void) | undefined
  onClose: () => void
}

export function ConversationPopover({
  projectId,
  name,
  updatedAt,
  items,
  currentId,
  focusFirst,
  onOpen,
  onNew,
  onClose,
  ...rest
}: ConversationPopoverProps) {
  const list = useRef<HTMLDivElement>(null)
  const newestFirst = items.toSorted((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
  const shown = useFrozenOrder(newestFirst, items.length > 0)
  const isEmpty = shown.length === 0 && !onNew
  useEffect(() => {
    if (focusFirst && !isEmpty) list.current!.querySelector('button')!.focus()
  }, [focusFirst, isEmpty])

  const moveFocus = (event: KeyboardEvent) => {
    moveFocusByKey(event, list.current!.querySelectorAll('button'), { wrap: true })
    if (event.key !== 'ArrowLeft') return
    event.preventDefault()
    onClose()
  }
  return (
    <div role="presentation" onKeyDown={moveFocus} {...rest}>
      <header className="rail-popover-head">
        <strong title={name}>{name}</strong>
        <span>{relativeEditTime(updatedAt)}</span>
      </header>
      <div ref={list} className="rail-popover-list">
        {shown.map((conversation) => (
          <RailConversationItem
            key={conversation.id}
            projectId={projectId}
            conversation={conversation}
            current={conversation.id === currentId}
            onOpen={() => onOpen(conversation.id)}
          />
        ))}
        {onNew && (
          <button type="button" className="rail-popover-item" onClick={onNew}>
            <PlusIcon size="sm" />
            <span>{t('projectShell.newConversation')}</span>
          </button>
        )}
      </div>
    </div>
  )
}

interface RailConversationItemProps {
  projectId: string
  conversation: ConversationSummary
  current: boolean
  onOpen: () => void
}

function RailConversationItem({
  projectId,
  conversation: { id, title, updatedAt },
  current,
  onOpen,
}: RailConversationItemProps) {
  const attention = useProjectAttention(projectId, id)
  return (
    <button
      type="button"
      className={classes('rail-popover-item', current && 'is-current')}
      aria-current={current || undefined}
      {...attentionDescription(attention)}
      onClick={onOpen}
    >
      <ChatIcon size="sm" />
      <span>{conversationDisplayTitle({ title })}</span>
      <AttentionMark kind={attention} />
      <time dateTime={updatedAt}>{relativeEditTime(updatedAt)}</time>
    </button>
  )
}
