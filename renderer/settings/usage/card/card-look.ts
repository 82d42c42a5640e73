/*
 * Holds the sizes, font and colours of the usage card, with helpers for mixing colours and
 * shortening text. A palette joins a look's base colours with the chosen accent. The types of
 * layouts and looks are derived from the tables, so a new entry in a table extends them too.
 */
import { USAGE_COLORS, type UsageColor } from '../usage-colors.tsx'

export const USAGE_CARD_SIZES = {
  landscape: { width: 1200, height: 640 },
  portrait: { width: 1080, height: 1440 },
  strip: { width: 1200, height: 420 },
}
export type UsageCardLayout = keyof typeof USAGE_CARD_SIZES
export const USAGE_CARD_LAYOUTS = Object.keys(USAGE_CARD_SIZES) as UsageCardLayout[]

export const USAGE_CARD_FONT =
  '-apple-system, BlinkMacSystemFont, "SF Pro Text", "PingFang SC", "Segoe UI", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif'

const LOOKS = {
  dark: {
    background: '#11151D',
    text: '#F5F7FB',
    secondary: '#A3AAB8',
    faint: '#6B7383',
    track: '#232A36',
    empty: '#1C222D',
  },
  light: {
    background: '#FFFFFF',
    text: '#11151D',
    secondary: '#545B68',
    faint: '#9097A3',
    track: '#ECEEF2',
    empty: '#EFF1F4',
  },
}
export type UsageCardLook = keyof typeof LOOKS
export type UsageCardPalette = ReturnType<typeof usageCardPalette>

export function usageCardPalette(look: UsageCardLook, color: UsageColor) {
  const base = LOOKS[look]
  const accent = USAGE_COLORS[color][look]
  // Five steps for the heatmap: the empty colour at index 0, then the accent at growing strength
  // over the background. The last, with weight 1, is the pure accent.
  const levels = [
    base.empty,
    ...[0.3, 0.55, 0.8, 1].map((weight) => mixHexColor(accent, base.background, weight)),
  ]
  return { ...base, accent, levels }
}

/** `weight` is the share of the first of two "#rrggbb" colours. */
export function mixHexColor(first: string, second: string, weight: number): string {
  // The offsets 1, 3 and 5 skip the # and find red, green and blue. White over black at 0.2 gives
  // 51 for each, which is #333333. The padding keeps a small value at two digits.
  const channel = (color: string, at: number) => parseInt(color.slice(at, at + 2), 16)
  const mixed = [1, 3, 5].map((at) =>
    Math.round(channel(first, at) * weight + channel(second, at) * (1 - weight)),
  )
  return `#${mixed.map((value) => value.toString(16).padStart(2, '0')).join('')}`
}

/** At most `count` code points, the ellipsis included. */
export function truncateText(text: string, count: number): string {
  // Array.from splits by code points, so an emoji made of a surrogate pair isn't cut in half. With
  // a count of 4, abcdef becomes abc….
  const characters = Array.from(text)
  return characters.length > count ? `${characters.slice(0, count - 1).join('')}…` : text
}
