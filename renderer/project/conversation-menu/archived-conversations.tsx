import { useEffect, useState, type ReactNode } from 'react'
import type { ConversationSummary } from '#shared/agent/turns.ts'
import type { Action } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { conversationDisplayTitle } from '../../shell/sidebar/conversation-title.ts'
import { listenForPresses } from '../../ui/behavior/pointer-presses.ts'
import { ArrowLeftIcon, SpinnerIcon, TrashIcon, UndoIcon } from '../../ui/icons/icon-set.tsx'
import { Button, IconButton } from '../../ui/kit/button.tsx'
import { relativeEditTime } from '../../widgets/project-list/project-times.ts'
import { deleteArchived, restoreArchived } from '../commands/conversation-list.ts'
import { useProjectWindow } from '../window/use-project-window.ts'
import './texts.ts'

interface ArchivedConversationsProps {
  archived: readonly ConversationSummary[]
  action: Action
  /** One was restored or deleted, perhaps after the person went back. */
  onTaken: (id: string) => void
  onBack: () => void
  children: ReactNode
}

export function ArchivedConversations(props: ArchivedConversationsProps) {
  const { archived, action, onTaken, onBack, children } = props
  const projectWindow = useProjectWindow()
  /** The conversation whose next press deletes it for good. */
  const [armed, setArmed] = useState<string>()
  const isBusy = action.busy
  useEffect(() => {
    if (armed === undefined) return
    const listening = new AbortController()
    const disarm = (target: EventTarget | null) =>
      (target as Element | null)?.closest('.is-confirming') || setArmed(undefined)
    listenForPresses(disarm, listening.signal)
    return () => listening.abort()
  }, [armed])

  const take = async (id: string, request: () => Promise<unknown>) => {
    if (!(await action.run(request, id))) return
    setArmed(undefined)
    onTaken(id)
  }
  return (
    <div className="conversation-menu">
      <header className="conversation-menu-title">
        <IconButton size="sm" label={t('conversations.back')} onClick={onBack}>
          <ArrowLeftIcon size="sm" />
        </IconButton>
        <strong>{t('conversations.showArchived')}</strong>
      </header>
      <div className="conversation-list">
        {archived.map((conversation) => {
          const { id, updatedAt } = conversation
          const title = conversationDisplayTitle(conversation)
          const isArmed = armed === id
          return (
            <div key={id} className="conversation-row is-archived">
              <div className="conversation-entry">
                <span title={title}>{title}</span>
                <small>{relativeEditTime(updatedAt)}</small>
              </div>
              <IconButton
                size="sm"
                label={t('conversations.restoreName', { title })}
                disabled={isBusy}
                onClick={() => void take(id, () => restoreArchived(projectWindow, id))}
              >
                {action.running === id && !isArmed ? <SpinnerIcon size="sm" /> : <UndoIcon size="sm" />}
              </IconButton>
              <Button
                size="sm"
                variant={isArmed ? 'danger' : 'ghost'}
                className={isArmed ? 'is-confirming' : undefined}
                aria-label={t('conversations.deleteName', { title })}
                title={t('conversations.deleteName', { title })}
                disabled={isBusy}
                onBlur={() => setArmed(undefined)}
                onClick={() =>
                  isArmed ? void take(id, () => deleteArchived(projectWindow, id)) : setArmed(id)
                }
              >
                {isArmed ? t('conversations.confirmDelete') : <TrashIcon size="sm" />}
              </Button>
            </div>
          )
        })}
      </div>
      <p className="conversation-menu-note">
        {t(`conversations.${archived.length > 0 ? 'archivedHint' : 'noArchived'}`)}
      </p>
      {children}
    </div>
  )
}
