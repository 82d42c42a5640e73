import type { UsageLimit } from '#shared/agent/limit-resume.ts'
import { asText } from '#shared/core/outside-values.ts'
import { asRecord, ownEntry } from '#shared/core/record.ts'

/** A subscription's windows, in minutes. */
const CLAUDE_WINDOWS = { five_hour: 5 * 60, seven_day: 7 * 24 * 60 }

/** The windows of a rate-limit report. Some reports name only the window that limits now. */
export function claudeLimits(info: Record<string, unknown>): UsageLimit[] {
  const unified = asRecord(info.unifiedWindows)
  const windows = Object.keys(CLAUDE_WINDOWS).flatMap((name) => usageWindow(name, asRecord(unified[name])))
  return windows.length > 0 ? windows : usageWindow(asText(info.rateLimitType), info)
}

function usageWindow(name: string, { utilization, resetsAt }: Record<string, unknown>): UsageLimit[] {
  const windowMinutes = ownEntry(CLAUDE_WINDOWS, name)
  if (!windowMinutes || typeof utilization !== 'number') return []
  const usedPercent = Math.min(100, Math.max(0, utilization * 100))
  return [
    { id: `claude/${name}`, usedPercent, windowMinutes, ...(typeof resetsAt === 'number' && { resetsAt }) },
  ]
}

/** A window that the report doesn't mention keeps its last value. Shortest first. */
export function mergeLimits(known: UsageLimit[], reported: UsageLimit[]): UsageLimit[] {
  const kept = known.filter(({ id }) => !reported.some((limit) => limit.id === id))
  return [...kept, ...reported].sort((a, b) => (a.windowMinutes ?? 0) - (b.windowMinutes ?? 0))
}
