import type { ReactNode } from 'react'
import type { AgentMessageItem } from '#shared/agent/turns.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { CheckIcon, CopyIcon, GitBranchIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import { classes } from '../../ui/kit/classes.ts'
import { MessageItem } from '../work/message-item.tsx'
import './texts.ts'

interface AssistantResponseProps {
  items: readonly AgentMessageItem[]
  /** The turn is running. */
  active: boolean
  isLatest: boolean
  copiedId?: string
  onCopy: (id: string, text: string) => void
  onBranch?: (entryId: string) => void
  branchDisabled: boolean
  changes?: ReactNode
}

export function AssistantResponse({
  items,
  active,
  isLatest,
  copiedId,
  onCopy,
  onBranch,
  branchDisabled,
  changes,
}: AssistantResponseProps) {
  const finished = active ? [] : items.filter(({ status, text }) => status === 'completed' && text.trim())
  const last = finished.at(-1)
  return (
    <div
      className={classes('assistant-response', isLatest && 'is-latest')}
      role="group"
      aria-label={t('timeline.fromAgent')}
    >
      {items.map((item) => (
        <MessageItem
          key={item.id}
          item={item}
          hideError={active && item.error !== undefined}
          streaming={active && item === items.at(-1) && item.status === 'inProgress'}
        />
      ))}
      {changes}
      {last && (
        <footer className="message-actions">
          <IconButton
            size="sm"
            label={t('timeline.copyResponse')}
            title={t('common.copy')}
            onClick={() => onCopy(last.id, finished.map(({ text }) => text).join('\n\n'))}
          >
            {copiedId === last.id ? <CheckIcon size="sm" /> : <CopyIcon size="sm" />}
          </IconButton>
          {onBranch && (
            <IconButton
              size="sm"
              label={t('timeline.branchChat')}
              disabled={branchDisabled || !last.branchEntryId}
              onClick={() => onBranch(last.branchEntryId!)}
            >
              <GitBranchIcon size="sm" />
            </IconButton>
          )}
          {last.timestamp !== undefined && (
            <time dateTime={new Date(last.timestamp).toISOString()}>
              {messageTime.format(last.timestamp)}
            </time>
          )}
        </footer>
      )}
    </div>
  )
}

const messageTime = new Intl.DateTimeFormat(currentLanguage, {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
})
