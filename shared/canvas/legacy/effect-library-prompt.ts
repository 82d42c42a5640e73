/*
 * Rebuilds the prompt of an effect sprite sheet from a base prompt, a color, a rhythm and extra
 * text. The two choices select fixed sentences, and the frame grid is read out of the base prompt
 * to work out the sheet's logical size. The parts are then joined with the cell-margin rules ahead
 * of the base prompt and the extra text.
 */
import { combineAssetCanvasPrompt } from '../generation-nodes.ts'
import { withPixelArtStyle } from './canvas-pixel-style.ts'

/** Keeps every frame inside its cell, so that splitting the sheet along the grid clips nothing. */
export const EFFECT_SPRITE_SHEET_SAFE_MARGIN_PROMPT = [
  'Output a PNG with a real transparent alpha channel.',
  'Draw no background of any kind (no plane, gradient, glow field or checkerboard, and no black, white, green, gray, blue or other background color), and leave every pixel outside the effects fully transparent.',
  'If transparent output is not supported, do not fake it with a colored background.',
  'Treat every cell as an independent square canvas.',
  'Keep every frame fully inside its own cell, with a full 15% transparent margin on all four sides, the ground contact or baseline included.',
  "Keep the main effect within about 60% of the cell's width and height, and never let it fill the whole cell.",
  'No visual element, baseline, particle, glow or shadow may touch, cross or be clipped by a cell boundary.',
  'Use the same scale, baseline, camera framing and ground point in every frame.',
  'Show the whole effect, from top to bottom, in every frame.',
].join(' ')

/**
 * The keys are also the accepted saved values in the preset migration: removing one would leave
 * nodes that still hold it unconverted.
 */
export const EFFECT_COLORS = {
  original: "Color direction: preserve the effect's original palette consistently across every frame.",
  'ice-blue':
    'Color direction: use an icy cyan and deep-blue palette across every frame, with a near-white core. Do not use the original warm palette.',
  'electric-purple':
    'Color direction: use an electric violet and indigo palette across every frame, with a near-white core.',
  'toxic-green':
    'Color direction: use a luminous toxic-green and deep-teal palette across every frame, with a pale green core.',
  gold: 'Color direction: use a radiant gold and amber palette across every frame, with a near-white core.',
}
export type EffectColor = keyof typeof EFFECT_COLORS

/**
 * Saved values are checked against these keys too, and `sample` applies when a node has none.
 */
export const EFFECT_RHYTHMS = {
  sample: 'Timing direction: keep the sample rhythm: a balanced buildup, peak impact, and fade-out.',
  quick:
    'Timing direction: make the motion short and forceful: a very brief buildup, an immediate peak impact, then a fast fade-out.',
  extended:
    'Timing direction: make the motion spacious and extended: a gradual buildup, a longer peak hold, then a slow fade-out.',
}
export type EffectRhythm = keyof typeof EFFECT_RHYTHMS

// The lookbehind starts a match only at the first digit of a run; without it a long run takes quadratic time.
const GRID = /(?<!\d)(\d+)-column by (\d+)-row Sprite Sheet/i

/** The full prompt of an Effect Library image node, from the fields that older boards kept. */
export function effectLibraryPrompt(
  basePrompt: string | undefined,
  color: EffectColor = 'original',
  rhythm: EffectRhythm = 'sample',
  additionalPrompt = '',
): string {
  // `undefined` means the node has no effect, so its own text passes through untouched, white
  // space included.
  if (basePrompt === undefined) return additionalPrompt
  // A blank base prompt is different from a missing one: color, rhythm and density are left out,
  // and the margin rules are added only if there is extra text. With neither, the result is an
  // empty string.
  if (!basePrompt.trim()) {
    return (
      additionalPrompt.trim() &&
      combineAssetCanvasPrompt(additionalPrompt, EFFECT_SPRITE_SHEET_SAFE_MARGIN_PROMPT)
    )
  }
  // Without a match, the grid is 4×3, or 256×192 logical pixels. "5-column by 2-row Sprite Sheet"
  // gives 320×128. Matches are strings, hence the `Number` calls below.
  const [, columns = 4, rows = 3] = GRID.exec(basePrompt) ?? []
  const density = withPixelArtStyle('EFFECT PIXEL DENSITY RULES:', 'sprite', {
    assetType: 'effect',
    grid: { columns: Number(columns), rows: Number(rows), unit: 'frame' },
  })
  return [
    EFFECT_COLORS[color],
    EFFECT_RHYTHMS[rhythm],
    density,
    EFFECT_SPRITE_SHEET_SAFE_MARGIN_PROMPT,
    combineAssetCanvasPrompt(basePrompt, additionalPrompt),
  ].join('\n\n')
}
