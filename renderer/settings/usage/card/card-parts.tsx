/*
 * Draws the pieces of the usage card as SVG. Each gets the whole card and a position from its
 * caller and derives the rest from its size or width, so one piece fits several layouts. Colours
 * come from the card's palette and not from style sheets. Long names are cut by a count of
 * characters, since SVG text neither wraps nor measures itself here.
 */
import { cacheHitPercent, rangeStart, totalTokens } from '#shared/models/usage-stats.ts'
import { t } from '../../../i18n/translate.ts'
import { BrandLogo } from '../../../shell/sidebar/brand-logo.tsx'
import { userInitials } from '../../../ui/kit/user-avatar.tsx'
import { BUILD_LINKS, shortAddress } from '../../parts/build-links.ts'
import '../texts.ts'
import { formatCompactTokens, formatUsageDate, formatUsageDuration, MEDIUM_DATE } from '../usage-format.ts'
import type { UsagePeriod } from '../usage-heatmap-grid.tsx'
import { mixHexColor, truncateText, type UsageCardPalette } from './card-look.ts'

export interface UsageCard extends UsagePeriod {
  palette: UsageCardPalette
  /** `avatar` is a data URL. */
  identity?: { name: string; avatar?: string }
}

/** In card units. The `y` of a text is its baseline. */
interface Placed {
  card: UsageCard
  x: number
  y: number
}

const TOP_MODELS = 4

export function cardTokens({ summary }: UsagePeriod): string {
  return formatCompactTokens(totalTokens(summary.totals))
}

/**
 * A range with a start gives both dates. Without one the text only says until when, with the date
 * in the medium form.
 */
export function periodText({ range, today }: UsagePeriod): string {
  const start = rangeStart(range, today)
  if (start) return `${formatUsageDate(start)} – ${formatUsageDate(today)}`
  return t('usage.card.until', { date: formatUsageDate(today, MEDIUM_DATE) })
}

/** Right-aligned at `x`. */
export function UsageCardRange({ card, x, y }: Placed) {
  return (
    <g textAnchor="end">
      <text x={x} y={y} fontSize={20} fill={card.palette.secondary}>
        {t(`usage.card.range.${card.range}`)}
      </text>
      <text x={x} y={y + 26} fontSize={18} fill={card.palette.faint}>
        {periodText(card)}
      </text>
    </g>
  )
}

/** The person, or without one the product. */
export function UsageCardIdentity({ card: { identity, palette }, x, y, size }: Placed & { size: number }) {
  if (!identity) {
    // The mark is 78% of the size and centred in its height: a size of 64 gives round(49.92) = 50,
    // with 7 units above it.
    const mark = Math.round(size * 0.78)
    const top = y + (size - mark) / 2
    return (
      <>
        <BrandMark x={x} y={top} size={mark} />
        <text
          x={x + mark + 12}
          y={top + mark * 0.72}
          fontSize={mark * 0.56}
          fontWeight={650}
          fill={palette.text}
        >
          Brivalto
        </text>
      </>
    )
  }

  // The same circle clips the avatar, backs the initials and carries the outline. The outline's
  // radius is 0.5 smaller, so that its stroke of width 1 stays inside.
  const circle = { cx: x + size / 2, cy: y + size / 2, r: size / 2 }
  return (
    <>
      {identity.avatar ? (
        <>
          <clipPath id="usage-card-avatar">
            <circle {...circle} />
          </clipPath>
          <image
            href={identity.avatar}
            x={x}
            y={y}
            width={size}
            height={size}
            preserveAspectRatio="xMidYMid slice"
            clipPath="url(#usage-card-avatar)"
          />
        </>
      ) : (
        <>
          <circle {...circle} fill={mixHexColor(palette.accent, palette.background, 0.2)} />
          <text
            x={circle.cx}
            y={circle.cy + size * 0.13}
            textAnchor="middle"
            fontSize={size * 0.38}
            fontWeight={650}
            fill={palette.accent}
          >
            {userInitials(identity.name)}
          </text>
        </>
      )}
      <circle {...circle} r={circle.r - 0.5} fill="none" stroke={palette.text} strokeOpacity={0.12} />
      <text x={x + size + 16} y={y + size * 0.46} fontSize={size * 0.44} fontWeight={650} fill={palette.text}>
        {truncateText(identity.name, 24)}
      </text>
      <text x={x + size + 16} y={y + size * 0.88} fontSize={size * 0.3} fill={palette.faint}>
        {t('usage.card.subtitle')}
      </text>
    </>
  )
}

/**
 * The logo is drawn in its own units and scaled, so that 280 of them fill the given size.
 */
function BrandMark({ x, y, size }: { x: number; y: number; size: number }) {
  return (
    <g transform={`translate(${x} ${y}) scale(${size / 280})`}>
      <BrandLogo />
    </g>
  )
}

interface UsageCardStatsProps extends Placed {
  columns: number
  columnWidth: number
  rowHeight: number
  size: number
}

export function UsageCardStats({
  card: { summary, palette },
  x,
  y,
  columns,
  columnWidth,
  rowHeight,
  size,
}: UsageCardStatsProps) {
  // The input figure includes the tokens read from and written to the cache, not just the fresh
  // ones.
  const { input, output, cacheRead, cacheWrite, durationMs } = summary.totals
  const percent = cacheHitPercent(summary.totals)
  // The third figure is the time if any was recorded, else the cache hit rate, with a dash when
  // there is no percentage. So the count stays at four and the grid keeps its shape.
  const figures = [
    [t('usage.input'), formatCompactTokens(input + cacheRead + cacheWrite)],
    [t('usage.output'), formatCompactTokens(output)],
    durationMs > 0
      ? [t('usage.time'), formatUsageDuration(durationMs, 'short')]
      : [t('usage.card.cacheHit'), percent === undefined ? '—' : `${percent}%`],
    [t('usage.card.longestStreak'), t('usage.card.days', { count: summary.longestStreak })],
  ]
  // The figures fill the grid row by row. With 2 columns, index 3 lands in column 1 of row 1. Here
  // y is the baseline of the label, and the value stands 1.36 sizes below it.
  return figures.map(([label, value], at) => (
    <g
      key={label}
      transform={`translate(${x + (at % columns) * columnWidth} ${y + Math.floor(at / columns) * rowHeight})`}
    >
      <text fontSize={size * 0.6} fill={palette.faint}>
        {label}
      </text>
      <text y={size * 1.36} fontSize={size} fontWeight={600} fill={palette.text}>
        {value}
      </text>
    </g>
  ))
}

interface UsageCardTopModelsProps extends Placed {
  width: number
  rowHeight: number
  size: number
}

export function UsageCardTopModels({
  card: { summary, palette },
  x,
  y,
  width,
  rowHeight,
  size,
}: UsageCardTopModelsProps) {
  // The first four are taken as they come, so summary.models has to arrive with the largest first
  // for the heading to hold.
  const models = summary.models.slice(0, TOP_MODELS)
  // The total covers all models, not only those shown, so the percentages needn't add up to 100.
  const total = totalTokens(summary.totals)
  // An estimate of 0.62 sizes per character, less 10 for the figures at the right. A width of 520
  // at size 20 gives 41 - 10 = 31.
  const maxCharacters = Math.floor(width / (size * 0.62)) - 10
  return (
    <>
      <text x={x} y={y} fontSize={size * 1.1} fill={palette.faint}>
        {t('usage.card.topModels')}
      </text>
      {models.map((model, at) => {
        const tokens = totalTokens(model)
        // The text shows at least 1%, and the bar is at least 6 wide, which is just its two
        // rounded ends.
        const share = tokens / total
        // Two shown models with the same label are told apart by their provider. That name takes
        // up to 14 characters, so a limit of 31 leaves 17 for the label, and never fewer than 12.
        const isRepeated = models.some((other) => other !== model && other.label === model.label)
        // The rows are set for size 20, and a larger text moves each down by the difference, so
        // that it keeps clear of the heading.
        return (
          <g key={model.key} transform={`translate(${x} ${y + 38 + at * rowHeight + (size - 20)})`}>
            <text fontSize={size} fontWeight={550} fill={palette.text}>
              {truncateText(model.label, isRepeated ? Math.max(12, maxCharacters - 14) : maxCharacters)}
              {isRepeated && (
                <tspan fontWeight={400} fill={palette.faint}>
                  {` · ${truncateText(model.providerName ?? t('usage.customProvider'), 14)}`}
                </tspan>
              )}
            </text>
            <text x={width} textAnchor="end" fontSize={size * 0.9} fill={palette.secondary}>
              {`${formatCompactTokens(tokens)} · ${Math.max(1, Math.round(share * 100))}%`}
            </text>
            <rect y={12} width={width} height={6} rx={3} fill={palette.track} />
            <rect y={12} width={Math.max(6, width * share)} height={6} rx={3} fill={palette.accent} />
          </g>
        )
      })}
    </>
  )
}

export function UsageCardHeatmap({
  card: { weeks, summary, palette },
  x,
  y,
  width,
}: Placed & { width: number }) {
  // One column per week fills the width, and the days use the same pitch downwards, so the cells
  // are square. A width of 1060 over 53 weeks gives a pitch of 20, a gap of 4 and a side of 16.
  const pitch = width / weeks.length
  const side = pitch - Math.max(3, pitch * 0.2)
  // The captions stand above y, so the caller has to leave room there. Days still to come are left
  // blank, while past days without usage get the empty colour.
  return (
    <g transform={`translate(${x} ${y})`} fontSize={17} fill={palette.faint}>
      <text y={-16}>{t('usage.pastYear')}</text>
      <text x={width} y={-16} textAnchor="end">
        {t('usage.card.activeDays', { count: summary.activeDays })}
      </text>
      {weeks.flatMap((days, week) =>
        days.map(
          ({ date, level, future }, weekday) =>
            !future && (
              <rect
                key={date}
                x={week * pitch}
                y={weekday * pitch}
                width={side}
                height={side}
                rx={side / 5}
                fill={palette.levels[level]}
              />
            ),
        ),
      )}
    </g>
  )
}

export function UsageCardFooter({ card: { identity, palette }, x, y, width }: Placed & { width: number }) {
  // Without a site address, the text leaves it out together with its separator.
  const address = BUILD_LINKS.site && shortAddress(BUILD_LINKS.site)
  // With a person at the top of the card, the product is named here instead. The legend is placed
  // from the right edge: five squares of 14, 18 apart, run from width - 128 to width - 42, with a
  // word on either side. Another number of levels would need new offsets.
  return (
    <g transform={`translate(${x} ${y})`} fontSize={17} fill={palette.faint}>
      {identity ? (
        <>
          <BrandMark x={0} y={-17} size={22} />
          <text x={30}>
            <tspan fontWeight={650} fill={palette.secondary}>
              Brivalto
            </tspan>
            {address && ` · ${address}`}
          </text>
        </>
      ) : (
        address && <text>{address}</text>
      )}
      <text x={width - 136} textAnchor="end" fontSize={15}>
        {t('usage.less')}
      </text>
      {palette.levels.map((fill, level) => (
        <rect key={level} x={width - 128 + level * 18} y={-13} width={14} height={14} rx={3} fill={fill} />
      ))}
      <text x={width} textAnchor="end" fontSize={15}>
        {t('usage.more')}
      </text>
    </g>
  )
}
