/** A usage window of an outside coding agent's account, as the agent reports it. */
export interface UsageLimit {
  id: string
  /** 0 to 100. */
  usedPercent: number
  windowMinutes?: number
  /** In seconds since the epoch. */
  resetsAt?: number
}

export const LIMIT_RESUME_PROMPT = 'Continue where you left off.'
/** A request right at the reset may still be refused. */
const LIMIT_RESUME_MARGIN_MS = 30_000

/** When a turn that a usage limit stopped can go on, or `undefined` when no window tells. */
export function limitResumeAt(
  limits: readonly UsageLimit[],
  failedAt: number,
  now = Date.now(),
): number | undefined {
  const resets = limits.flatMap(({ usedPercent, windowMinutes, resetsAt }) => {
    if (usedPercent < 100 || windowMinutes === undefined || resetsAt === undefined) return []
    const began = (resetsAt - windowMinutes * 60) * 1000
    // A window that began after the failure was used up by later work, so it doesn't explain this turn.
    return resetsAt * 1000 > now && began <= failedAt ? [resetsAt * 1000] : []
  })
  return resets.length > 0 ? Math.max(...resets) + LIMIT_RESUME_MARGIN_MS : undefined
}
