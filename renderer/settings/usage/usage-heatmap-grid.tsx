/*
 * Draws the past year as a grid of day cells, with the streaks above it and a legend of the levels
 * below. The cells and their tooltips depend on `weeks` alone and are memoised; the range only
 * decides which cells are highlighted, so changing it swaps class names and formats no dates. To
 * assistive technology the grid is a single image, labelled with the number of active days.
 */
import { useMemo } from 'react'
import {
  rangeStart,
  type HeatmapCell,
  type UsageRange,
  type UsageSummary,
} from '#shared/models/usage-stats.ts'
import { t } from '../../i18n/translate.ts'
import { classes } from '../../ui/kit/classes.ts'
import './texts.ts'
import { formatFullTokens, formatUsageDate, MEDIUM_DATE } from './usage-format.ts'

/** What the heatmap and the card show: the sums of a range, and the days of the past year. */
export interface UsagePeriod {
  summary: UsageSummary
  weeks: HeatmapCell[][]
  range: UsageRange
  /**
   * A local day in the same "YYYY-MM-DD" form as the dates of the cells.
   */
  today: string
}

const LEVELS = [0, 1, 2, 3, 4]

export function UsageHeatmapGrid({ summary, weeks, range, today }: UsagePeriod) {
  // Formatting a year of dates takes longer than a frame, so a change of range must not repeat it.
  const days = useMemo(() => weeks.flat().map((day) => ({ ...day, title: dayTitle(day) })), [weeks])
  // Without a start, no cell is highlighted. Days in this form sort as text just as they do in
  // time, so the plain string comparison below is enough; another date format would break it.
  const start = rangeStart(range, today)
  return (
    <div className="usage-heatmap">
      <div className="usage-heatmap-head">
        <strong>{t('usage.pastYear')}</strong>
        <span>{t('usage.currentStreak', { count: summary.currentStreak })}</span>
        <span>{t('usage.longestStreak', { count: summary.longestStreak })}</span>
      </div>
      <div
        className="usage-heatmap-grid"
        role="img"
        aria-label={t('usage.heatmapLabel', { count: summary.activeDays })}
      >
        {days.map(({ date, level, future, title }) => (
          <span
            key={date}
            title={title}
            className={classes(
              `usage-heatmap-cell is-level-${level}`,
              future && 'is-future',
              start !== undefined && date >= start && !future && 'is-in-range',
            )}
          />
        ))}
      </div>
      <div className="usage-heatmap-legend" aria-hidden>
        {t('usage.less')}
        {LEVELS.map((level) => (
          <span key={level} className={`usage-heatmap-cell is-level-${level}`} />
        ))}
        {t('usage.more')}
      </div>
    </div>
  )
}

/**
 * A future day gets no tooltip, and a day without tokens gets its own wording instead of a zero.
 */
function dayTitle({ date: day, tokens, future }: HeatmapCell) {
  if (future) return undefined
  const date = formatUsageDate(day, MEDIUM_DATE)
  return tokens > 0
    ? t('usage.dayTokens', { date, tokens: formatFullTokens(tokens) })
    : t('usage.dayNone', { date })
}
