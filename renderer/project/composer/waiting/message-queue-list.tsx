import type { PendingPrompt } from '#shared/agent/conversation-view.ts'
import { t } from '../../../i18n/translate.ts'
import { CloseIcon, EditIcon, ListIcon, SpinnerIcon, SteerIcon } from '../../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../../ui/kit/button.tsx'
import type { SendingMessage } from '../../../widgets/composer/drafts/composer-draft.ts'
import '../texts.ts'
import './message-queue.css'
import { sendingText } from './sending-messages.ts'

interface MessageQueueListProps {
  items: readonly PendingPrompt[]
  /** On their way to the service. */
  sending: readonly SendingMessage[]
  disabled: boolean
  /** An outside agent can't be steered; the message goes first when its turn ends. */
  prioritizeOnly: boolean
  onRemove: (turnId: string) => void
  onSteer: (turnId: string) => void
  onEdit: (prompt: PendingPrompt) => void
}

/** Messages that wait for the running turn to end. */
export function MessageQueueList({ items, sending, prioritizeOnly, ...actions }: MessageQueueListProps) {
  if (items.length + sending.length === 0) return null
  return (
    <ul className="message-queue" aria-label={t('queue.label')}>
      {items.map((item) => (
        <QueuedPromptRow key={item.turnId} item={item} prioritizeOnly={prioritizeOnly} {...actions} />
      ))}
      {sending.map((message) => (
        <li key={message.sentAt} className="message-queue-row">
          <SpinnerIcon size="sm" />
          <span className="message-queue-text">{sendingText(message)}</span>
        </li>
      ))}
    </ul>
  )
}

type QueuedPromptRowProps = Omit<MessageQueueListProps, 'items' | 'sending'> & { item: PendingPrompt }

function QueuedPromptRow(props: QueuedPromptRowProps) {
  const { item, disabled, prioritizeOnly, onRemove, onSteer, onEdit } = props
  const isEditable = isQueuedPromptEditable(item)
  const steer = prioritizeOnly ? 'prioritize' : 'steer'
  return (
    <li className="message-queue-row">
      <ListIcon size="sm" />
      <span className="message-queue-text" title={item.prompt}>
        {queuedPromptText(item)}
      </span>
      <IconButton
        size="sm"
        label={t('queue.editTitle')}
        title={t(isEditable ? 'queue.editTitle' : 'queue.editAttachments')}
        disabled={disabled || !isEditable}
        onClick={() => onEdit(item)}
      >
        <EditIcon size="sm" />
      </IconButton>
      <Button
        size="sm"
        variant="ghost"
        icon={<SteerIcon size="sm" />}
        title={t(`queue.${steer}Title`)}
        disabled={disabled}
        onClick={() => onSteer(item.turnId)}
      >
        {t(`queue.${steer}`)}
      </Button>
      <IconButton
        size="sm"
        label={t('queue.remove')}
        disabled={disabled}
        // The second press of a double click would remove the message that has taken its place.
        onClick={({ detail }) => detail < 2 && onRemove(item.turnId)}
      >
        <CloseIcon size="sm" />
      </IconButton>
    </li>
  )
}

/** The composer can't take files back that the service has already stored. */
export function isQueuedPromptEditable({ references, images, attachments }: PendingPrompt): boolean {
  return !references?.length && images.length === 0 && !attachments?.length
}

function queuedPromptText({ prompt, contexts, images }: PendingPrompt): string {
  const labels = contexts?.map(({ label }) => label).join(' · ')
  return prompt || labels || t('queue.images', { count: images.length })
}
