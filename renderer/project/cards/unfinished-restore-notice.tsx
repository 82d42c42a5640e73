import { useState } from 'react'
import type { TurnChange } from '#shared/agent/turns.ts'
import { ApiError } from '../../client/api-error.ts'
import { getUnfinishedChanges, restoreUnfinished } from '../../client/requests/checkpoints.ts'
import { useAction } from '../../client/use-action.ts'
import { t } from '../../i18n/translate.ts'
import { WarningIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import '../changes/texts.ts'
import './cards.css'

interface UnfinishedRestoreNoticeProps {
  projectId: string
  disabled: boolean
  workspaceRevision: number
  onClose: () => void
}

const SHOWN_CHANGES = 10

/** A restore or an undo was cut off. Nothing else changes the files until the person has decided. */
export function UnfinishedRestoreNotice({
  projectId,
  disabled,
  workspaceRevision,
  onClose,
}: UnfinishedRestoreNoticeProps) {
  const [found, setFound] = useState<{ revision: number; changes: Pick<TurnChange, 'path' | 'kind'>[] }>()
  const action = useAction()
  const { busy, error } = action
  // The list is stale once the workspace has changed.
  const changes = found?.revision === workspaceRevision ? found.changes : undefined

  const run = (work: () => Promise<void>) =>
    action.run(() =>
      work().catch((failure: unknown) => {
        if (failure instanceof ApiError && failure.status === 404) return onClose() // nothing is left to put back
        setFound(undefined)
        throw failure
      }),
    )
  const look = () =>
    run(async () => {
      setFound({ revision: workspaceRevision, changes: await getUnfinishedChanges(projectId) })
    })
  const restore = () =>
    run(async () => {
      await restoreUnfinished(projectId)
      onClose()
    })

  const count = changes?.length ?? 0
  return (
    <section className="ask-card">
      <header>
        <WarningIcon />
        <span role="status">{t('checkpoints.unfinished.interrupted')}</span>
      </header>
      {error && <p role="alert">{error}</p>}
      {changes && count === 0 && <p>{t('checkpoints.unfinished.alreadyBack')}</p>}
      {changes && count > 0 && (
        <>
          <p>{t('checkpoints.unfinished.willPutBack', { count })}</p>
          <ul>
            {changes.slice(0, SHOWN_CHANGES).map(({ kind, path }) => (
              <li key={path}>
                {t(`checkpoints.unfinished.kind.${kind}`)} <code>{path}</code>
              </li>
            ))}
            {count > SHOWN_CHANGES && <li>{t('checkpoints.andMore', { count: count - SHOWN_CHANGES })}</li>}
          </ul>
        </>
      )}
      <footer>
        <Button size="sm" variant="primary" disabled={busy || disabled} onClick={changes ? restore : look}>
          {!changes
            ? t('checkpoints.unfinished.putFilesBack')
            : count === 0
              ? t('checkpoints.unfinished.ok')
              : t('checkpoints.unfinished.putBack', { count })}
        </Button>
        {count > 0 && (
          <Button size="sm" variant="ghost" disabled={busy} onClick={onClose}>
            {t('checkpoints.unfinished.notNow')}
          </Button>
        )}
      </footer>
    </section>
  )
}
