/*
 * Checks that waiting on a promise that never settles still ends with the signal's own reason,
 * whether the abort comes during the wait or before it.
 */
import { expect, test } from 'vitest'
import { untilAborted } from './until-aborted.ts'

const endless = new Promise<string>(() => {})

test('gives up work that never ends, also when the signal aborted before', async () => {
  const cancelled = new Error('Cancelled')
  const controller = new AbortController()
  const waiting = untilAborted(endless, controller.signal)
  controller.abort(cancelled)
  await expect(waiting).rejects.toBe(cancelled)
  await expect(untilAborted(endless, controller.signal)).rejects.toBe(cancelled)
})
