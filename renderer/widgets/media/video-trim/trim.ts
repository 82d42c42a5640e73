import { t } from '../../../i18n/translate.ts'
import './texts.ts'

/** The part of a video that is kept, in seconds. */
export interface Trim {
  start: number
  end: number
}

const SHORTEST_TRIM = 0.1
const WHOLE_VIDEO_TOLERANCE = 0.005

export function clampTrim({ start, end }: Trim, duration: number): Trim {
  const lastEnd = Math.min(Math.max(end, SHORTEST_TRIM), duration)
  return { start: Math.min(Math.max(start, 0), Math.max(0, lastEnd - SHORTEST_TRIM)), end: lastEnd }
}

/** Moves one edge. It stops at the other one. */
export function moveEdge({ start, end }: Trim, edge: keyof Trim, time: number, duration: number): Trim {
  return clampTrim(
    edge === 'start'
      ? { start: Math.min(time, end - SHORTEST_TRIM), end }
      : { start, end: Math.max(time, start + SHORTEST_TRIM) },
    duration,
  )
}

export function isWholeVideo({ start, end }: Trim, duration: number): boolean {
  return start < WHOLE_VIDEO_TOLERANCE && end > duration - WHOLE_VIDEO_TOLERANCE
}

/** 75.25 → "1:15.3" */
export function formatTrimTime(seconds: number): string {
  const tenths = Math.max(0, Math.round(seconds * 10))
  const minutes = Math.floor(tenths / 600)
  const rest = String(Math.floor((tenths % 600) / 10)).padStart(2, '0')
  return `${minutes}:${rest}.${tenths % 10}`
}

export function trimSummary({ start, end }: Trim, changed: boolean): string {
  if (!changed) return t('videoTrim.hint')
  const length = (end - start).toFixed(1)
  return t('videoTrim.kept', { start: formatTrimTime(start), end: formatTrimTime(end), length })
}

const MAX_NAME_LENGTH = 190

/** The file of a trimmed video, named after the one that it was cut from. */
export function trimmedVideoFile(trimmed: Blob, sourceName: string): { file: File; mediaType: string } {
  const isWebm = trimmed.type === 'video/webm'
  const mediaType = isWebm ? 'video/webm' : 'video/mp4'
  const source = sourceName.replace(/\.[^.]*$/, '') || 'video'
  const name = t('videoTrim.fileName', { name: source }).slice(0, MAX_NAME_LENGTH)
  return { file: new File([trimmed], `${name}.${isWebm ? 'webm' : 'mp4'}`, { type: mediaType }), mediaType }
}
