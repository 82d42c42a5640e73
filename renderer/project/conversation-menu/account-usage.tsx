import type { AccountProfileStatus } from '#shared/agent/agent-runtimes-api.ts'
import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { AgentUsageMeter } from '../../widgets/agent-usage/agent-usage.tsx'
import {
  agentUsageResetText,
  agentUsageWindowLabel,
  normalizeUsageLimit,
  usageLevelClass,
} from '../../widgets/agent-usage/usage-texts.ts'

/** The limit that is reached first: the one over the shortest time. */
export function tightestUsageLimit(limits: readonly UsageLimit[]): UsageLimit | undefined {
  const [first, ...others] = limits
  return others.reduce(
    (tightest, limit) =>
      (limit.windowMinutes ?? Infinity) < (tightest?.windowMinutes ?? Infinity) ? limit : tightest,
    first,
  )
}

export function currentLimits(
  { limits = [] }: Pick<AccountProfileStatus, 'limits'>,
  now: number,
): UsageLimit[] {
  return limits.map((limit) => normalizeUsageLimit(limit, now))
}

const RADIUS = 6.5
const LENGTH = 2 * Math.PI * RADIUS

export function AccountUsageRing({ limit }: { limit: UsageLimit }) {
  const percent = Math.round(limit.usedPercent)
  const circle = { cx: 8, cy: 8, r: RADIUS, strokeWidth: 2.5 }
  return (
    <svg
      className={`agent-account-ring${usageLevelClass(percent)}`}
      width="16"
      height="16"
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      aria-hidden
    >
      <circle {...circle} opacity="0.2" />
      {percent > 0 && (
        <circle
          {...circle}
          strokeDasharray={`${(percent / 100) * LENGTH} ${LENGTH}`}
          transform="rotate(-90 8 8)"
        />
      )}
    </svg>
  )
}

export function AccountUsagePercent({ limit }: { limit: UsageLimit | undefined }) {
  if (!limit) return null
  const percent = Math.round(limit.usedPercent)
  return <span className={`agent-account-percent${usageLevelClass(percent)}`}>{percent}%</span>
}

/** Each limit with its meter and its reset. */
export function AccountUsageWindows({ limits, now }: { limits: readonly UsageLimit[]; now: number }) {
  return limits.map((limit) => {
    const percent = Math.round(limit.usedPercent)
    const reset = agentUsageResetText(limit, now)
    return (
      <div key={limit.id} className={`agent-account-window${usageLevelClass(percent)}`}>
        <div>
          <span>{agentUsageWindowLabel(limit)}</span>
          <span>{percent}%</span>
        </div>
        <AgentUsageMeter limit={limit} />
        {reset && <small>{reset}</small>}
      </div>
    )
  })
}
