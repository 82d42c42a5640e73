/*
 * Drives `DeltaBuffer` with a clock and a frame queue of its own, so that the 50 ms spacing is
 * checked without waiting.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { RuntimeEvent } from '#shared/core/events.ts'
import { DeltaBuffer } from './delta-buffer.ts'

let frames: ((time: number) => void)[]
let now: number
beforeEach(() => {
  frames = []
  now = 1000
  vi.stubGlobal('requestAnimationFrame', (callback: (time: number) => void) => frames.push(callback))
  // `push` returns the new length, so frame ids start at 1 and the buffer's 0 can mean that none
  // is requested.
  vi.stubGlobal('cancelAnimationFrame', (id: number) => void (frames[id - 1] = () => {}))
  vi.stubGlobal('performance', { now: () => now })
})
const nextFrame = (time: number) => {
  now = time
  frames.at(-1)!(time)
}

test('streamed text comes in order, at most every 50 ms, and before what follows it', () => {
  const delivered: number[] = []
  const buffer = new DeltaBuffer(({ id }) => delivered.push(id))
  const add = (...ids: number[]) => ids.forEach((id) => buffer.add({ id } as RuntimeEvent))
  add(1, 2)
  nextFrame(1000)
  expect(delivered).toEqual([1, 2])

  // The last flush was at 1000. Frames at 1016 and 1032 only request another; at 1050 the gap is
  // 50, no longer below the limit.
  add(3)
  nextFrame(1016)
  add(4)
  nextFrame(1032)
  expect(delivered).toEqual([1, 2])
  nextFrame(1050)
  expect(delivered).toEqual([1, 2, 3, 4])

  add(5)
  buffer.flush()
  expect(delivered).toEqual([1, 2, 3, 4, 5])
  add(6)
  buffer.clear()
  buffer.flush()
  expect(delivered).toEqual([1, 2, 3, 4, 5])
})
