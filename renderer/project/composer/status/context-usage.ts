import type { ContextUsage } from '#shared/agent/conversation-view.ts'

/** 1500 is "1.5K". */
export function formatTokenCount(count: number): string {
  if (count < 1000) return String(count)
  if (count < 100_000) return `${oneDecimal(count / 1000)}K`
  if (count < 1_000_000) return `${Math.floor(count / 1000)}K`
  return `${oneDecimal(count / 1_000_000)}M`
}

/** Never shows 0% for a conversation that has begun. */
export function contextPercentText(percent: number): string {
  return percent > 0 && percent < 1 ? '<1' : String(Math.round(clampPercent(percent)))
}

/** The context where it is known, else the limit that is used up most. */
export function shownPercent({ percent, limits = [] }: Pick<ContextUsage, 'percent' | 'limits'>): number {
  return clampPercent(percent ?? Math.max(0, ...limits.map(({ usedPercent }) => usedPercent)))
}

function clampPercent(percent: number) {
  return Math.min(Math.max(percent, 0), 100)
}

function oneDecimal(value: number) {
  return String(Math.round(value * 10) / 10)
}
