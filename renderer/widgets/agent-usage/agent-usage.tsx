import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import './agent-usage.css'
import {
  agentUsageResetText,
  agentUsageWindowLabel,
  isUsageLimitReset,
  normalizeUsageLimit,
  usageLevelClass,
} from './usage-texts.ts'
import './texts.ts'

export function AgentUsageMeter({ limit }: { limit: UsageLimit }) {
  const percent = Math.round(limit.usedPercent)
  return (
    <span
      role="meter"
      className={`ui-progress ui-progress-ink cloud-quota-meter agent-usage-meter${usageLevelClass(percent)}`}
      aria-label={agentUsageWindowLabel(limit)}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      aria-valuetext={t('agentUsage.used', { percent })}
    >
      <span style={{ width: `${percent}%` }} />
    </span>
  )
}

interface AgentUsageProps {
  limits: readonly UsageLimit[]
  /** The time to show the meters for. Defaults to the present. */
  now?: number
}

/** A row for each limit. */
export function AgentUsageInline({ limits, now, compact }: AgentUsageProps & { compact: boolean }) {
  return (
    <div className="agent-usage-inline">
      {limits.map((each) => {
        const limit = normalizeUsageLimit(each, now)
        const percent = Math.round(limit.usedPercent)
        const label = agentUsageWindowLabel(limit)
        const used = t('agentUsage.used', { percent })
        const title = [label, used, agentUsageResetText(limit, now)].filter(Boolean).join(' · ')
        return (
          <div key={limit.id} title={compact ? title : undefined}>
            <span>{label}</span>
            <AgentUsageMeter limit={limit} />
            <span>{compact ? `${percent}%` : used}</span>
          </div>
        )
      })}
    </div>
  )
}

/** A block for each limit, with the time of its reset. */
export function AgentUsageDetails({ limits, now }: AgentUsageProps) {
  return (
    <div className="cloud-quota-details">
      {limits.map((each) => {
        const limit = normalizeUsageLimit(each, now)
        const used = t('agentUsage.used', { percent: Math.round(limit.usedPercent) })
        return (
          <div key={limit.id} className="cloud-quota-row">
            <div>
              <span>{agentUsageWindowLabel(limit)}</span>
              <span>{used}</span>
            </div>
            <AgentUsageMeter limit={limit} />
            {limit.resetsAt !== undefined && (
              <small>
                {isUsageLimitReset(limit, now)
                  ? t('agentUsage.wasReset')
                  : t('agentUsage.resets', { time: resetMoment(limit.resetsAt) })}
              </small>
            )}
          </div>
        )
      })}
    </div>
  )
}

function resetMoment(seconds: number) {
  const format = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const
  return new Date(seconds * 1000).toLocaleString(currentLanguage, format)
}
