import type { ScheduledMessage } from '#shared/agent/conversation-view.ts'
import { LIMIT_RESUME_PROMPT } from '#shared/agent/limit-resume.ts'
import { currentLanguage } from '../../../i18n/language.ts'

const MINUTE = 60_000
const UNITS = { m: MINUTE, h: 60 * MINUTE, d: 24 * 60 * MINUTE }
const LONGEST_DELAY = 365 * UNITS.d

export function isLaterCommand(text: string): boolean {
  return /^\s*\/later(?:\s|$)/i.test(text)
}

/** "/later 30m check the build", or `undefined` when no time can be read. */
export function parseLaterCommand(
  text: string,
  now = Date.now(),
): { at: number; prompt: string } | undefined {
  const match = /^\/later\s+(\S+)(?:\s+([^]*))?$/i.exec(text.trim())
  const at = match && parseLaterTime(match[1]!, now)
  return at ? { at, prompt: match[2]?.trim() || LIMIT_RESUME_PROMPT } : undefined
}

/** A clock time such as "9:30", or how long to wait: "30m", "1.5h", "2d"; hours where no unit is given. */
export function parseLaterTime(when: string, now = Date.now()): number | undefined {
  const clock = /^([01]?\d|2[0-3]):([0-5]\d)$/.exec(when)
  if (clock) return nextClockTime(Number(clock[1]), Number(clock[2]), now)

  const duration = /^(\d+(?:\.\d+)?)([mhd]?)$/i.exec(when)
  if (!duration) return undefined
  const unit = (duration[2]!.toLowerCase() || 'h') as keyof typeof UNITS
  const delay = Number(duration[1]) * UNITS[unit]
  return delay > 0 && delay <= LONGEST_DELAY ? now + Math.round(delay) : undefined
}

/** The command that would schedule the message again. */
export function laterCommandText(
  { at, prompt }: Pick<ScheduledMessage, 'at' | 'prompt'>,
  now = Date.now(),
): string {
  return `/later ${Math.max(Math.ceil((at - now) / MINUTE), 1)}m ${prompt}`
}

export function formatScheduledTime(at: number): string {
  const format = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const
  return new Date(at).toLocaleString(currentLanguage, format)
}

function nextClockTime(hours: number, minutes: number, now: number) {
  const today = new Date(now).setHours(hours, minutes, 0, 0)
  if (today > now) return today
  const tomorrow = new Date(today)
  return tomorrow.setDate(tomorrow.getDate() + 1) // not +24 hours: daylight saving time
}
