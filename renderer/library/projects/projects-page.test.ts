/*
 * Checks the filter and the selection rules on three small projects, with results written as
 * strings of ids.
 */
import { expect, test } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { filterProjects } from './filter-projects.ts'
import { toggle } from './use-project-selection.ts'

const projects = [
  { id: 'a', name: 'tram', type: 'general', updatedAt: '2026-01-02' },
  { id: 'b', name: 'Comet', type: 'web-game', updatedAt: '2026-01-03' },
  { id: 'c', name: 'Paper comet', type: 'web-game', updatedAt: '2026-01-01' },
] as ProjectRecord[]

// With no filter the newest comes first, b, a, c; by name, "Comet" and "Paper comet" precede
// "tram". The last row expects an empty result, as the general project isn't called "comet".
test.each([
  [{}, 'bac'],
  [{ sort: 'name' as const }, 'bca'],
  [{ query: ' COMET ' }, 'bc'],
  [{ projectType: 'general' as const, query: 'comet' }, ''],
])('%j shows %s', (filters, ids) => {
  expect(
    filterProjects(projects, filters)
      .map(({ id }) => id)
      .join(''),
  ).toBe(ids)
})

// Extending adds the range from the anchor in either direction, or just the pressed project when
// the anchor is no longer listed. The pressed project becomes the new anchor even when it is
// deselected.
test.each([
  { from: { ids: 'a', anchor: 'a' }, press: 'c', extend: true, ids: 'abc' },
  { from: { ids: 'ac', anchor: 'c' }, press: 'b', extend: true, ids: 'acb' },
  { from: { ids: 'a', anchor: 'gone' }, press: 'c', extend: true, ids: 'ac' },
  { from: { ids: 'ac', anchor: 'a' }, press: 'c', extend: false, ids: 'a' },
])('$press after $from selects $ids', ({ from, press, extend, ids }) => {
  const next = toggle({ ids: new Set(from.ids.split('')), anchor: from.anchor }, projects, press, extend)
  expect(next).toEqual({ ids: new Set(ids.split('')), anchor: press })
})
