/*
 * Checks the three-way merges of boards, documents and tables, each given a base and two edits of
 * it. In the tables of cases, a row without `merged` expects undefined, which is how a merge
 * reports a conflict or a result that breaks a rule. Some ids are names that plain objects treat
 * specially, so the merges must look up ids and cells without falling back on inherited members.
 */
import { expect, test } from 'vitest'
import { board, edge, libraryRef, node, nodeRef } from '../../../tests/support/canvas/canvas-boards.ts'
import type { CanvasTable, CanvasTableColumn, CanvasTableRow } from '../schemas/canvas-table-schema.ts'
import { mergeCanvasDocument } from './board-merge.ts'
import { mergeCanvasDocumentContent, mergeCanvasLines } from './document-merge.ts'
import { mergeCanvasTable } from './table-merge.ts'

/**
 * As a key assigned on a plain object, `__proto__` would set the prototype instead of adding an
 * entry.
 */
const a = (data = {}, envelope = {}) => node('__proto__', 'image', data, envelope)
const sized = (resolution: string, aspectRatio: string) => a({ params: { resolution, aspectRatio } })
const moved = { position: { x: 9, y: 9 } }
const [g, x, y] = [node('g', 'group'), node('x', 'text'), node('y', 'text')]

// Removals are not symmetric: local's stands even against a remote change, while a remote removal
// of a node that local changed is a conflict, as no `settle` is passed. Position and parent count
// as one value, so a move and a new parent clash. In the last case each node merges, but the
// child's group is gone and the final board check refuses the result.
test.each([
  {
    name: 'different fields',
    local: [g, a({}, moved)],
    remote: [g, a({ prompt: 'P' })],
    merged: [g, a({ prompt: 'P' }, moved)],
  },
  {
    name: 'different settings',
    local: [sized('2K', '1:1')],
    remote: [sized('1K', '3:2')],
    merged: [sized('2K', '3:2')],
  },
  { name: 'additions', local: [x, a()], remote: [y, x, a()], merged: [x, a(), y] },
  { name: 'a local removal of a changed node', local: [g], remote: [g, a({}, moved)], merged: [g] },
  { name: 'a remote removal of a changed node', local: [g, a({}, moved)], remote: [g] },
  { name: 'the same setting', local: [sized('2K', '1:1')], remote: [sized('4K', '1:1')] },
  { name: 'a move and a new parent', local: [g, a({}, moved)], remote: [g, a({}, { parentId: 'g' })] },
  { name: 'one list', local: [a({ images: [libraryRef('1')] })], remote: [a({ images: [libraryRef('2')] })] },
  { name: 'a removed parent', local: [a()], remote: [g, a({}, { parentId: 'g' })] },
])('board: $name', ({ local, remote, merged }) => {
  expect(mergeCanvasDocument(board([g, a()]), board(local), board(remote))).toStrictEqual(
    merged && board(merged),
  )
})

test("board: what points at a removed node goes with it, and the view stays local's", () => {
  // Remote adds this reader while local removes both nodes it points at. Only the library
  // reference can stay, and the edge from `x` goes too.
  const reader = node('r', 'image', {
    images: [nodeRef('__proto__'), libraryRef('l')],
    promptSource: nodeRef('x'),
  })
  const local = board([])
  const remote = board([a(), x, reader], [edge('e', 'x', 'r')])
  local.editorLayout.viewport.zoom = 2
  remote.editorLayout.viewport.zoom = 3
  const expected = board([node('r', 'image', { images: [libraryRef('l')] })])
  expected.editorLayout.viewport.zoom = 2
  expect(mergeCanvasDocument(board([a(), x]), local, remote)).toStrictEqual(expected)
})

test('document: title and lines merge apart', () => {
  // Lines are split at `\n`, so each `\r` stays part of its line and comes back unchanged. The
  // kept `b` line between the two changes lets them join.
  const base = { id: 'd', title: 'Old', markdown: 'a\r\nb\r\nc' }
  const local = { id: 'd', title: 'New', markdown: 'A\r\nb\r\nc' }
  const remote = { ...base, markdown: 'a\r\nb\r\nC' }
  expect(mergeCanvasDocumentContent(base, local, remote)).toEqual({ ...local, markdown: 'A\r\nb\r\nC' })
  expect(mergeCanvasDocumentContent(base, local, { ...base, title: 'Other' })).toBeUndefined()
  expect(mergeCanvasDocumentContent(base, local, { ...base, id: 'e' })).toBeUndefined()
})

test('document: a changed middle above the cell limit is a conflict', () => {
  // The matching end is trimmed before the table is built, which leaves only the repeated lines:
  // 2000 × 2000 is exactly the limit of 4,000,000 cells and passes, while 2001 × 2001 is 4,004,001
  // and does not.
  const text = (word: string, lines: number, last: string) => `${`${word}\n`.repeat(lines)}kept\n${last}`
  const merge = (lines: number) =>
    mergeCanvasLines(text('a', lines, 'x'), text('b', lines, 'x'), text('a', lines, 'y'))
  expect([merge(2000), merge(2001)]).toEqual([text('b', 2000, 'y'), undefined])
})

const column = (id: string, change = {}): CanvasTableColumn => ({ id, title: id, type: 'text', ...change })
const row = (id: string, cells = {}): CanvasTableRow => ({ id, cells })
/**
 * Every plain object inherits `constructor`, so an empty cell of this column must not be read as
 * that function.
 */
const [p, q, r1, r2] = [column('p'), column('constructor'), row('1'), row('2')]
const table = (rows = [r1, r2], columns = [p, q]): CanvasTable => ({
  version: 1,
  id: 't',
  title: '',
  columns,
  rows,
})

// Rows 1 and 2 with no cells are the base. In the first case only remote reorders the rows, so its
// order holds while the cells join. In the last, remote's text merges without a clash, but the
// finished table fails its check because local made the column numeric.
test.each([
  {
    name: 'two cells of a row',
    local: table([row('1', { p: 'a' }), r2]),
    remote: table([r2, row('1', { constructor: 'b' })]),
    merged: table([r2, row('1', { p: 'a', constructor: 'b' })]),
  },
  {
    name: 'title and width of a column',
    local: table([], [column('p', { title: 'P' })]),
    remote: table([], [column('p', { width: 90 }), q]),
    merged: table([], [column('p', { title: 'P', width: 90 })]),
  },
  {
    name: 'new rows',
    local: table([r1, row('a'), r2, row('b')]),
    remote: table([r1, row('c'), r2, row('d')]),
    merged: table([r1, row('a'), row('c'), r2, row('b'), row('d')]),
  },
  { name: 'one cell', local: table([row('1', { p: 'a' })]), remote: table([row('1', { p: 'b' })]) },
  { name: 'a removed row that was edited', local: table([r2]), remote: table([row('1', { p: 'b' }), r2]) },
  {
    name: 'a removed column that was written into',
    local: table([r1], [q]),
    remote: table([row('1', { p: 'b' })]),
  },
  {
    name: 'text in a new number column',
    local: table([r1], [column('p', { type: 'number' })]),
    remote: table([row('1', { p: 'b' })]),
  },
])('table: $name', ({ local, remote, merged }) => {
  expect(mergeCanvasTable(table(), local, remote)).toEqual(merged)
})
