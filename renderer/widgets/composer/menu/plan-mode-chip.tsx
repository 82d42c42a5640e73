import { t } from '../../../i18n/translate.ts'
import { CloseIcon, PlanIcon } from '../../../ui/icons/icon-set.tsx'
import './plan-mode-chip.css'
import './texts.ts'

export function PlanModeChip({ disabled, onExit }: { disabled: boolean; onExit: () => void }) {
  return (
    <span
      className="composer-plan-mode"
      role="group"
      aria-label={t('planMode.active')}
      title={t('planMode.active')}
    >
      <PlanIcon size="sm" />
      <span className="composer-plan-mode-name">{t('planMode.mode')}</span>
      <button
        type="button"
        title={t('planMode.exit')}
        aria-label={t('planMode.exit')}
        disabled={disabled}
        onClick={onExit}
      >
        <CloseIcon size="xs" />
      </button>
    </span>
  )
}
