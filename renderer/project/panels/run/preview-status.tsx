import { useEffect, useState } from 'react'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import { t } from '../../../i18n/translate.ts'
import { GameIcon } from '../../../ui/game-icons/game-icon.tsx'
import { SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { EmptyState } from '../../../ui/kit/messages.tsx'
import { PanelStatusCard } from '../panel-status-card.tsx'
import '../texts.ts'

type PreviewStatusProps = Pick<PreviewState, 'status' | 'error' | 'phase' | 'startedAt'>

/** Says why there is no game to see. */
export function PreviewStatus({ status, error, phase, startedAt }: PreviewStatusProps) {
  switch (status) {
    case 'starting':
      return <PreviewStarting phase={phase} startedAt={startedAt} />
    case 'error':
      return (
        <PanelStatusCard
          title={t('workspace.previewFailed')}
          error={error || t('workspace.processStopped')}
          detailsApart
        />
      )
    case 'waiting':
      return error ? <PanelStatusCard label={error} /> : <PreviewEmptyState />
    case 'stopped':
    case 'ready':
      return null
  }
}

export function PreviewEmptyState() {
  return (
    <EmptyState
      fill
      art={<GameIcon name="controller" tone="neutral" size={40} />}
      title={t('workspace.emptyTitle')}
      description={t('workspace.emptyDescription')}
    />
  )
}

function PreviewStarting({ phase = 'launching', startedAt }: Pick<PreviewState, 'phase' | 'startedAt'>) {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [])
  const seconds = startedAt ? Math.max(Math.floor((now - Date.parse(startedAt)) / 1000), 0) : 0
  return (
    <p className="preview-starting" role="status">
      <SpinnerIcon size="sm" />
      {t(`workspace.phase.${phase}`)} · {seconds}s
    </p>
  )
}
