const SAMPLE_SIZE = 10_000
const MIN_OPAQUE_ALPHA = 9

export interface CaptureAnalysis {
  sampledPixels: number
  opaqueRatio: number
  luminanceMean: number
  luminanceVariance: number
  /** Almost nothing is opaque, or the brightness hardly varies. */
  likelyBlank: boolean
}

/** Tells a blank frame from a drawn one by an even sample of its pixels, four bytes each. */
export function analyzeBitmap(
  bitmap: Uint8Array,
  width: number,
  height: number,
  order: 'bgra' | 'rgba' = 'bgra',
): CaptureAnalysis {
  const pixels = Math.min(width * height, Math.floor(bitmap.length / 4))
  const step = 4 * Math.max(1, Math.floor(pixels / SAMPLE_SIZE))
  const [red, blue] = order === 'bgra' ? [2, 0] : [0, 2]
  let [sampledPixels, opaque, sum, squares] = [0, 0, 0, 0]
  for (let at = 0; at < pixels * 4; at += step) {
    const luminance = 0.2126 * bitmap[at + red]! + 0.7152 * bitmap[at + 1]! + 0.0722 * bitmap[at + blue]!
    sampledPixels++
    if (bitmap[at + 3]! >= MIN_OPAQUE_ALPHA) opaque++
    sum += luminance
    squares += luminance ** 2
  }
  const count = sampledPixels || 1
  const mean = sum / count
  const variance = Math.max(0, squares / count - mean ** 2)
  return {
    sampledPixels,
    opaqueRatio: round(opaque / count),
    luminanceMean: round(mean),
    luminanceVariance: round(variance),
    likelyBlank: opaque / count < 0.01 || variance < 1,
  }
}

function round(value: number) {
  return Math.round(value * 1000) / 1000
}
