export const GAME_RECORDING_MAX_SECONDS = 300
export const AGENT_RECORDING_MAX_SECONDS = 60
/** Leaves room for the end of the file below the service's upload limit of 200 MiB. */
export const GAME_RECORDING_MAX_BYTES = 190 * 1024 * 1024
const MAX_TITLE = 120

/** A recording among the project's media. */
export interface SavedGameRecording {
  path: string
  name: string
  /** In seconds. */
  duration: number
  bytes: number
}

/** "Lava Run 2026-03-04 09-05-07.mp4": in local time, and safe on every system. */
export function gameRecordingFileName(title: string, time: Date, extension: string): string {
  const name = title
    // oxlint-disable-next-line no-control-regex -- they are what it removes
    .replace(/[\\/:*?"<>|\u0000-\u001f]/g, '-')
    .replace(/^[.\s]+/, '')
    .slice(0, MAX_TITLE)
    .toWellFormed()
    .trim()
  const joined = (...fields: number[]) => fields.map((field) => String(field).padStart(2, '0')).join('-')
  const day = joined(time.getFullYear(), time.getMonth() + 1, time.getDate())
  return `${name || 'Game'} ${day} ${joined(time.getHours(), time.getMinutes(), time.getSeconds())}.${extension}`
}
