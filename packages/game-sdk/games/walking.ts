import { isRecord } from '../src/manifest.ts'

export interface Point {
  x: number
  y: number
}

/** A direction no longer than 1, so that neither a diagonal nor a forged input is faster. */
export function parseDirection(raw: unknown): Point | undefined {
  if (!isRecord(raw) || typeof raw.x !== 'number' || typeof raw.y !== 'number') return undefined
  const length = Math.max(1, Math.hypot(raw.x, raw.y))
  return { x: raw.x / length, y: raw.y / length }
}

/** Moves a point within a square world. Two decimals keep the states short. */
export function walk(point: Point, direction: Point, distance: number, worldSize: number): void {
  const within = (value: number) => Math.round(Math.min(worldSize, Math.max(0, value)) * 100) / 100
  point.x = within(point.x + direction.x * distance)
  point.y = within(point.y + direction.y * distance)
}

/** The point at a share of the way round a circle about the world's centre. */
export function onCircle(share: number, radius: number, worldSize: number): Point {
  const [point, angle] = [{ x: worldSize / 2, y: worldSize / 2 }, share * 2 * Math.PI]
  walk(point, { x: Math.cos(angle), y: Math.sin(angle) }, radius, worldSize)
  return point
}
