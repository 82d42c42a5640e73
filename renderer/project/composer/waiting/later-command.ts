import type { ScheduledMessage } from '#shared/agent/conversation-view.ts'
import { LIMIT_RESUME_PROMPT } from '#shared/agent/limit-resume.ts'
import { currentLanguage } from '../../../i18n/language.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR
const LONGEST_DELAY = 365 * DAY

const UNITS: [unit: RegExp, length: number][] = [
  [/^(?:m|mins?|minutes?|分钟?)$/i, MINUTE],
  [/^(?:h|hrs?|hours?|个?小时)$/i, HOUR],
  [/^(?:d|days?|天)$/i, DAY],
]
/** Words that would otherwise begin the message, and leave a number of hours. */
const OTHER_UNITS = /^(?:s|secs?|seconds?|weeks?|months?|years?|秒钟?|周|个?星期|个?月|年)$/i

export function isLaterCommand(text: string): boolean {
  return /^\s*\/later(?:\s|$)/i.test(text)
}

/** "/later 30m check the build", or `undefined` when no time can be read. */
export function parseLaterCommand(
  text: string,
  now = Date.now(),
): { at: number; prompt: string } | undefined {
  const [, when = '', rest = ''] = /^\/later\s+(\S+)(?:\s+([^]*))?$/i.exec(text.trim()) ?? []
  // "10 minutes" is one time, though it has two words.
  const next = /^\d+(?:\.\d+)?$/.test(when) ? /^\S*/.exec(rest)![0] : ''
  const isUnit = OTHER_UNITS.test(next) || unitLength(next) !== undefined
  const at = parseLaterTime(isUnit ? when + next : when, now)
  const prompt = isUnit ? rest.slice(next.length) : rest
  return at ? { at, prompt: prompt.trim() || LIMIT_RESUME_PROMPT } : undefined
}

/** A clock time such as "9:30", or how long to wait: "30m", "1.5h", "2days"; hours where no unit is given. */
function parseLaterTime(when: string, now: number): number | undefined {
  const clock = /^([01]?\d|2[0-3]):([0-5]\d)$/.exec(when)
  if (clock) return nextClockTime(Number(clock[1]), Number(clock[2]), now)

  const [, amount, unit] = /^(\d+(?:\.\d+)?)(.*)$/.exec(when) ?? []
  const length = unit ? unitLength(unit) : HOUR
  const delay = Number(amount) * (length ?? NaN)
  return delay > 0 && delay <= LONGEST_DELAY ? now + Math.round(delay) : undefined
}

function unitLength(word: string): number | undefined {
  return UNITS.find(([unit]) => unit.test(word))?.[1]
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
