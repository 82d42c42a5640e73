/*
 * Draws one month as a grid of day buttons and reports a clicked day to its owner. The chosen day
 * lives with the owner and comes back through `value`; the calendar itself keeps just the month on
 * view and the date it took for today. The grid is worked out from that month on each render. Days
 * are compared as plain numbers, which works because `startOfDay` and the grid both land on local
 * midnight.
 */
import { useEffect, useRef, useState } from 'react'
import { currentLanguage } from '../../i18n/language.ts'
import { t } from '../../i18n/translate.ts'
import { ChevronLeftIcon, ChevronRightIcon } from '../../ui/icons/icon-set.tsx'
import { IconButton } from '../../ui/kit/button.tsx'
import './texts.ts'

interface FileHistoryCalendarProps {
  /** A day is its local midnight, in milliseconds. */
  value: number
  /**
   * Gets the local midnight of the clicked day. The mark moves once the owner passes that number
   * back as `value`.
   */
  onChange: (day: number) => void
}

/** One month at a time. Days after today can't be picked. */
export function FileHistoryCalendar({ value, onChange }: FileHistoryCalendarProps) {
  // Read once when the calendar appears, so the last day that can be picked stays the same while
  // it is open, even past midnight.
  const [today] = useState(() => startOfDay(Date.now()))
  // Has to be the first of a month, because the gap before day 1 is taken from its weekday. A
  // later change of `value` doesn't turn the page.
  const [month, setMonth] = useState(() => new Date(new Date(value).setDate(1)))
  const selected = useRef<HTMLButtonElement>(null)
  // Moves focus to the chosen day once, after the first render. If `value` isn't a local midnight,
  // no button matches it and nothing is focused.
  useEffect(() => selected.current?.focus({ preventScroll: true }), [])

  // Built from calendar fields, never by adding 24 hours: a day is shorter or longer when the clocks change.
  const dayOf = (day: number, months = 0) => new Date(month.getFullYear(), month.getMonth() + months, day)
  const format = (date: Date, options: Intl.DateTimeFormatOptions) =>
    date.toLocaleDateString(currentLanguage, options)
  const firstWeekday = currentLanguage.startsWith('zh') ? 1 : 0
  // Empty cells before the 1st; adding 7 keeps the number from going negative. A month that starts
  // on a Sunday gives (0 - 1 + 7) % 7 = 6 when weeks start on Monday, and 0 when they start on
  // Sunday. The weekday headings count from day 1 - blanks, so they follow the same offset.
  const blanks = (month.getDay() - firstWeekday + 7) % 7
  // Day 0 of the next month is the last day of this one, so its date is the month's length: 29 for
  // February 2024.
  const days = Array.from({ length: dayOf(0, 1).getDate() }, (_, at) => dayOf(at + 1))
  return (
    <div className="file-history-calendar">
      <div>
        <IconButton
          size="sm"
          label={t('projectFileHistory.previousMonth')}
          onClick={() => setMonth(dayOf(1, -1))}
        >
          <ChevronLeftIcon size="sm" />
        </IconButton>
        <strong aria-live="polite">{format(month, { month: 'long', year: 'numeric' })}</strong>
        <IconButton
          size="sm"
          label={t('projectFileHistory.nextMonth')}
          disabled={dayOf(1, 1).getTime() > today}
          onClick={() => setMonth(dayOf(1, 1))}
        >
          <ChevronRightIcon size="sm" />
        </IconButton>
      </div>
      <div className="file-history-days">
        {Array.from({ length: 7 }, (_, at) => (
          <span key={at} aria-hidden>
            {format(dayOf(1 - blanks + at), { weekday: 'narrow' })}
          </span>
        ))}
        {days.map((date, at) => {
          const day = date.getTime()
          return (
            <button
              key={day}
              ref={day === value ? selected : undefined}
              type="button"
              style={at === 0 ? { gridColumnStart: blanks + 1 } : undefined}
              aria-label={format(date, { dateStyle: 'medium' })}
              aria-pressed={day === value}
              aria-current={day === today ? 'date' : undefined}
              disabled={day > today}
              onClick={() => onChange(day)}
            >
              {at + 1}
            </button>
          )
        })}
      </div>
    </div>
  )
}

/**
 * `setHours` works in local time and returns milliseconds, so the result can be compared directly
 * with a day of the grid.
 */
export function startOfDay(time: number): number {
  return new Date(time).setHours(0, 0, 0, 0)
}
