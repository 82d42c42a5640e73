/*
 * Carries out an agent's playtest actions on a hidden page, strictly one after another. `act`
 * checks the number of actions, hands each to `perform` and pauses so that the page can react.
 * Clicks and typing look for their target through the frames, the top page first, and a point
 * found inside a child frame is converted to the window's pixels. Points that the agent gives
 * itself are checked against the visible page instead. Each action checks its own values only when
 * its turn comes, so a bad one leaves the effects of those before it.
 */
import type {
  PlaytestAction,
  Point,
  SemanticTarget,
  Target,
  Viewport,
} from '#shared/game/playtest-actions.ts'
import { MAX_ACTIONS, MAX_COORDINATE, MAX_PAUSE, MAX_VIEWPORT, MIN_VIEWPORT } from '#shared/game/playtest.ts'
import { untilAborted } from '../../../daemon/core/until-aborted.ts'
import type { HiddenPage } from '../../platform/index.ts'
import type { Page } from '../../platform/window.ts'
import { callGameBridge } from '../page-input/game-scripts.ts'
import { abortableDelay, click, pressKey, runInGame, runScript } from '../page-input/index.ts'
import { focusTarget, targetPoint } from '../page-input/scripts.ts'
import { placedChildFrames } from './inspection.ts'
import type { PlaytestSession } from './session.ts'

/** The page gets this long to react before the next step. */
const SETTLE = 50
const SETTLE_AFTER_RESIZE = 100

/** Stops at the first action that fails; the session keeps what those before it did. */
export async function act(session: PlaytestSession, actions: PlaytestAction[], signal: AbortSignal) {
  checkActionCount(actions)
  for (const action of actions) {
    signal.throwIfAborted()
    await perform(session.page, action, signal)
    // A wait is a pause already, so it gets no second one. The last action is followed by a pause
    // too, which lets a snapshot taken next show its effect.
    if (action.type !== 'wait')
      await abortableDelay(action.type === 'resize' ? SETTLE_AFTER_RESIZE : SETTLE, signal)
  }
}

export function checkActionCount({ length }: PlaytestAction[]) {
  if (length < 1 || length > MAX_ACTIONS) throw new Error(`Provide 1 to ${MAX_ACTIONS} playtest actions`)
}

export function validateViewport({ width, height }: Viewport) {
  if (![width, height].every((edge) => isWhole(edge, MIN_VIEWPORT, MAX_VIEWPORT))) {
    throw new Error(
      `Playtest viewport dimensions must be integers between ${MIN_VIEWPORT} and ${MAX_VIEWPORT}`,
    )
  }
}

/**
 * Both ends are included. Fractions, NaN and infinities fail `Number.isInteger`.
 */
export function isWhole(value: number, min: number, max: number): boolean {
  return Number.isInteger(value) && value >= min && value <= max
}

async function perform(page: HiddenPage, action: PlaytestAction, signal: AbortSignal): Promise<unknown> {
  const { devtools } = page
  switch (action.type) {
    case 'click':
      return await click(devtools, checkedPoint(await findPoint(page, action.target, signal)), signal)
    case 'type':
      // The text goes to whatever has the focus, so the target must have it first.
      await focus(page, action.target, signal)
      return await untilAborted(devtools.send('Input.insertText', { text: action.text }), signal)
    case 'press': {
      const { key, duration = 0 } = action
      if (!isWhole(duration, 0, MAX_PAUSE)) throw new Error('Playtest key holds must be between 0 and 5000ms')
      return await pressKey(page, key, duration, signal)
    }
    case 'touch': {
      // A touch takes only coordinates, so it needs no search through the frames.
      const touchPoints = [visiblePoint(page, action)]
      // Sent together, so that a cancel leaves no finger on the screen.
      const touch = Promise.all([
        devtools.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints }),
        devtools.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] }),
      ])
      return await untilAborted(touch, signal)
    }
    case 'wait':
      if (!isWhole(action.milliseconds, 0, MAX_PAUSE))
        throw new Error('Playtest waits must be between 0 and 5000ms')
      return await abortableDelay(action.milliseconds, signal)
    case 'resize':
      validateViewport(action.viewport)
      return await untilAborted(page.resize(action.viewport), signal)
    // A missing value becomes an empty argument list, so the game's method is called without an
    // argument rather than with `undefined`. The script reports trouble as a text and success as
    // null.
    case 'bridge': {
      const problem = await runInGame(
        page,
        callGameBridge,
        [action.method, action.value === undefined ? [] : [action.value]],
        signal,
      )
      if (problem !== null) throw new Error(problem)
    }
  }
}

/** In the window's pixels, from the first frame that can show the target. */
async function findPoint(page: HiddenPage, target: Target, signal: AbortSignal): Promise<Point> {
  if ('x' in target) return visiblePoint(page, target)
  let problem = 'Playtest target was not found or is not visible'
  // A frame where the target is out of reach only changes the message, and the search goes on,
  // since a later frame may still show it.
  for (const [index, { frame }] of (await placedFrames(page, signal)).entries()) {
    // A frame that can't run the script counts as one without the target.
    const point = await runScript(frame, targetPoint, [target], signal).catch(() => null)
    if (point === 'unreachable')
      problem = "Playtest target is outside the visible part of the page, and a player can't scroll to it"
    else if (point) {
      // Anew, since the page may have scrolled to the frame.
      const place = (await placedFrames(page, signal))[index]?.place
      // For a frame at 100, 50 drawn at half size, its point 40, 20 lands on 100 + 20 and 50 + 10,
      // so 120, 60. If the frame has gone from the new list, there is no `place` and the search
      // continues.
      if (place) return { x: place.x + point.x * place.scaleX, y: place.y + point.y * place.scaleY }
    }
  }
  throw new Error(problem)
}

async function focus(page: Page, target: SemanticTarget, signal: AbortSignal) {
  for (const { frame } of await placedFrames(page, signal)) {
    // Stops at the first frame that took the focus; one whose script fails is passed over.
    if (await runScript(frame, focusTarget, [target], signal).catch(() => false)) return
  }
  throw new Error('Playtest target was not found or is not editable')
}

async function placedFrames(page: Page, signal: AbortSignal) {
  // The page itself gets a place that changes nothing, so callers can convert points from all
  // frames alike.
  const top = { frame: page, place: { x: 0, y: 0, scaleX: 1, scaleY: 1 } }
  return [top, ...(await placedChildFrames(page, signal))]
}

/** A point that the agent names itself. The browser would drop a press outside the page without a word. */
function visiblePoint(page: HiddenPage, given: Point): Point {
  const { x, y } = checkedPoint(given)
  const { width, height } = page.size
  // Compared after rounding, and the edge itself is outside: on a page 800 wide, 799.4 becomes 799
  // and passes, while 799.6 becomes 800 and is refused.
  if (x < width && y < height) return { x, y }
  throw new Error(
    `Playtest point ${x}, ${y} is outside the visible ${width} × ${height} pixels; a click by selector, testId, text or role scrolls to its target`,
  )
}

function checkedPoint({ x, y }: Point): Point {
  // NaN fails both comparisons and is refused. The range applies before rounding, so -0.2 doesn't
  // slip in as 0.
  if (![x, y].every((coordinate) => coordinate >= 0 && coordinate <= MAX_COORDINATE)) {
    throw new Error('Playtest coordinates must be between 0 and 8192')
  }
  return { x: Math.round(x), y: Math.round(y) }
}
