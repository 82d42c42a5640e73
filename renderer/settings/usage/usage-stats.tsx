/*
 * Shows the usage section of the settings: totals, heatmap, breakdowns by model and by project,
 * and the card to share. One report is read, and the rest is computed from it in memory, so
 * another range needs no new request. The computing waits for the model catalog, whose names
 * replace the labels in the summary. The results are bundled as `period`, which the heatmap and
 * the share card both take; as long as it is missing, an error or the loading state stands in its
 * place.
 */
import { useMemo, useState, type CSSProperties } from 'react'
import { isAgentRuntimeId } from '#shared/agent/agent-runtimes.ts'
import {
  cacheHitPercent,
  dailyTokens,
  localDate,
  summarizeUsage,
  totalTokens,
  usageHeatmap,
  type ModelUsageGroup,
  type UsageGroup,
  type UsageRange,
  type UsageSummary,
} from '#shared/models/usage-stats.ts'
import { getUsage } from '../../client/requests/settings.ts'
import { useRead } from '../../client/use-read.ts'
import { t } from '../../i18n/translate.ts'
import { ShareIcon } from '../../ui/icons/icon-set.tsx'
import { Button } from '../../ui/kit/button.tsx'
import { SegmentedControl } from '../../ui/kit/choices.tsx'
import { Stat } from '../../ui/kit/marks.tsx'
import { modelLabel, type CatalogModel } from '../../widgets/models/catalog-model.ts'
import { useModelCatalog } from '../../widgets/models/use-model-catalog.ts'
import { ProviderMark } from '../../widgets/providers/provider-mark.tsx'
import { SettingsGroup, SettingsLoading, SettingsReadError } from '../parts/settings-layout.tsx'
import { UsageShareCard } from './card/usage-share-card.tsx'
import './texts.ts'
import { readUsageColor, USAGE_COLORS, writeUsageColor, type UsageColor } from './usage-colors.tsx'
import { formatCompactTokens, formatFullTokens, formatUsageDuration } from './usage-format.ts'
import { UsageHeatmapGrid } from './usage-heatmap-grid.tsx'
import './usage-stats.css'

const USAGE_RANGES: UsageRange[] = ['7d', '30d', 'all']
/**
 * Only the list of projects is cut. Shares are still taken of the whole total, so the rows shown
 * may add up to less than 100%.
 */
const MAX_PROJECTS = 8

/**
 * Worked out on each render, so a window left open past midnight moves on with its next render.
 * Within a day the string stays equal, and the memos that depend on it hold.
 */
const currentDay = () => localDate(Date.now())

export function UsageStats() {
  const { data: usage, error } = useRead(['usage'], getUsage)
  const [range, setRange] = useState<UsageRange>('30d')
  // The function is passed without being called, so storage is read on mount and not on each
  // render.
  const [color, setColor] = useState(readUsageColor)
  const [isSharing, setSharing] = useState(false)
  const today = currentDay()
  // The report is still undefined on the first renders, and so is this flag. It becomes true once
  // a row turns out to come from an agent runtime.
  const { models, status } = useModelCatalog({
    agentRuntimes: usage?.rows.some(({ provider }) => isAgentRuntimeId(provider)),
  })
  // Holding the report back while the catalog loads keeps raw ids from flashing up before the
  // names. Any other status lets it through, so a catalog without models does not block the page.
  const report = status === 'loading' ? undefined : usage // it has only the models' ids
  const summary = useMemo(
    () => report && withModelNames(summarizeUsage(report, range, today), models),
    [report, range, today, models],
  )
  // Leaves the range out on purpose: `weeks` stays the same array when the range changes, and the
  // heatmap's own memo relies on that.
  const weeks = useMemo(() => report && usageHeatmap(dailyTokens(report), today), [report, today])

  const period = summary && weeks && { summary, weeks, range, today }
  // This looks at the whole report, `hasUsage` at the chosen range. If the last use was two months
  // ago and the range is 7 days, the first is true and the second false: the text says that the
  // range is empty, while the heatmap and the share button still work.
  const hasRows = report !== undefined && report.rows.length > 0
  const total = summary ? totalTokens(summary.totals) : 0
  const hasUsage = summary !== undefined && (total > 0 || summary.totals.turns > 0)
  // State recolours the section and the card at once; storage brings the colour back on the next
  // mount.
  const chooseColor = (next: UsageColor) => {
    setColor(next)
    writeUsageColor(next)
  }
  return (
    <div
      className="usage settings-form"
      style={{ '--usage-color': USAGE_COLORS[color].page } as CSSProperties}
    >
      <SettingsGroup
        title={t('usage.title')}
        actions={
          <>
            <SegmentedControl
              size="sm"
              label={t('usage.range.label')}
              value={range}
              options={USAGE_RANGES.map((value) => ({ value, label: t(`usage.range.${value}`) }))}
              onChange={setRange}
            />
            <Button
              size="sm"
              icon={<ShareIcon size="sm" />}
              disabled={!hasRows}
              onClick={() => setSharing(true)}
            >
              {t('usage.share.open')}
            </Button>
          </>
        }
      >
        {period ? (
          <>
            {hasUsage ? (
              <UsageTotals summary={summary} />
            ) : (
              <p className="usage-empty">{t(hasRows ? 'usage.emptyRange' : 'usage.empty')}</p>
            )}
            <UsageHeatmapGrid {...period} />
          </>
        ) : error ? (
          <SettingsReadError error={t('usage.error', { message: error })} />
        ) : (
          <SettingsLoading label={t('usage.loading')} />
        )}
      </SettingsGroup>
      {hasUsage && <UsageBreakdown title={t('usage.byModel')} groups={summary.models} total={total} />}
      {hasUsage && (
        <UsageBreakdown
          title={t('usage.byProject')}
          groups={summary.projects.slice(0, MAX_PROJECTS)}
          total={total}
        />
      )}
      {period && (
        <UsageShareCard
          {...period}
          open={isSharing}
          color={color}
          onColor={chooseColor}
          onClose={() => setSharing(false)}
        />
      )}
    </div>
  )
}

/**
 * The input figure includes cache reads and writes, so input and cache hits are told as one number
 * with a note. With no measured time a dash appears, because the formatter would turn 0 into "<1
 * min". The time per turn is worked out only for more than zero turns, which avoids a division by
 * zero.
 */
function UsageTotals({ summary: { totals } }: { summary: UsageSummary }) {
  const { input, output, cacheRead, cacheWrite, turns, durationMs } = totals
  const percent = cacheHitPercent(totals)
  return (
    <div className="usage-totals">
      <Stat
        label={t('usage.total')}
        value={formatCompactTokens(totalTokens(totals))}
        note={turns > 0 && t('usage.turns', { count: turns })}
      />
      <Stat
        label={t('usage.input')}
        value={formatCompactTokens(input + cacheRead + cacheWrite)}
        note={percent !== undefined && t('usage.cacheHit', { percent })}
      />
      <Stat label={t('usage.output')} value={formatCompactTokens(output)} />
      <Stat
        label={t('usage.time')}
        value={durationMs > 0 ? formatUsageDuration(durationMs) : '—'}
        note={
          durationMs > 0 &&
          turns > 0 &&
          t('usage.perTurn', { duration: formatUsageDuration(durationMs / turns) })
        }
      />
    </div>
  )
}

/** The files know only ids. A model that is no longer on offer keeps its id. */
function withModelNames(summary: UsageSummary, models: readonly CatalogModel[]): UsageSummary {
  // The keys of the summary's model groups must have this same "provider/id" form to match. With
  // the provider in the key, equal ids from two providers keep their own names.
  const names = new Map(models.map((model) => [`${model.provider}/${model.id}`, modelLabel(model).name]))
  return {
    ...summary,
    models: summary.models.map((group) => ({ ...group, label: names.get(group.key) ?? group.label })),
  }
}

interface UsageBreakdownProps {
  title: string
  /** Those of models show their provider. */
  groups: (UsageGroup | ModelUsageGroup)[]
  total: number
}

/**
 * The presence of `provider` tells a model group from a project group. The bar is at least 1% wide
 * so that a small share stays visible, while the text stays honest: 3 tokens of 1,000 are 0.3%,
 * drawn as 1% and written as "<1%". The exact count is in the tooltip of the compact one.
 */
function UsageBreakdown({ title, groups, total }: UsageBreakdownProps) {
  if (groups.length === 0) return null
  return (
    <SettingsGroup title={title}>
      <ul className="usage-breakdown">
        {groups.map((group) => {
          const tokens = totalTokens(group)
          const share = (tokens / total) * 100
          return (
            <li key={group.key}>
              <span className="usage-breakdown-name">
                {'provider' in group && (
                  <ProviderMark provider={group.provider} name={group.providerName} size={16} />
                )}
                <strong title={group.label}>{group.label}</strong>
                {'provider' in group && <small>{group.providerName ?? t('usage.customProvider')}</small>}
              </span>
              <span className="usage-meter">
                <span style={{ width: `${Math.max(share, 1)}%` }} />
              </span>
              <span title={formatFullTokens(tokens)}>{formatCompactTokens(tokens)}</span>
              <small>{share < 1 ? '<1%' : `${Math.round(share)}%`}</small>
            </li>
          )
        })}
      </ul>
    </SettingsGroup>
  )
}
