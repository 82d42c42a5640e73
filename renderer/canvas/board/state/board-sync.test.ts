import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CanvasBoardDetail } from '#shared/canvas/api.ts'
import { createAssetCanvasDocument } from '#shared/canvas/asset-canvas.ts'
import { canvasNodeLayouts } from '#shared/canvas/canvas-node-layout.ts'
import { ApiError } from '../../../client/api-error.ts'
import { putBoard } from '../../client/canvas-requests.ts'
import type { Board } from './board-content.ts'
import { BoardPersistence } from './board-persistence.ts'
import { BoardSync, type SyncState } from './board-sync.ts'

const disk = vi.hoisted(() => ({}) as CanvasBoardDetail)
vi.mock(import('../../client/canvas-requests.ts'), async (load) => ({
  ...(await load()),
  getBoard: async () => structuredClone(disk),
  putBoard: vi.fn(),
}))

const DRAFT_KEY = 'canvas-board:project:main'
const stored = new Map<string, string>()

beforeEach(() => {
  vi.useFakeTimers()
  stored.clear()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key),
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  })
  vi.mocked(putBoard)
    .mockReset()
    .mockImplementation((_, detail) => save(detail))
  writeDisk(boardOf('', ''))
})
afterEach(() => void vi.useRealTimers())

function boardOf(...texts: string[]): Board {
  const empty = createAssetCanvasDocument()
  const nodes = texts.map((text, at) => ({
    id: `n${at}`,
    type: 'text' as const,
    position: { x: 0, y: 0 },
    data: { text, instruction: '' },
  }))
  return { ...empty, nodes, editorLayout: { ...empty.editorLayout, nodes: canvasNodeLayouts(nodes) } }
}

const textsOf = ({ nodes }: Board) => nodes.map(({ data }) => (data as { text: string }).text)

function writeDisk(board: Board) {
  return Object.assign(disk, { board: { ...board, id: 'main' }, revision: crypto.randomUUID() })
}

async function save({ board, revision }: CanvasBoardDetail) {
  if (revision !== disk.revision) throw new ApiError('The board changed.', 409)
  return structuredClone(writeDisk(board))
}

async function openEditor() {
  const state: SyncState = { conflicted: false, resolving: false, syncFailed: false }
  const storage = new BoardPersistence({
    projectId: 'project',
    boardId: 'main',
    onConflict: () => (state.conflicted = true),
    flushContent: async () => {},
  })
  let board = await storage.load()
  const set = (change: object) => void Object.assign(state, change)
  const show = (next: Board) => void (board = next)
  const sync = new BoardSync({ state, set, board: () => board, takeIn: show, mergeIn: show }, storage)
  const type = (text: string, at = 0) => {
    board = boardOf(...textsOf(board).with(at, text))
    sync.changed()
  }
  return { sync, state, type }
}

test('what is stored in the end is the board as it stands, also after an undo to a board that was asked for before', async () => {
  const { sync, type } = await openEditor()
  type('B')
  const asked = sync.flush()
  type('C')
  await asked
  type('B')
  await Promise.all([sync.flush(), sync.flush()])
  expect(textsOf(disk.board)).toEqual(['B', ''])
  expect(putBoard).toHaveBeenCalledTimes(2)
  expect(stored.size).toBe(0)
})

test('another’s change survives a save that fails after merging it, and the save on leaving', async () => {
  const { sync, type } = await openEditor()
  type('mine')
  writeDisk(boardOf('', 'theirs'))
  vi.mocked(putBoard)
    .mockImplementationOnce((_, detail) => save(detail))
    .mockRejectedValueOnce(new Error('No answer'))
  await expect(sync.flush()).rejects.toThrow('No answer')

  const saving = sync.flush()
  type('mine, longer')
  sync.leave()
  await saving
  await vi.runAllTimersAsync()
  expect(textsOf(disk.board)).toEqual(['mine, longer', 'theirs'])
})

test('a save that landed without an answer is no conflict, even after more saves have failed and the page was reloaded', async () => {
  const { sync, type } = await openEditor()
  vi.mocked(putBoard)
    .mockImplementationOnce((_, detail) => save(detail).then(() => Promise.reject(new Error('No answer'))))
    .mockRejectedValueOnce(new Error('No answer'))
  for (const text of ['The', 'The fox']) {
    type(text)
    await expect(sync.flush()).rejects.toThrow('No answer')
  }
  await (await openEditor()).sync.flush()
  expect(textsOf(disk.board)).toEqual(['The fox', ''])
})

test('a board that keeps changing is given up after three attempts, and stays a draft', async () => {
  const { sync, type } = await openEditor()
  vi.mocked(putBoard).mockRejectedValue(new ApiError('The board changed.', 409))
  type('mine')
  await expect(sync.flush()).rejects.toThrow('The board keeps changing. Try saving again.')
  expect(putBoard).toHaveBeenCalledTimes(3)
  expect(stored.get(DRAFT_KEY)).toContain('mine')
})

test('steady typing is in the draft within a second, and another window with nothing unsaved leaves it there', async () => {
  const [typing, idle] = [await openEditor(), await openEditor()]
  for (const text of ['a', 'ab', 'abc', 'abcd']) {
    typing.type(text)
    await vi.advanceTimersByTimeAsync(250)
  }
  await idle.sync.flush()
  expect(putBoard).not.toHaveBeenCalled()
  expect(stored.get(DRAFT_KEY)).toContain('abc')
})

test.each([
  { at: 1, saved: ['newer', 'older'], setAside: 0 },
  { at: 0, saved: ['newer', ''], setAside: 1 },
])('two windows closed with unsaved edits both keep them: $saved', async ({ at, saved, setAside }) => {
  const [one, other] = [await openEditor(), await openEditor()]
  one.type('older', at)
  one.sync.keepDraft()
  other.type('newer')
  other.sync.keepDraft()
  vi.clearAllTimers()

  await (await openEditor()).sync.flush()
  expect(textsOf(disk.board)).toEqual(saved)
  expect([...stored.values()]).toEqual(Array(setAside).fill(expect.stringContaining('older')))
})
