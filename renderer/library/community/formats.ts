import { currentLanguage } from '../../i18n/language.ts'

export function formatCompactCount(count: number): string {
  return count.toLocaleString(currentLanguage, { notation: 'compact', maximumFractionDigits: 1 })
}

/** The values for a text that spells out a count, with the language's digit grouping. */
export function countValues(count: number) {
  return { count, number: count.toLocaleString(currentLanguage) }
}

/** Empty for a time that doesn't parse. */
export function formatCommunityDate(time: string): string {
  const date = new Date(time)
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleDateString(currentLanguage, { dateStyle: 'medium' })
}

/** Each unit with its length and the difference up to which it is used, in seconds. */
const RELATIVE_UNITS = [
  ['second', 1, 60],
  ['minute', 60, 3600],
  ['hour', 3600, 86_400],
  ['day', 86_400, 7 * 86_400],
] as const

/** "5 minutes ago" or "yesterday"; the date from a week on. */
export function relativeCommentTime(time: string, now = Date.now()): string {
  const seconds = Math.round((Date.parse(time) - now) / 1000)
  const fitting = RELATIVE_UNITS.find(([, , limit]) => Math.abs(seconds) < limit)
  if (!fitting) return formatCommunityDate(time)
  const [unit, length] = fitting
  return new Intl.RelativeTimeFormat(currentLanguage, { numeric: 'auto' }).format(
    Math.round(seconds / length),
    unit,
  )
}

export function isHttpsAddress(text: string | undefined): text is string {
  return URL.parse(text ?? '')?.protocol === 'https:'
}
