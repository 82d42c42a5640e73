import { isRecord } from './manifest.ts'

export interface SmootherOptions {
  /** How far in the past things are drawn. About two ticks hides jitter. 100 by default. */
  delayMs?: number
  /** A number that changes by more than this between two states jumps instead of gliding, as at a respawn. */
  snapDistance?: number
}

export interface Smoother<State> {
  /** Call it with every state that arrives. */
  push(state: State, now?: number): void
  /** The state to draw in this animation frame: its numbers lie between those of two pushed states. */
  sample(now?: number): State | undefined
}

const KEPT_STATES = 64

/** Turns states that arrive a few times a second into motion at the screen's rate. For drawing only. */
export function createSmoother<State>({
  delayMs = 100,
  snapDistance = Infinity,
}: SmootherOptions = {}): Smoother<State> {
  const history: { at: number; state: State }[] = []
  return {
    push(state, now = performance.now()) {
      const last = history.at(-1)
      // After a pause the motion starts from where things stood, not from a state of long ago.
      if (last && now - last.at > 2 * delayMs) history.push({ at: now - delayMs, state: last.state })
      history.push({ at: now, state })
      history.splice(0, history.length - KEPT_STATES)
    },
    sample(now = performance.now()) {
      const time = now - delayMs
      while (history.length > 1 && history[1]!.at <= time) history.shift()
      const [from, to] = history
      if (!from || !to || time <= from.at) return from?.state
      return blend(from.state, to.state, (time - from.at) / (to.at - from.at), snapDistance) as State
    },
  }
}

function blend(from: unknown, to: unknown, share: number, snapDistance: number): unknown {
  if (typeof from === 'number' && typeof to === 'number')
    return Math.abs(to - from) > snapDistance ? to : from + (to - from) * share
  if (Array.isArray(from) && Array.isArray(to) && from.length === to.length)
    return to.map((item, index) => blend(from[index], item, share, snapDistance))
  if (isRecord(from) && isRecord(to))
    return Object.fromEntries(
      Object.keys(to).map((key) => [key, blend(from[key], to[key], share, snapDistance)]),
    )
  return to
}
