import { isRecord } from '#shared/core/record.ts'

export const PREVIEW_FILTER_COLOR_SPACES = ['linearRGB', 'sRGB'] as const
export const PREVIEW_FILTER_MAX_COEFFICIENT = 4

type Triple = [number, number, number]

/** Changes the colours of the game's view on screen, as to see it with a colour-vision deficiency. */
export interface PreviewColorFilter {
  colorSpace: (typeof PREVIEW_FILTER_COLOR_SPACES)[number]
  /** Red, green and blue out, each made of red, green and blue in. */
  matrix: [Triple, Triple, Triple]
  offset?: Triple
}

export function isPreviewColorFilter(value: unknown): value is PreviewColorFilter {
  if (!isRecord(value)) return false
  const { colorSpace, matrix, offset } = value
  return (
    PREVIEW_FILTER_COLOR_SPACES.some((space) => space === colorSpace) &&
    Array.isArray(matrix) &&
    matrix.length === 3 &&
    matrix.every((row) => isTriple(row, PREVIEW_FILTER_MAX_COEFFICIENT)) &&
    (offset === undefined || isTriple(offset, 1))
  )
}

/** The twenty values of a colour-matrix filter; alpha stays as it is. */
export function colorMatrixValues({ matrix, offset = [0, 0, 0] }: PreviewColorFilter): string {
  return [...matrix.flatMap((row, index) => [...row, 0, offset[index]]), 0, 0, 0, 1, 0].join(' ')
}

function isTriple(value: unknown, max: number) {
  return (
    Array.isArray(value) &&
    value.length === 3 &&
    value.every((item) => Number.isFinite(item) && Math.abs(item) <= max)
  )
}
