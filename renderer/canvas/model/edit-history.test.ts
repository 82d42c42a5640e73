/*
 * Checks how `EditHistory` groups, limits and replays steps, using strings as content. The clock
 * is faked because bursts are told apart by `Date.now()`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { EditHistory } from './edit-history.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Content reads "own+others": the step replaces the first part and keeps what others added.
 */
const replay = ({ to }: { to: string }, current: string) => `${to}+${current.split('+')[1]}`

function openHistory() {
  let content = '0'
  const history = new EditHistory<string>({
    maxSteps: 50,
    isSame: (one, other) => one === other,
    replay,
  })
  const show = (next: string | undefined) => next && (content = next)
  return {
    type: (text: string) => {
      history.record(content, text)
      content = text
    },
    receive: (text: string) => (content += `+${text}`),
    undo: () => show(history.undo(content)),
    redo: () => show(history.redo(content)),
  }
}

test('a burst of changes is one undo step, and the last 50 steps are kept', () => {
  const { type, undo, redo } = openHistory()
  for (let step = 1; step <= 51; step++) {
    type(`${step}…`)
    vi.advanceTimersByTime(400)
    type(`${step}`)
    // 400 ms is within a burst, but exactly 450 ms ends it. So 51 steps are recorded and the
    // oldest, back to '0', is dropped.
    vi.advanceTimersByTime(450)
  }
  const undone = Array.from({ length: 51 }, undo)
  expect([undone[0], undone[49], undone[50]]).toEqual(['50', '1', undefined])
  expect(redo()).toBe('2')
})

test('undo and redo leave what others changed since', () => {
  const { type, receive, undo, redo } = openHistory()
  type('1')
  receive('theirs')
  expect([undo(), redo(), undo()]).toEqual(['0+theirs', '1+theirs', '0+theirs'])
  // A new change empties the redo list, so `redo` gives `undefined`.
  type('2+theirs')
  expect([redo(), undo()]).toEqual([undefined, '0+theirs'])
})
