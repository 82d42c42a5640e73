import type { ScheduledMessage } from '#shared/agent/conversation-view.ts'
import { t } from '../../../i18n/translate.ts'
import { ClockIcon, CloseIcon, EditIcon } from '../../../ui/icons/icon-set.tsx'
import { IconButton } from '../../../ui/kit/button.tsx'
import { classes } from '../../../ui/kit/classes.ts'
import '../texts.ts'
import { formatScheduledTime } from './later-command.ts'
import './message-queue.css'

interface ScheduledMessageListProps {
  items: readonly ScheduledMessage[]
  disabled: boolean
  editDisabled: boolean
  onEdit: (message: ScheduledMessage) => void
  onRemove: (id: string) => void
}

/** Messages that go out by themselves at their time. */
export function ScheduledMessageList(props: ScheduledMessageListProps) {
  const { items, disabled, editDisabled, onEdit, onRemove } = props
  if (items.length === 0) return null
  return (
    <ul className="message-queue" aria-label={t('later.label')}>
      {items.map((message) => {
        const { id, at, missed } = message
        const text = messageText(message)
        const time = formatScheduledTime(at)
        return (
          <li key={id} className="message-queue-row">
            <ClockIcon size="sm" />
            <time className={classes(missed && 'is-missed')} dateTime={new Date(at).toISOString()}>
              {missed ? t('later.missed', { time }) : time}
            </time>
            <span className="message-queue-text" title={text}>
              {text}
            </span>
            <IconButton
              size="sm"
              label={t('later.edit')}
              disabled={editDisabled}
              onClick={() => onEdit(message)}
            >
              <EditIcon size="sm" />
            </IconButton>
            <IconButton
              size="sm"
              label={t('later.remove')}
              disabled={disabled}
              // The second press of a double click would remove the message that has taken its place.
              onClick={({ detail }) => detail < 2 && onRemove(id)}
            >
              <CloseIcon size="sm" />
            </IconButton>
          </li>
        )
      })}
    </ul>
  )
}

/** A message without words is named after what goes along with it. */
function messageText({ prompt, attachments = [], contexts = [] }: ScheduledMessage): string {
  const parts = [
    ...attachments.map(({ relativePath }) => relativePath),
    ...contexts.map(({ label }) => label),
  ]
  return prompt || parts.join(' · ')
}
