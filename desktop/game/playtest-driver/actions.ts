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

export function isWhole(value: number, min: number, max: number): boolean {
  return Number.isInteger(value) && value >= min && value <= max
}

async function perform(page: HiddenPage, action: PlaytestAction, signal: AbortSignal): Promise<unknown> {
  const { devtools } = page
  switch (action.type) {
    case 'click':
      return await click(devtools, checkedPoint(await findPoint(page, action.target, signal)), signal)
    case 'type':
      await focus(page, action.target, signal)
      return await untilAborted(devtools.send('Input.insertText', { text: action.text }), signal)
    case 'press': {
      const { key, duration = 0 } = action
      if (!isWhole(duration, 0, MAX_PAUSE)) throw new Error('Playtest key holds must be between 0 and 5000ms')
      return await pressKey(page, key, duration, signal)
    }
    case 'touch': {
      const touchPoints = [checkedPoint(action)]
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

/** In the window's pixels, from the first frame that has the target. */
async function findPoint(page: Page, target: Target, signal: AbortSignal): Promise<Point> {
  if ('x' in target) return target
  for await (const { frame, place } of placedFrames(page, signal)) {
    const point = await runScript(frame, targetPoint, [target], signal).catch(() => null)
    if (point) return { x: place.x + point.x * place.scaleX, y: place.y + point.y * place.scaleY }
  }
  throw new Error('Playtest target was not found or is not visible')
}

async function focus(page: Page, target: SemanticTarget, signal: AbortSignal) {
  for await (const { frame } of placedFrames(page, signal)) {
    if (await runScript(frame, focusTarget, [target], signal).catch(() => false)) return
  }
  throw new Error('Playtest target was not found or is not editable')
}

async function* placedFrames(page: Page, signal: AbortSignal) {
  yield { frame: page, place: { x: 0, y: 0, scaleX: 1, scaleY: 1 } }
  yield* await placedChildFrames(page, signal)
}

function checkedPoint({ x, y }: Point): Point {
  if (![x, y].every((coordinate) => coordinate >= 0 && coordinate <= MAX_COORDINATE)) {
    throw new Error('Playtest coordinates must be between 0 and 8192')
  }
  return { x: Math.round(x), y: Math.round(y) }
}
