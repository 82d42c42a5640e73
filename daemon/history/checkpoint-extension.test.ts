import { expect, test, vi } from 'vitest'
import {
  CHECKPOINT_ENTRY,
  CHECKPOINT_RESTORED_ENTRY,
  CHECKPOINT_UNDONE_ENTRY,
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

test('a turn of which files are asked about begins with the first attempt at its message', () => {
  const end = (id: string, before: string) => ({
    ...turnEnd(id, D),
    data: { version: 1, checkpoint: id, commit: D, before, asked: ['a'], files: 1 },
  })
  const branch = [checkpoint('1', A), end('1', C), checkpoint('2', B), message('m'), end('2', C)]
  expect(turnRange(branch, '2')).toEqual({ before: C, after: D, asked: ['a'], start: A })
})

const undone = (checkpoint: string, path: string): SessionEntry => ({
  id: `undo of ${checkpoint}`,
  type: 'custom',
  customType: CHECKPOINT_UNDONE_ENTRY,
  data: { version: 1, checkpoint, previous: C, kept: 0, reapply: { [path]: C } },
})
const restored = (checkpoint: string): SessionEntry => ({
  id: `restore of ${checkpoint}`,
  type: 'custom',
  customType: CHECKPOINT_RESTORED_ENTRY,
  data: { version: 1, checkpoint, undo: C },
})

test.each([
  {
    name: 'ends at the next snapshot that exists, else at the closing one',
    branch: [
      checkpoint('1', A),
      message('m'),
      checkpoint('2'),
      message('n'),
      checkpoint('3', B),
      message('o'),
    ],
    expected: [[{ before: A, after: B }], [{ before: B, after: D }]],
  },
  {
    name: 'gets no second end',
    branch: [checkpoint('1', A), message('m'), turnEnd('1', C), checkpoint('2', B), message('n')],
    expected: [[{ before: B, after: D }]],
  },
  {
    name: 'covers the one whose message an edit has replaced, but for what was undone',
    branch: [checkpoint('1', A), turnEnd('1', C), undone('1', 'a.js'), checkpoint('2', B), message('n')],
    expected: [
      [
        { before: B, after: D },
        { before: A, after: C, undone: ['a.js'] },
      ],
    ],
  },
  {
    name: 'leaves out what a restore took back',
    branch: [checkpoint('1', A), turnEnd('1', C), restored('1'), checkpoint('2', B), message('n')],
    expected: [[{ before: B, after: D }]],
  },
])('a turn without an end $name', async ({ branch, expected }) => {
  const changed = vi.fn<Parameters<typeof missingTurnEnds>[2]>(async () => ({ files: 1 }))
  await missingTurnEnds(branch, D, changed)
  expect(changed.mock.calls.map((call) => call.filter(Boolean))).toEqual(expected)
})
