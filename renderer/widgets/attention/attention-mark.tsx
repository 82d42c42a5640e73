import { t } from '../../i18n/translate.ts'
import { AlertIcon, SpinnerIcon } from '../../ui/icons/icon-set.tsx'
import type { Attention } from './agent-notice-store.ts'
import './attention-mark.css'
import './texts.ts'

/** "running": the project's agent is at work. */
type AttentionKind = Attention | 'running'

export function attentionLabel(kind: AttentionKind | undefined): string | undefined {
  return kind && t(`projectAttention.${kind}`)
}

/** For the button that carries the mark: a screen reader says it after the button's name. */
export function attentionDescription(kind: AttentionKind | undefined) {
  return { 'aria-description': attentionLabel(kind) }
}

export function AttentionMark({ kind }: { kind: AttentionKind | undefined }) {
  if (!kind) return null
  return (
    <span className={`project-attention-mark is-${kind}`} title={attentionLabel(kind)} aria-hidden>
      {kind === 'waiting' && <AlertIcon size="sm" />}
      {kind === 'running' && <SpinnerIcon size="sm" />}
    </span>
  )
}
