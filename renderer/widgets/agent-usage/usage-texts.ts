import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

const MINUTES_PER_DAY = 1440
/** Agents with one source of limits, which needs no name. */
const UNPREFIXED_USAGE_SOURCES = ['codex', 'claude']

export function agentUsageWindowLabel({ id, windowMinutes }: UsageLimit): string {
  const [source = ''] = id.split('/')
  const label = windowLabel(windowMinutes)
  return source && !UNPREFIXED_USAGE_SOURCES.includes(source) ? `${source} · ${label}` : label
}

function windowLabel(minutes = 0) {
  if (minutes <= 0) return t('agentUsage.window')
  if (minutes === 7 * MINUTES_PER_DAY) return t('agentUsage.weekly')
  if (minutes === MINUTES_PER_DAY) return t('agentUsage.daily')
  if (minutes % MINUTES_PER_DAY === 0) return t('agentUsage.days', { count: minutes / MINUTES_PER_DAY })
  if (minutes % 60 === 0) return t('agentUsage.hours', { count: minutes / 60 })
  return t('agentUsage.minutes', { count: minutes })
}

/** The modifier class for a meter at this level. */
export function usageLevelClass(percent: number): string {
  if (percent >= 95) return ' is-danger'
  return percent >= 80 ? ' is-warning' : ''
}

export function isUsageLimitReset({ resetsAt }: UsageLimit, now = Date.now()): boolean {
  return resetsAt !== undefined && resetsAt * 1000 <= now
}

/** After its reset a limit is unused until the agent reports it again. */
export function normalizeUsageLimit(limit: UsageLimit, now = Date.now()): UsageLimit {
  return isUsageLimitReset(limit, now) ? { ...limit, usedPercent: 0 } : limit
}

export function agentUsageResetText(limit: UsageLimit, now = Date.now()): string | undefined {
  if (limit.resetsAt === undefined) return undefined
  if (isUsageLimitReset(limit, now)) return t('agentUsage.wasReset')
  return t('agentUsage.resetsIn', { time: timeLeft(limit.resetsAt * 1000 - now) })
}

function timeLeft(milliseconds: number) {
  const minutes = Math.max(Math.ceil(milliseconds / 60_000), 1)
  const days = Math.floor(minutes / MINUTES_PER_DAY)
  const hours = Math.floor((minutes % MINUTES_PER_DAY) / 60)
  if (days > 0) return t('agentUsage.daysLeft', { days, hours })
  return t(hours > 0 ? 'agentUsage.hoursLeft' : 'agentUsage.minutesLeft', { hours, minutes: minutes % 60 })
}
