/*
 * Checks how turns become what the timeline shows: grouping of work, pauses, duration, missing
 * answers and merged compactions. Small builders make items and turns with defaults, and `outline`
 * reduces the resulting work to short strings for comparison. Times are passed in as plain numbers
 * where the result depends on them, so no test waits for a clock.
 */
import { expect, test } from 'vitest'
import type { ThreadItem } from '#shared/agent/turns.ts'
import type { ShownTurn } from '../conversation/conversation-state.ts'
import { mergeCompactionTurns } from './merge-compaction-turns.ts'
import {
  createRunningDisplay,
  hasNoAnswer,
  turnDisplay,
  turnDuration,
  type WorkEntry,
} from './turn-display.ts'

/**
 * Runs on across all tests, so no two built items share an id; the incremental display recognises
 * a growing text by its id.
 */
let count = 0
/**
 * `fields` is spread last and so overrides the defaults, including `status` and `timestamp`.
 */
const item = (type: ThreadItem['type'], fields: object = {}) =>
  ({
    id: `i${++count}`,
    turnId: 't',
    type,
    status: 'completed',
    text: 'x',
    timestamp: 0,
    ...fields,
  }) as ThreadItem
const read = (fields?: object) => item('dynamicToolCall', { tool: 'read', ...fields })
const thought = (fields?: object) => item('reasoning', fields)
const note = (fields?: object) => item('agentMessage', { phase: 'commentary', ...fields })
const answer = (fields?: object) => item('agentMessage', { phase: 'final_answer', ...fields })
const open = { status: 'inProgress' }
/**
 * Spread after the `commentary` phase that `note` sets, the explicit undefined clears it. Open
 * text without a phase is what counts as being streamed.
 */
const streamed = { ...open, phase: undefined }

/**
 * Turns share the id `t`, so a test that needs to tell two apart sets another id itself.
 */
const turn = (status: ShownTurn['status'], ...items: ThreadItem[]): ShownTurn => ({
  id: 't',
  conversationId: 'c',
  status,
  items,
})

/**
 * A group of two calls that ends in an open thought becomes `2 calls, thinking`.
 */
function outline(work: readonly WorkEntry[]) {
  return work.map((entry) => {
    if (entry.kind === 'thinking') return 'thinking'
    if (entry.kind === 'item') return entry.item.type
    return `${entry.tools.length} calls${entry.thinking ? ', thinking' : ''}`
  })
}

// The display is computed at 1000. Text stamped 1 is 999 old and still being written, while text
// stamped 0 has reached the limit of 1000 and counts as a pause. In the failed turn the retry
// moves to the end, but the two reads stay apart because a note lies between them.
test.each<[string, ShownTurn, string[], object]>([
  [
    'thoughts of a finished turn are left out, and calls stand in groups',
    turn('completed', thought(), read(), read(), note(), read(), answer()),
    ['2 calls', 'agentMessage', '1 calls'],
    { hadThinking: true, waitingAfterResponse: false },
  ],
  [
    'a running turn thinks after its calls',
    turn('inProgress', read(), read(), thought(open)),
    ['2 calls, thinking'],
    { working: true },
  ],
  ['thoughts alone are no work yet', turn('inProgress', thought(open)), [], { working: false }],
  [
    'text that is being written is no pause before a second has passed',
    turn('inProgress', read(), note({ ...streamed, timestamp: 1 })),
    ['1 calls'],
    { waitingAfterResponse: false },
  ],
  [
    'after a second it is',
    turn('inProgress', read(), note({ ...streamed, timestamp: 0 })),
    ['1 calls'],
    { waitingAfterResponse: true },
  ],
  [
    'what all attempts ended in stands below them',
    turn('failed', read(), item('retry', { status: 'failed' }), note(), read()),
    ['1 calls', 'agentMessage', '1 calls', 'retry'],
    {},
  ],
  [
    'questions and permissions that wait show as cards',
    turn('inProgress', read(), item('approvalRequest', open)),
    ['1 calls, thinking'],
    {},
  ],
])('%s', (_, shown, work, expected) => {
  const display = turnDisplay(shown, 1000)
  expect(outline(display.work)).toEqual(work)
  expect(display).toMatchObject(expected)
})

// Same items as the last row above, but the third argument suppresses the waiting mark, so the
// group loses its `thinking`.
test('nothing waits for the agent while it waits for the person', () => {
  const display = turnDisplay(turn('inProgress', read(), item('approvalRequest', open)), 1000, true)
  expect(outline(display.work)).toEqual(['1 calls'])
})

test('a text that grows is displayed like the same turn at once, also when it pauses', () => {
  // The returned function remembers the previous turn, so the call with `So` prepares the
  // comparison. At 1000 the grown text is 500 old and takes the short path; at 1500 it counts as
  // paused and is computed in full. Both must equal the plain result.
  const displayOf = createRunningDisplay()
  const text = note({ ...streamed, text: 'So', timestamp: 500 })
  for (const before of [read(), read(open)]) {
    const grown = { ...text, text: 'So far' }
    displayOf(turn('inProgress', before, text), 0, false)
    for (const now of [1000, 1500]) {
      const shown = turn('inProgress', before, grown)
      expect(displayOf(shown, now, false)).toEqual(turnDisplay(shown, now))
    }
  }
})

test('a turn lasts from its message to its answer', () => {
  // Lies after the answer at 4000 and is left out, giving 4000 - 1000 = 3000 instead of 8000. A
  // single timestamp gives 0.
  const late = item('contextCompaction', { timestamp: 9000 })
  expect(turnDuration([note({ timestamp: 1000 }), answer({ timestamp: 4000 }), late])).toBe(3000)
  expect(turnDuration([answer({ timestamp: 4000 })])).toBe(0)
})

test('context that was compacted between turns belongs to the one before, always as the same object', () => {
  const first = turn('completed', answer())
  const compaction = { ...turn('completed', item('contextCompaction')), id: 'later' }
  const [merged, ...others] = mergeCompactionTurns([first, compaction])
  expect(others).toEqual([])
  expect(merged!.items.map(({ type, turnId }) => `${type} ${turnId}`)).toEqual([
    'agentMessage t',
    'contextCompaction t',
  ])
  // `toBe` checks identity: the cache is keyed by the two turn objects, so passing the same ones
  // again must return the same merged turn.
  expect(mergeCompactionTurns([first, compaction])[0]).toBe(merged)
  // With the compaction first there is no earlier turn to take it, so it stays a turn of its own.
  expect(mergeCompactionTurns([compaction, first])).toEqual([compaction, first])
})

// Thoughts are dropped from a finished turn and the user's message isn't counted, so the first row
// has nothing to show. The last two rows are just as empty but are ruled out by their status and
// by `steering`.
test.each<[string, ShownTurn, boolean]>([
  ['thought only', turn('completed', item('userMessage'), thought()), true],
  ['answered', turn('completed', item('userMessage'), answer()), false],
  ['worked', turn('completed', item('userMessage'), read()), false],
  ['was stopped', turn('cancelled', item('userMessage')), false],
  ['has yet to be read', { ...turn('completed', item('userMessage')), steering: true }, false],
])('a turn that %s says whether it has no answer', (_what, shown, expected) => {
  expect(hasNoAnswer(shown, turnDisplay(shown))).toBe(expected)
})
