/*
 * Shows how much space one project's file history takes and opens the dialog that clears it. Two
 * separate reads feed the row: the project's size, and the shared setting that decides which hint
 * is shown. After clearing, the dialog calls `reload`, so the size is read again.
 */
import { useState } from 'react'
import { getFileHistory, getFileHistorySettings } from '../../client/requests/checkpoints.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { Button } from '../../ui/kit/button.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { ClearFileHistoryDialog } from './clear-file-history-dialog.tsx'
import './file-history.css'
import { formatHistorySize, periodLabel } from './history-words.ts'
import './texts.ts'

/** The size of a project's file history, and the button that frees some of it. */
export function FileHistorySection({ projectId }: { projectId: string }) {
  const { data, error, loading, reload } = useRead(['file-history', projectId], () =>
    getFileHistory(projectId),
  )
  // Shared by the projects, so its key has no project id. While it is loading, after a failure or
  // when no period is set, the row falls back to the plain hint.
  const days = useRead(['file-history-settings'], getFileHistorySettings).data?.autoClearDays
  // The dialog is mounted only while this is true, so its own state starts fresh at each opening.
  const [isClearing, setClearing] = useState(false)
  // Undefined means the size isn't known, which is different from 0: unknown reads as unavailable,
  // 0 as a size. Both disable the button.
  const bytes = loading || error ? undefined : data?.bytes
  return (
    <div className="file-history">
      <div>
        <strong>{t('projectFileHistory.title')}</strong>
        <small>
          {days
            ? t('projectFileHistory.hintAuto', { period: periodLabel(days) })
            : t('projectFileHistory.hint')}
        </small>
      </div>
      {loading ? (
        <Spinner size={13} />
      ) : (
        <span>
          {bytes === undefined
            ? t('projectFileHistory.unavailableShort')
            : t('projectFileHistory.size', { size: formatHistorySize(bytes) })}
        </span>
      )}
      <Button size="sm" disabled={!bytes} onClick={() => setClearing(true)}>
        {t('projectFileHistory.freeUp')}
      </Button>
      {isClearing && (
        <ClearFileHistoryDialog projectId={projectId} onCleared={reload} onClose={() => setClearing(false)} />
      )}
    </div>
  )
}
