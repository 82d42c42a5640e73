/*
 * Draws the usage card as one self-contained SVG at the fixed size of the chosen layout. The
 * exported component looks up the size, works out the palette and paints the background, then
 * passes the content and palette together to one of three layout functions. Those place shared
 * parts at absolute coordinates, so a part gets its position and measures as props and nothing
 * flows or wraps by itself. The caller's ref ends on the svg element, so the same drawing can
 * serve as preview and as source of an image.
 */
import type { Ref } from 'react'
import { t } from '../../../i18n/translate.ts'
import '../texts.ts'
import type { UsageColor } from '../usage-colors.tsx'
import {
  USAGE_CARD_FONT,
  USAGE_CARD_SIZES,
  usageCardPalette,
  type UsageCardLayout,
  type UsageCardLook,
} from './card-look.ts'
import {
  cardTokens,
  periodText,
  UsageCardFooter,
  UsageCardHeatmap,
  UsageCardIdentity,
  UsageCardRange,
  UsageCardStats,
  UsageCardTopModels,
  type UsageCard,
} from './card-parts.tsx'

/**
 * The palette is left out because it follows from `look` and `color`; the component adds it before
 * a layout sees the card.
 */
interface UsageCardGraphicProps extends Omit<UsageCard, 'palette'> {
  layout: UsageCardLayout
  look: UsageCardLook
  color: UsageColor
  ref: Ref<SVGSVGElement>
}

/**
 * A new layout needs an entry here and a size in USAGE_CARD_SIZES. The functions are hoisted, so
 * this constant may name them before they appear.
 */
const LAYOUTS = { landscape: UsageCardLandscape, portrait: UsageCardPortrait, strip: UsageCardStrip }

/**
 * The light look gets an outline. Its stroke is one unit wide and centred on its path, so the rect
 * is inset by 0.5 and one unit smaller; otherwise the viewBox would cut off half the line.
 */
export function UsageCardGraphic({ layout, look, color, ref, ...content }: UsageCardGraphicProps) {
  const { width, height } = USAGE_CARD_SIZES[layout]
  const palette = usageCardPalette(look, color)
  const Layout = LAYOUTS[layout]
  return (
    <svg
      ref={ref}
      width={width}
      height={height}
      viewBox={`0 0 ${width} ${height}`}
      fontFamily={USAGE_CARD_FONT}
      role="img"
      aria-label={`${t('usage.title')}: ${cardTokens(content)}`}
    >
      <rect width={width} height={height} rx={40} fill={palette.background} />
      {look === 'light' && (
        <rect
          x={0.5}
          y={0.5}
          width={width - 1}
          height={height - 1}
          rx={40}
          fill="none"
          stroke={palette.track}
        />
      )}
      <Layout card={{ ...content, palette }} width={width} height={height} />
    </svg>
  )
}

interface LayoutProps {
  card: UsageCard
  width: number
  height: number
}

/**
 * Side margins are 64. The model list starts at 700 and is `width - 764` wide, so it ends at
 * `width - 64`, in line with the range above it.
 */
function UsageCardLandscape({ card, width, height }: LayoutProps) {
  return (
    <>
      <UsageCardIdentity card={card} x={64} y={52} size={56} />
      <UsageCardRange card={card} x={width - 64} y={84} />
      <text x={64} y={176} fontSize={22} fill={card.palette.faint}>
        {t('usage.card.heading')}
      </text>
      <text x={60} y={262} fontSize={88} fontWeight={700} letterSpacing={-2} fill={card.palette.text}>
        {cardTokens(card)}
      </text>
      <UsageCardStats card={card} x={64} y={316} columns={4} columnWidth={152} rowHeight={0} size={28} />
      <UsageCardTopModels card={card} x={700} y={176} width={width - 764} rowHeight={48} size={20} />
      <UsageCardHeatmap card={card} x={64} y={436} width={width - 128} />
      <UsageCardFooter card={card} x={64} y={height - 36} width={width - 128} />
    </>
  )
}

/**
 * Side margins are 72, hence the `width - 144`. Vertical positions are fixed except for the
 * footer, which hangs from the bottom edge.
 */
function UsageCardPortrait({ card, width, height }: LayoutProps) {
  return (
    <>
      <UsageCardIdentity card={card} x={72} y={72} size={72} />
      <UsageCardRange card={card} x={width - 72} y={112} />
      <text x={72} y={290} fontSize={30} fill={card.palette.faint}>
        {t('usage.card.heading')}
      </text>
      <text x={66} y={420} fontSize={150} fontWeight={700} letterSpacing={-4} fill={card.palette.text}>
        {cardTokens(card)}
      </text>
      <UsageCardStats card={card} x={72} y={510} columns={2} columnWidth={468} rowHeight={120} size={46} />
      <UsageCardTopModels card={card} x={72} y={800} width={width - 144} rowHeight={64} size={26} />
      <UsageCardHeatmap card={card} x={72} y={1166} width={width - 144} />
      <UsageCardFooter card={card} x={72} y={height - 56} width={width - 144} />
    </>
  )
}

/**
 * Has no stats or model list. The total and the range are anchored at their end, so longer text
 * grows to the left, towards the identity.
 */
function UsageCardStrip({ card, width, height }: LayoutProps) {
  return (
    <>
      <UsageCardIdentity card={card} x={64} y={48} size={56} />
      <text x={width - 64} y={86} textAnchor="end" fontSize={44} fontWeight={700} fill={card.palette.text}>
        {cardTokens(card)}
        <tspan fontSize={20} fontWeight={400} fill={card.palette.secondary}>
          {` ${t('usage.card.tokens')}`}
        </tspan>
      </text>
      <text x={width - 64} y={116} textAnchor="end" fontSize={17} fill={card.palette.faint}>
        {`${t(`usage.card.range.${card.range}`)} · ${periodText(card)}`}
      </text>
      <UsageCardHeatmap card={card} x={64} y={192} width={width - 128} />
      <UsageCardFooter card={card} x={64} y={height - 30} width={width - 128} />
    </>
  )
}
