import { useEffect, useState } from 'react'
import type { PreviewState } from '#shared/preview/preview-state.ts'
import { t } from '../../../i18n/translate.ts'
import { GameIcon } from '../../../ui/game-icons/game-icon.tsx'
import { SpinnerIcon } from '../../../ui/icons/icon-set.tsx'
import { EmptyState } from '../../../ui/kit/messages.tsx'
import { PanelStatusCard } from '../panel-status-card.tsx'
import '../texts.ts'

interface PreviewStatusProps {
  preview: Pick<PreviewState, 'status' | 'knownError' | 'phase' | 'startedAt'>
  /** In the person's language. */
  error: string | undefined
}

/** Says why there is no game to see. */
export function PreviewStatus({ preview, error }: PreviewStatusProps) {
  const { status, knownError, phase, startedAt } = preview
  if (status === 'starting') return <PreviewStarting phase={phase} startedAt={startedAt} />
  if (status !== 'error') return null
  return (
    <PanelStatusCard
      title={t(`workspace.${knownError?.code === 'game_ended' ? 'gameEnded' : 'previewFailed'}`)}
      error={error || t('workspace.processStopped')}
      detailsApart
    />
  )
}

interface PreviewEmptyStateProps {
  /** The agent is making the game. */
  isInProgress: boolean
}

export function PreviewEmptyState({ isInProgress }: PreviewEmptyStateProps) {
  return (
    <EmptyState
      fill
      art={<GameIcon name="controller" tone="neutral" size={40} />}
      title={t('workspace.emptyTitle')}
      description={!isInProgress && t('workspace.emptyDescription')}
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
      {t(`workspace.phase.${phase}`)}
      <span aria-hidden> · {seconds}s</span>
    </p>
  )
}
