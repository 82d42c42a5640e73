import { t } from '../../i18n/translate.ts'
import { SpinnerIcon } from '../icons/icon-set.tsx'
import type { IconSize } from '../icons/icon.tsx'
import { EmptyState } from './messages.tsx'
import './texts.ts'

interface ProgressBarProps {
  /** From 0 to 1. */
  value: number
  label: string
  tone?: 'ink' | 'accent' | 'success' | 'warning' | 'danger'
}

export function ProgressBar({ value, label, tone = 'ink' }: ProgressBarProps) {
  const percent = Math.round(Math.min(Math.max(value, 0), 1) * 100)
  return (
    <span
      role="progressbar"
      className={`ui-progress ui-progress-${tone}`}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
    >
      <span style={{ width: `${percent}%` }} />
    </span>
  )
}

export function Spinner({ size = 16, label = t('ui.loading') }: { size?: IconSize; label?: string }) {
  return <SpinnerIcon className="ui-spinner" size={size} role="status" aria-label={label} />
}

interface SkeletonProps {
  width?: number | string
  height?: number | string
  radius?: number
}

/** A placeholder for content that is loading. Better than a spinner wherever the shape is known. */
export function Skeleton({ width = '100%', height = 12, radius = 6 }: SkeletonProps) {
  return <span className="ui-skeleton" style={{ width, height, borderRadius: radius }} aria-hidden />
}

export function LoadingState({ label = t('common.loading') }: { label?: string }) {
  return (
    <div className="ui-loading" role="status">
      <EmptyState fill icon={<SpinnerIcon className="ui-spinner" size="lg" />} title={label} />
    </div>
  )
}
