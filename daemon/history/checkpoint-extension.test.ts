import { expect, test, vi } from 'vitest'
import {
  CHECKPOINT_ENTRY,
  missingTurnEnds,
  parseStoredCheckpoint,
  parseStoredCheckpointUndone,
  parseStoredTurnEnd,
  recordCheckpoint,
  type SessionEntry,
  TURN_END_ENTRY,
  turnRange,
} from './checkpoint-extension.ts'

const [A, B, C, D] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(40)) as [string, string, string, string]

test.each([
  { read: parseStoredCheckpoint, data: { version: 1, commit: A }, expected: { version: 1, commit: A } },
  { read: parseStoredCheckpoint, data: { version: 1 }, expected: undefined },
  { read: parseStoredCheckpoint, data: { version: 2, commit: A }, expected: undefined },
  { read: parseStoredCheckpoint, data: { version: 1, commit: A.toUpperCase() }, expected: undefined },
  {
    read: parseStoredTurnEnd,
    data: { version: 1, checkpoint: 'x', commit: A, files: 2, items: [{ path: 'a', kind: 'added' }] },
    expected: { version: 1, checkpoint: 'x', commit: A, files: 2 },
  },
  {
    read: parseStoredTurnEnd,
    data: {
      version: 1,
      checkpoint: 'x',
      commit: A,
      asked: ['a'],
      files: 1,
      items: [{ path: 'a', kind: 'moved' }],
    },
    expected: { version: 1, checkpoint: 'x', commit: A, asked: ['a'], files: 1 },
  },
  {
    read: parseStoredTurnEnd,
    data: { version: 1, checkpoint: 'x', commit: A, files: 0.5 },
    expected: undefined,
  },
  {
    read: parseStoredCheckpointUndone,
    data: { version: 1, checkpoint: 'x', previous: A, kept: 0, reapply: {} },
    expected: { version: 1, checkpoint: 'x', previous: A, kept: 0, reapply: {} },
  },
  {
    read: parseStoredCheckpointUndone,
    data: { version: 1, checkpoint: 'x', previous: A, kept: 0, reapply: null },
    expected: undefined,
  },
  {
    read: parseStoredCheckpointUndone,
    data: { version: 1, checkpoint: 'x', previous: A, kept: 0, reapply: { a: 'b' } },
    expected: undefined,
  },
])('$read.name of $data', ({ read, data, expected }) => {
  expect(read(data)).toEqual(expected)
})

test('a failed snapshot is recorded, told and thrown', async () => {
  const append = vi.fn()
  const onFailure = vi.fn()
  const cause = new Error('disk full')
  await expect(recordCheckpoint(append, () => Promise.reject(cause), onFailure)).rejects.toBe(cause)
  expect(append.mock.calls).toEqual([[{ version: 1 }]])
  expect(onFailure).toHaveBeenCalledWith(cause)
})

const checkpoint = (id: string, commit?: string): SessionEntry => ({
  id,
  type: 'custom',
  customType: CHECKPOINT_ENTRY,
  data: { version: 1, commit },
})
const turnEnd = (checkpoint: string, commit: string): SessionEntry => ({
  id: `end of ${checkpoint}`,
  type: 'custom',
  customType: TURN_END_ENTRY,
  data: { version: 1, checkpoint, commit, files: 0 },
})
const message = (id: string): SessionEntry => ({ id, type: 'message', message: { role: 'user' } })

test("a turn's range is found by the end that names it", () => {
  const branch = [checkpoint('1', A), message('m'), checkpoint('2', B), turnEnd('2', D), turnEnd('1', C)]
  expect(turnRange(branch, '1')).toEqual({ before: A, after: C })
  expect(turnRange([checkpoint('1'), turnEnd('1', C)], '1')).toBeUndefined()
  expect(turnRange(branch, 'm')).toBeUndefined()
})

test.each([
  { name: 'the last', branch: [checkpoint('run', A), message('m')], expected: { run: D } },
  {
    name: 'each before it, at the next message',
    branch: [checkpoint('old', B), checkpoint('run', A), message('m'), checkpoint('2', C), message('n')],
    expected: { run: C, 2: D },
  },
  {
    name: 'none that has its end, or no snapshot',
    branch: [checkpoint('run', A), message('m'), turnEnd('run', C), checkpoint('2'), checkpoint('3', B)],
    expected: { 3: D },
  },
  { name: 'none of a run that was taken back', branch: [checkpoint('1', A), message('m')], expected: {} },
])('of the turns that a crash cut off, $name gets an end', async ({ branch, expected }) => {
  const ends = await missingTurnEnds(branch, { begun: 'run', closing: D }, async () => ({ files: 1 }))
  expect(Object.fromEntries(ends.map((end) => [end.checkpoint, end.commit]))).toEqual(expected)
})
