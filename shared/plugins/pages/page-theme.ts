/*
 * Names the CSS custom properties that a plugin's page gets and chooses its pair of accent
 * colours. The names are put together once, when the module loads. For the accent, the wanted
 * colour and the panel's surface are parsed into channels and compared by contrast ratio, and a
 * colour that can't be read or stands out too little gives way to the application's pair.
 */
import type { PluginPanelView } from '../plugin-views.ts'
import { THEME_TOKENS } from '../theme-tokens.ts'

export interface PageTheme {
  /** CSS custom properties, by name. */
  tokens: Record<string, string>
  appearance: 'light' | 'dark'
}

/** The design tokens that a page gets. Published pages use them: add names, never rename or remove one. */
export const PAGE_TOKENS: readonly string[] = [
  ...THEME_TOKENS,
  ...tokens('color', 'app stage surface surface-raised hover selected border border-strong'),
  ...tokens(
    'color',
    'text text-secondary text-tertiary ink on-ink focus control-thumb success danger warning',
  ),
  ...tokens('shadow', 'hairline float'),
  ...tokens('font', 'sans mono'),
  ...tokens('text', 'xs sm md lg xl'),
  ...tokens('weight', 'regular medium semibold'),
  ...tokens('radius', 'sm md lg pill'),
  ...tokens('space', '1 2 3 4 6'),
  '--ease-out',
  ...tokens('duration', 'fast base'),
]

/**
 * Stays a function declaration, because `PAGE_TOKENS` calls it above this line while the module
 * loads. `tokens('font', 'sans mono')` gives `--font-sans` and `--font-mono`.
 */
function tokens(family: string, names: string) {
  return names.split(' ').map((name) => `--${family}-${name}`)
}

/** WCAG 2, success criterion 1.4.11: what a control needs against its background. */
export const PLUGIN_ACCENT_MIN_CONTRAST = 3

type Channels = [red: number, green: number, blue: number]
const WHITE: Channels = [255, 255, 255]
const BLACK: Channels = [0, 0, 0]

/** The plugin's own accent where it stands out from the panel's surface, else the application's. */
export function accentTokens(
  accent: PluginPanelView['accent'],
  appearance: PageTheme['appearance'],
  values: PageTheme['tokens'],
): Record<'--brv-accent' | '--brv-on-accent', string> {
  // A plain string serves both appearances. A missing accent becomes empty text, which parses to
  // no colour and so leads to the fallback.
  const wanted = (typeof accent === 'string' ? accent : accent?.[appearance]) ?? ''
  const color = channels(wanted)
  const surface = channels(values['--color-surface'] ?? '')
  // Yellow #ffff00 on a white surface reaches only about 1.07, so the application's accent is
  // used.
  if (color && surface && contrast(color, surface) >= PLUGIN_ACCENT_MIN_CONTRAST) {
    // For #777777, white reaches about 4.48 and black about 4.69, so black is chosen. White wins a
    // tie.
    const onAccent = contrast(color, WHITE) >= contrast(color, BLACK) ? '#ffffff' : '#000000'
    return { '--brv-accent': wanted, '--brv-on-accent': onAccent }
  }
  return {
    '--brv-accent': values['--color-accent'] ?? '',
    '--brv-on-accent': values['--color-on-accent'] ?? '',
  }
}

/**
 * Three groups belong to the short form and three to the long one, so half of them are undefined
 * after a match.
 */
const HEX = /^#(?:([\da-f])([\da-f])([\da-f])|([\da-f]{2})([\da-f]{2})([\da-f]{2}))$/i
const NUMBER = String.raw`(\d+(?:\.\d+)?)`
/**
 * An alpha other than 1 or 100% doesn't match, since the visible colour would then depend on what
 * lies beneath.
 */
const OPAQUE_RGB = new RegExp(
  String.raw`^rgba?\(\s*${NUMBER}[\s,]+${NUMBER}[\s,]+${NUMBER}\s*(?:[,/]\s*(?:1(?:\.0+)?|100%)\s*)?\)$`,
  'i',
)

/** Reads opaque colours in hexadecimal and `rgb()` notation only. */
function channels(color: string): Channels | undefined {
  // Filtering drops the unmatched groups but keeps "0", which is a non-empty string. Short digits
  // are then doubled: #0af becomes 0, 170, 255.
  const digits = HEX.exec(color.trim())?.slice(1).filter(Boolean)
  if (digits) return digits.map((pair) => Number.parseInt(pair.padEnd(2, pair), 16)) as Channels
  return OPAQUE_RGB.exec(color.trim())?.slice(1).map(Number) as Channels | undefined
}

/**
 * The order of the arguments doesn't matter. The result runs from 1 for equal luminance to 21 for
 * black on white.
 */
function contrast(a: Channels, b: Channels) {
  const [first, second] = [luminance(a), luminance(b)]
  return (Math.max(first, second) + 0.05) / (Math.min(first, second) + 0.05)
}

function luminance([red, green, blue]: Channels) {
  return 0.2126 * linear(red) + 0.7152 * linear(green) + 0.0722 * linear(blue)
}

function linear(channel: number) {
  const value = channel / 255
  return value <= 0.03928 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4
}
