import { setTimeout as delay } from 'node:timers/promises'
import type { Point } from '#shared/game/playtest-actions.ts'
import { abortError } from '#shared/game/playtest.ts'
import { untilAborted } from '../../../daemon/core/until-aborted.ts'
import type { DevToolsSession } from '../../platform/devtools.ts'
import { leaveLocks } from '../../platform/escape-key.ts'
import type { Frame, Page } from '../../platform/window.ts'
import { keyboardEvent } from './keyboard.ts'
import { targetHelpers, type TargetHelpers } from './scripts.ts'

/** A key or button is released even after a cancel, but a page that hangs isn't waited for any longer than this. */
const RELEASE_TIMEOUT = 1000

export type PageScript<Arguments extends unknown[], Result> = (
  helpers: TargetHelpers,
  ...args: Arguments
) => Result

/**
 * Runs a function inside a page or one of its frames, in an isolated world, since games have names of their own for
 * `Text`, `Element` or `Map`. Its arguments and its result travel as JSON.
 */
export async function runScript<Arguments extends unknown[], Result>(
  frame: Frame,
  script: PageScript<Arguments, Result>,
  args: Arguments,
  signal: AbortSignal,
): Promise<Awaited<Result>> {
  signal.throwIfAborted()
  const expression = `(${String(script)})((${String(targetHelpers)})(), ...${JSON.stringify(args)})`
  return (await untilAborted(frame.runIsolated(expression), signal)) as Awaited<Result>
}

/** Runs a function among the game's own objects, and so among its names. */
export async function runInGame<Arguments extends unknown[], Result>(
  page: Page,
  script: (...args: Arguments) => Result,
  args: Arguments,
  signal: AbortSignal,
): Promise<Awaited<Result>> {
  signal.throwIfAborted()
  const expression = `(${String(script)})(...${JSON.stringify(args)})`
  return (await untilAborted(page.run(expression), signal)) as Awaited<Result>
}

/** A trusted left click, in the page's CSS pixels. */
export async function click(devtools: DevToolsSession, { x, y }: Point, signal: AbortSignal) {
  signal.throwIfAborted()
  await untilAborted(devtools.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y }), signal)
  await pressButton(devtools, { x, y }, signal)
}

/** Presses and releases the left button where the pointer already is. */
export async function pressButton(devtools: DevToolsSession, { x, y }: Point, signal: AbortSignal) {
  const button = { x, y, button: 'left', clickCount: 1 } as const
  try {
    await untilAborted(devtools.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...button }), signal)
  } finally {
    await release(devtools.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...button }), signal)
  }
}

export async function pressKey(page: Page, key: string, holdMs: number, signal: AbortSignal) {
  const { devtools } = page
  const event = keyboardEvent(key)
  signal.throwIfAborted()
  if (event.key === 'Escape' && (await untilAborted(leaveLocks(page), signal))) return
  try {
    await untilAborted(devtools.send('Input.dispatchKeyEvent', { type: 'keyDown', ...event }), signal)
    await abortableDelay(holdMs, signal)
  } finally {
    // A modifier key no longer modifies its own release.
    const modifiers = event.text ? event.modifiers : undefined
    await release(
      devtools.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event, text: undefined, modifiers }),
      signal,
    )
  }
}

export async function abortableDelay(milliseconds: number, signal: AbortSignal) {
  await delay(milliseconds, undefined, { signal }).catch(() => {
    throw abortError()
  })
}

async function release(sent: Promise<unknown>, signal: AbortSignal) {
  try {
    await untilAborted(sent, signal.aborted ? AbortSignal.timeout(RELEASE_TIMEOUT) : signal)
  } catch (error) {
    if (!signal.aborted) throw error
  }
}
