/*
 * Turns token counts, days and durations into short texts in the current language.
 */
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import './texts.ts'

export function formatCompactTokens(tokens: number): string {
  return tokens.toLocaleString(currentLanguage, { notation: 'compact', maximumFractionDigits: 1 })
}

export function formatFullTokens(tokens: number): string {
  return tokens.toLocaleString(currentLanguage)
}

export const MEDIUM_DATE: Intl.DateTimeFormatOptions = { dateStyle: 'medium' }
const SHORT_DATE: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric' }

/** `date` is a local day, "YYYY-MM-DD". */
export function formatUsageDate(date: string, style = SHORT_DATE): string {
  // A date with a time but no zone is read as local. The bare date would mean midnight UTC, which
  // is still the day before in the Americas.
  return new Date(`${date}T12:00:00`).toLocaleDateString(currentLanguage, style)
}

/** The short form gives hours as one number: "1.5 h" for "1 h 30 min". */
export function formatUsageDuration(milliseconds: number, form: 'long' | 'short' = 'long'): string {
  // Rounding comes before the choice of unit, so 59.6 minutes become "1 h" and not "60 min".
  const minutes = Math.round(milliseconds / 60_000)
  if (minutes < 1) return t('usage.duration.underMinute')
  if (minutes < 60) return t('usage.duration.minutes', { count: minutes })
  if (form === 'long' && minutes % 60 !== 0)
    return t('usage.duration.hoursMinutes', { hours: Math.floor(minutes / 60), minutes: minutes % 60 })
  // One decimal below 600 minutes, none from there on: 95 gives 1.6 and 635 gives 11. Number drops
  // a trailing zero, so 120 gives 2.
  return t('usage.duration.hours', { count: Number((minutes / 60).toFixed(minutes >= 600 ? 0 : 1)) })
}
