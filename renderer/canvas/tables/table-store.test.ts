import { beforeEach, expect, test, vi } from 'vitest'
import type { CanvasTable } from '#shared/canvas/canvas-table/index.ts'
import { stubLocalStorage } from '../../../tests/support/local-storage.ts'
import { ApiError } from '../../client/api-error.ts'
import { CanvasTableStore, type TableRequests } from './table-store.ts'

const DRAFTS = 'canvas-tables:game'
const MODEL = { provider: 'local', id: 'writer' }

let stored: Map<string, string>
beforeEach(() => void (stored = stubLocalStorage()))

/** A table of one row; "ab" has "a" in its first cell and "b" in its second. */
function table([left, right]: string, id = 'items'): CanvasTable {
  const columns = ['left', 'right'].map((id) => ({ id, title: id, type: 'text' as const }))
  return {
    version: 1,
    id,
    title: 'Items',
    columns,
    rows: [{ id: 'row', cells: { left: left!, right: right! } }],
  }
}

function textOf({ rows }: CanvasTable) {
  return Object.values(rows[0]!.cells).join('')
}

/** One table on a service whose revision is the cells' text. */
async function openTable() {
  const file = { cells: 'ab' }
  const detail = () => ({ table: table(file.cells), revision: file.cells })
  const listing = () => ({
    tables: [{ ...table(file.cells), revision: file.cells, source: '' }],
    tableIssues: [],
  })
  const api = {
    create: async () => ({ table: table('--', 'new'), revision: '--' }),
    get: vi.fn(async () => detail()),
    generate: vi.fn<TableRequests['generate']>(),
    save: vi.fn<TableRequests['save']>(async (_, sent) => {
      if (sent.revision !== file.cells) throw new ApiError('Changed', 409)
      file.cells = textOf(sent.table)
      return detail()
    }),
  }
  const store = new CanvasTableStore('game', api)
  await store.sync(listing())
  return { store, api, file, detail, listing, shown: () => textOf(store.sessions.get('items')!.local) }
}

test('both sides keep their cell, and undo takes back only our own', async () => {
  const { store, file, shown } = await openTable()
  store.update(table('Ab'))
  file.cells = 'aB'
  await store.flush()
  expect(file.cells).toBe('AB')
  store.history('items', 'undo')
  expect(shown()).toBe('aB')
})

test.each([
  { choice: 'local', kept: 'XY' },
  { choice: 'remote', kept: 'Zb' },
] as const)('the same cell changed twice asks, and $choice holds', async ({ choice, kept }) => {
  const { store, file, shown } = await openTable()
  store.update(table('Xb'))
  file.cells = 'Zb'
  await expect(store.flush()).rejects.toThrow('The same cells were changed elsewhere.')
  store.update(table('XY'))
  store.resolve('items', choice)
  await store.flush()
  expect([file.cells, shown(), store.sessions.get('items')!.undo]).toEqual([kept, kept, []])
})

test('a listing that shows our own save in flight opens no conflict', async () => {
  const { store, api, file, detail, listing } = await openTable()
  let syncing: Promise<void> | undefined
  api.save.mockImplementationOnce(async () => {
    file.cells = 'Xb'
    store.update(table('Yb'))
    syncing = store.sync(listing())
    await new Promise((resolve) => setTimeout(resolve)) // a sync that didn't wait would finish here
    return detail()
  })
  store.update(table('Xb'))
  await store.flush()
  await syncing
  expect([file.cells, store.sessions.get('items')!.conflict]).toEqual(['Yb', undefined])
})

test('a stored draft survives a new table and a sync pass that gives way', async () => {
  const { store, api, file, listing } = await openTable()
  store.update(table('Ab'))
  file.cells = 'aB'

  const reloaded = new CanvasTableStore('game', api)
  await reloaded.create()
  expect(stored.get(DRAFTS)).toContain('"A"')
  await Promise.all([reloaded.sync(listing()), reloaded.sync(listing())])
  await reloaded.flush()
  expect([file.cells, stored.has(DRAFTS)]).toEqual(['AB', false])
})

test('a draft that 0.1.0 left when a turn was undone is taken over', async () => {
  const { store, api, listing } = await openTable()
  store.update(table('Ab'))
  stored.set(`${DRAFTS}:version`, stored.get(DRAFTS)!)
  stored.delete(DRAFTS)
  const reopened = new CanvasTableStore('game', api)
  await reopened.sync(listing())
  expect(textOf(reopened.sessions.get('items')!.local)).toBe('Ab')
})

test('unsaved changes to a table that is gone block saving until they are discarded', async () => {
  const { store } = await openTable()
  store.update(table('Ab'))
  await store.sync({ tables: [], tableIssues: [] })
  await expect(store.flush()).rejects.toThrow('This table was removed.')
  store.discard('items')
  await store.flush()
  expect(stored.has(DRAFTS)).toBe(false)
})

test('a failed read is an issue until the next pass succeeds', async () => {
  const { store, api, file, listing, shown } = await openTable()
  file.cells = 'aB'
  api.get.mockRejectedValueOnce(new Error('No answer.'))
  await store.sync(listing())
  expect([store.readFailed, store.sessions.get('items')!.issue]).toEqual([true, 'No answer.'])
  await store.sync(listing())
  expect([store.readFailed, store.sessions.get('items')!.issue, shown()]).toEqual([false, undefined, 'aB'])
})

test('an edit that breaks the format is refused, and the history holds 100 steps', async () => {
  const { store } = await openTable()
  const { local } = store.sessions.get('items')!
  expect(() => store.update({ ...local, rows: [{ id: 'row', cells: { left: 1 } }] })).toThrow('limits')
  expect(() => store.update({ ...local, rows: [...local.rows, ...local.rows] })).toThrow('limits')
  for (let step = 0; step <= 100; step++) store.update({ ...local, title: `${step}` })
  expect(store.sessions.get('items')!.undo.map(({ title }) => title)).toEqual(
    [...Array(100).keys()].map(String),
  )
})

test.each([
  { since: 'XB', undo: [table('aB')] },
  { since: 'AB', undo: [] },
])('after a reload, undo of an AI fill takes nothing back that was typed since: $since', async (row) => {
  const { store, api, listing } = await openTable()
  store.changeGeneration('items', { instruction: 'Fill it', proposal: table('Xb') })
  await store.applyGeneration('items')
  store.update(table(row.since))
  await store.flush()
  const reloaded = new CanvasTableStore('game', api)
  await reloaded.sync(listing())
  expect(reloaded.sessions.get('items')!.undo).toEqual(row.undo)
})

test.each([
  { meanwhile: 'nothing', saved: 'XY', proposal: undefined, undo: [table('Ab')] },
  { meanwhile: 'an edit', saved: 'Ab', proposal: table('XY'), undo: [] },
  { meanwhile: 'the window closing', saved: 'Ab', proposal: table('XY'), undo: [] },
])('an AI fill with $meanwhile meanwhile, and what can be undone after a reload', async (row) => {
  const { store, api, file, listing } = await openTable()
  const closeWindow = store.show()
  api.generate.mockImplementation(async (_project, _table, { revision }) => {
    if (row.meanwhile === 'an edit') store.update(table('AB'))
    if (row.meanwhile === 'the window closing') closeWindow()
    return { status: 'complete', table: table('XY'), model: MODEL, revision }
  })
  store.update(table('Ab'))
  store.changeGeneration('items', { instruction: 'Fill it' })
  await store.generate('items', MODEL, {})
  expect([file.cells, store.generation('items')!.proposal]).toEqual([row.saved, row.proposal])

  const reloaded = new CanvasTableStore('game', api)
  await reloaded.sync(listing())
  expect(reloaded.sessions.get('items')!.undo).toEqual(row.undo)
})
