/*
 * Tests how `BoardOpStore` batches, undoes, confirms, drops and resends changes, against a service
 * held in memory. `openStore` keeps the service's board and gives mocked `load`, `send` and
 * `save`; `onDisk` writes to that board and logs the event, but doesn't deliver it. A test passes
 * events to `receive` itself, and so picks their order or leaves them out. `shown` is the store's
 * view, pending changes included, and `saved` is the service's.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CanvasOpsEvent } from '#shared/canvas/api.ts'
import { createAssetCanvasDocument } from '#shared/canvas/asset-canvas.ts'
import { applyCanvasOps } from '#shared/canvas/canvas-core/ops.ts'
import type { CanvasBoardFile } from '#shared/canvas/schemas/asset-canvas-schema.ts'
import type { CanvasOp } from '#shared/canvas/schemas/canvas-ops-schema.ts'
import { ApiError } from '../../client/api-error.ts'
import { BoardOpStore, type StoredBoard } from './board-op-store.ts'

// Fake timers let a test stop just before and just at the store's delays.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const add = (id: string): CanvasOp => ({
  op: 'add-node',
  node: { id, type: 'text', position: { x: 0, y: 0 }, data: { text: '', instruction: '' } },
})
const write = (id: string, text: string): CanvasOp => ({ op: 'update-node', id, patch: { data: { text } } })
const remove = (id: string): CanvasOp => ({ op: 'remove-node', id })
const textsOf = ({ nodes }: CanvasBoardFile) =>
  Object.fromEntries(nodes.map(({ id, data }) => [id, 'text' in data && data.text]))
const TYPING = { coalesceKey: 'type:a' }

/** A store on a board with the nodes "a" and "b". As in the service, a revision follows from the content. */
async function openStore() {
  const { editorLayout: _layout, ...empty } = createAssetCanvasDocument()
  let board = applyCanvasOps<CanvasBoardFile>({ ...empty, id: 'main' }, [add('a'), add('b')]).board
  // With the content as revision, undoing a change also restores the earlier revision, which the
  // late-event test relies on.
  const stored = () => ({ board, revision: JSON.stringify(board) })
  const events: CanvasOpsEvent[] = []
  // Stands for any write that reaches the service. Those of others carry no `batch`.
  function onDisk(ops: CanvasOp[], batch?: string) {
    const from = stored().revision
    board = applyCanvasOps(board, ops).board
    events.push({ boardId: 'main', from, revision: stored().revision, ops, batch })
    return events.at(-1)!
  }
  const adapter = {
    load: vi.fn(async (known?: string) => (known === stored().revision ? undefined : stored())),
    send: vi.fn(async (ops: CanvasOp[], batch: string) => onDisk(ops, batch)),
    save: vi.fn(async (next: StoredBoard) => {
      // A save built on an outdated revision is refused, which the store answers by loading and
      // trying again.
      if (next.revision !== stored().revision) throw new ApiError('The board changed.', 409)
      board = next.board
      return stored()
    }),
  }
  const reports: string[] = []
  const store = await BoardOpStore.open(adapter, (message) => reports.push(message))
  // Forgets the load made by `open`, so tests count from zero.
  adapter.load.mockClear()
  return {
    store,
    adapter,
    events,
    reports,
    onDisk,
    shown: () => textsOf(store.state.board),
    saved: () => textsOf(board),
  }
}

test('long typing is one patch, sent after a pause, and one undo step', async () => {
  const { store, adapter, saved } = await openStore()
  for (let length = 1; length <= 600; length++) store.apply([write('a', 'x'.repeat(length))], TYPING)
  // Each change restarts the 400 ms timer, so after 399 ms nothing has left, and 1 ms more sends
  // the folded batch.
  await vi.advanceTimersByTimeAsync(399)
  expect(adapter.send).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(adapter.send.mock.calls.map(([ops]) => ops)).toEqual([[write('a', 'x'.repeat(600))]])

  store.undo()
  await store.flush()
  expect(saved()).toEqual({ a: '', b: '' })
  expect(store.state).toMatchObject({ canUndo: false, canRedo: true })
})

test('undo reaches back 200 changes, and leaves those of others alone', async () => {
  const { store, onDisk, shown } = await openStore()
  // These have no `coalesceKey`, so each is its own undo step. The 201st pushes out the first,
  // whose inverse held the empty text, and undoing ends at `1`.
  for (let step = 1; step <= 201; step++) store.apply([write('a', `${step}`)])
  store.receive(onDisk([write('b', 'theirs')]))
  while (store.state.canUndo) store.undo()
  expect(shown()).toEqual({ a: '1', b: 'theirs' })
  store.redo()
  expect(shown()).toEqual({ a: '2', b: 'theirs' })
})

test('the late event of an own batch is ignored, even after an undo brought its revision back', async () => {
  const { store, adapter, events, shown } = await openStore()
  store.apply([write('a', 'mine')])
  store.undo()
  await store.flush()
  // Its `from` is the confirmed revision again after the undo. What stops it from writing `mine`
  // once more is the batch id, which starts with the store's client id but is no longer pending.
  store.receive(events[0]!)
  expect(shown()).toEqual({ a: '', b: '' })
  expect(adapter.load).not.toHaveBeenCalled()
})

test.each([
  { learnsBy: 'events', loads: 0 },
  { learnsBy: 'an event out of order', loads: 1 },
  { learnsBy: 'the fallback', loads: 1 },
])('a write that came in between is learned by $learnsBy', async ({ learnsBy, loads }) => {
  const { store, adapter, events, onDisk, shown } = await openStore()
  // The store doesn't hear of this write yet, so the answer to its own batch has a `from` that
  // differs from the confirmed revision, and the batch stays pending as `sent`.
  onDisk([write('b', 'theirs')])
  store.apply([add('c')])
  await store.flush()
  if (learnsBy === 'events') store.receive(events[0]!)
  if (learnsBy !== 'the fallback') store.receive(events[1]!)
  await vi.advanceTimersByTimeAsync(2000)
  expect(shown()).toEqual({ a: '', b: 'theirs', c: '' })
  expect(adapter.load).toHaveBeenCalledTimes(loads)
})

test('a waiting change and its undo step are dropped, with a message, when their node was removed', async () => {
  const { store, adapter, reports, onDisk, shown } = await openStore()
  store.apply([write('a', 'mine')], TYPING)
  store.receive(onDisk([remove('a')]))
  // The inverse also needs node `a`, so this fails and gives the second message; the entry goes to
  // neither list.
  store.undo()
  // This resolves, since the loss came before the flush began.
  await store.flush()
  expect(shown()).toEqual({ b: '' })
  expect(reports).toEqual(['The board has no node a', 'The board has no node a'])
  expect(store.state).toMatchObject({ canUndo: false, canRedo: false })
  expect(adapter.send).not.toHaveBeenCalled()
})

test('a refused batch is dropped and fails the flush; the next one is still sent', async () => {
  const { store, adapter, reports, shown, saved } = await openStore()
  adapter.send.mockRejectedValueOnce(new ApiError('Refused.', 400))
  store.apply([write('a', 'refused')])
  store.apply([write('b', 'kept')])
  await expect(store.flush()).rejects.toThrow('Refused.')
  expect([shown(), saved(), reports]).toEqual([{ a: '', b: 'kept' }, { a: '', b: 'kept' }, ['Refused.']])
})

// None of these failures counts as a refusal, so the batch is kept. `sends` is 1 where the service
// had applied it: the reload finds the operations in effect, and they aren't sent again.
test.each([
  { landed: false, failure: new Error('Timed out.'), sends: 2 },
  { landed: false, failure: new ApiError('Restarting.', 503), sends: 2 },
  { landed: false, failure: new ApiError('"Dig" is running.', 409, { code: 'plugin_working' }), sends: 2 },
  { landed: true, failure: new Error('Timed out.'), sends: 1 },
])(
  'an unanswered batch is kept and applied once ($failure.message, landed: $landed)',
  async ({ landed, failure, sends }) => {
    const { store, adapter, reports, onDisk, shown, saved } = await openStore()
    adapter.send.mockImplementationOnce(async (ops) => {
      onDisk([write('b', 'theirs'), ...(landed ? ops : [])])
      throw failure
    })
    store.apply([add('c')])
    await expect(store.flush()).rejects.toBe(failure)
    expect(store.state.sendError).toBe(failure.message)
    expect(shown()).toHaveProperty('c')

    await vi.advanceTimersByTimeAsync(2000)
    expect(saved()).toEqual({ a: '', b: 'theirs', c: '' })
    expect([shown(), store.state.sendError, reports]).toEqual([saved(), undefined, []])
    expect(adapter.send).toHaveBeenCalledTimes(sends)
  },
)

test('more than 500 operations are saved as a whole board, on top of what others wrote', async () => {
  const { store, adapter, onDisk, shown, saved } = await openStore()
  // The first save meets a conflict. The second attempt loads `theirs` and applies the 501
  // operations to it, giving 503 nodes with `a` and `b`.
  adapter.save.mockImplementationOnce(async () => {
    onDisk([write('b', 'theirs')])
    throw new ApiError('The board changed.', 409)
  })
  store.apply(Array.from({ length: 501 }, (_, at) => add(`n${at}`)))
  await store.flush()
  expect(Object.keys(saved())).toHaveLength(503)
  store.undo()
  await store.flush()
  expect([shown(), saved()]).toEqual([
    { a: '', b: 'theirs' },
    { a: '', b: 'theirs' },
  ])
  expect(adapter.send).not.toHaveBeenCalled()
})
