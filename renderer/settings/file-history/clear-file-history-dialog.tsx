import { useRef, useState } from 'react'
import { clearFileHistory, getFileHistory } from '../../client/requests/checkpoints.ts'
import { useAction } from '../../client/use-action.ts'
import { useRead } from '../../client/use-read.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { useLastWhile } from '../../ui/behavior/use-last-while.ts'
import { Button } from '../../ui/kit/button.tsx'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { Alert } from '../../ui/kit/messages.tsx'
import { Spinner } from '../../ui/kit/waiting.tsx'
import { Dialog } from '../../ui/overlays/dialog.tsx'
import { Popover } from '../../ui/overlays/popover.tsx'
import { FileHistoryCalendar, startOfDay } from './file-history-calendar.tsx'
import { formatHistorySize, periodOptions } from './history-words.ts'
import './texts.ts'

const DAY = 86_400_000
const CUSTOM = 'custom'

interface ClearFileHistoryDialogProps {
  projectId: string
  onCleared: () => void
  onClose: () => void
}

/** Clears the history before a chosen time, and says first what that frees and costs. */
export function ClearFileHistoryDialog({ projectId, onCleared, onClose }: ClearFileHistoryDialogProps) {
  const [{ period, cutoff }, setChoice] = useState(() => preset('30'))
  const [isCalendarOpen, setCalendarOpen] = useState(false)
  const periodRow = useRef<HTMLDivElement>(null)
  const preview = useRead(['file-history-preview', projectId, cutoff], () =>
    getFileHistory(projectId, cutoff),
  )
  const lastPreview = useLastWhile(preview.data, !preview.data)
  const clearing = useAction()

  const isCustom = period === CUSTOM
  const removable = preview.error ? undefined : preview.data?.removableBytes
  const formatCutoff = (format: Intl.DateTimeFormatOptions) =>
    new Date(cutoff).toLocaleString(currentLanguage, format)
  const choose = (next: string) => {
    clearing.clearError()
    setCalendarOpen(next === CUSTOM)
    setChoice(next === CUSTOM ? { period: CUSTOM, cutoff: startOfDay(cutoff) } : preset(next))
  }
  const pickDay = (day: number) => {
    setChoice({ period: CUSTOM, cutoff: day })
    setCalendarOpen(false)
    periodRow.current!.querySelector<HTMLElement>('[aria-checked="true"]')!.focus()
  }
  const clear = async () => {
    if (!(await clearing.run(() => clearFileHistory(projectId, cutoff)))) return
    onCleared()
    onClose()
  }
  const close = () => {
    if (!clearing.busy) onClose()
  }
  const customLabel = isCustom
    ? formatCutoff({ month: 'short', day: 'numeric' })
    : t('projectFileHistory.periodCustom')
  return (
    <Dialog
      open
      size="sm"
      className="file-history-dialog"
      title={t('projectFileHistory.dialogTitle')}
      description={t('projectFileHistory.dialogDescription')}
      onClose={close}
      footer={
        <>
          <Button onClick={close}>{t('common.cancel')}</Button>
          <Button variant="primary" disabled={clearing.busy || !removable} onClick={clear}>
            {clearing.busy ? t('projectFileHistory.clearing') : clearLabel(removable)}
          </Button>
        </>
      }
    >
      <div ref={periodRow} className="file-history-period">
        <span>{t('projectFileHistory.period')}</span>
        <SegmentedControl
          size="sm"
          label={t('projectFileHistory.period')}
          value={period}
          options={[...periodOptions(), { value: CUSTOM, label: customLabel }]}
          onChange={choose}
        />
      </div>
      <Popover
        open={isCalendarOpen}
        onClose={() => setCalendarOpen(false)}
        anchor={periodRow}
        placement="bottom-end"
        label={t('projectFileHistory.customDate')}
      >
        <FileHistoryCalendar value={cutoff} onChange={pickDay} />
      </Popover>
      <div className="file-history-summary" aria-live="polite" aria-busy={preview.loading}>
        <p>
          <strong>{lastPreview ? formatHistorySize(lastPreview.removableBytes ?? 0) : '—'}</strong>
          {t('projectFileHistory.frees')}
        </p>
        <p>
          <strong>{lastPreview?.turns ?? '—'}</strong>
          {t('projectFileHistory.turns', { count: lastPreview?.turns ?? 0 })}
        </p>
        {preview.loading && <Spinner size={12} />}
      </div>
      {clearing.error || preview.error ? (
        <Alert tone="danger">{clearing.error ?? t('projectFileHistory.unavailable')}</Alert>
      ) : (
        <p className="file-history-cutoff">
          {t('projectFileHistory.before', {
            date: formatCutoff({ dateStyle: 'medium', timeStyle: isCustom ? undefined : 'short' }),
          })}
        </p>
      )}
    </Dialog>
  )
}

function preset(days: string) {
  return { period: days, cutoff: Date.now() - Number(days) * DAY }
}

function clearLabel(removable: number | undefined) {
  if (removable === undefined) return t('projectFileHistory.clear')
  if (removable === 0) return t('projectFileHistory.nothing')
  return t('projectFileHistory.clearSize', { size: formatHistorySize(removable) })
}
