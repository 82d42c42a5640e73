import { expect, test, vi } from 'vitest'
import { dockGrid, isStacked, shownAreas } from './dock-grid.ts'
import type { PanelLayout } from './panel-layout.ts'
import { DockToolbarScope } from './toolbar-scope.ts'

const all = ['chat', 'game', 'design', 'code', 'assets']
const layout: PanelLayout = {
  left: { panels: ['chat'], active: 'chat', size: 380 },
  center: { panels: ['game', 'design', 'code'], active: 'game', size: 0 },
  right: { panels: ['assets'], active: 'assets', size: 280 },
  bottom: { panels: [], size: 240 },
}
const shown = (...panels: string[]) => shownAreas(layout, new Set(panels))

test.each([
  { panels: ['chat', 'game', 'assets'], widths: [655, 656] },
  { panels: ['chat', 'game'], widths: [487, 488] },
  { panels: ['game'], widths: [319, 320] },
])('$panels are stacked below $widths.1 px', ({ panels, widths }) => {
  expect(widths.map((width) => isStacked(shown(...panels), width))).toEqual([true, false])
  expect(isStacked(shown(...panels), undefined)).toBe(false)
})

test('a narrow column is drawn wider and keeps its size; the bottom lies under the center', () => {
  const narrow = { ...layout, left: { ...layout.left, size: 100 }, bottom: { panels: ['code'], size: 240 } }
  expect(dockGrid(narrow, shownAreas(narrow, new Set(all)), undefined, false)).toEqual({
    gridTemplateAreas: '"left center right" "left bottom right"',
    gridTemplateColumns:
      'minmax(160px, var(--drag-left, 160px)) minmax(320px, 1fr) minmax(160px, var(--drag-right, 280px))',
    gridTemplateRows: 'minmax(160px, 1fr) minmax(120px, var(--drag-bottom, 240px))',
  })
})

test('toolbar items fold by priority, the latest first, and come back in the reverse order', () => {
  const scope = new DockToolbarScope()
  const items = { pick: 0, ask: 0, playtest: 2, reload: 3 }
  for (const [id, priority] of Object.entries(items)) scope.register(id, priority, [{ label: id }])
  const folded = () => Object.keys(items).filter((id) => scope.isFolded(id))

  scope.fit(100, 30)
  expect(folded()).toEqual(['ask'])
  scope.fit(100, 12)
  scope.fit(100, 5)
  expect(folded()).toEqual(['pick', 'ask', 'playtest'])
  expect(scope.foldedEntries()).toEqual([
    { label: 'pick' },
    'separator',
    { label: 'ask' },
    'separator',
    { label: 'playtest' },
  ])
  scope.fit(104, 0)
  expect(folded()).toHaveLength(3)
  scope.fit(105, 0)
  scope.fit(112, 0)
  expect(folded()).toEqual(['ask'])

  const heard = vi.fn()
  scope.subscribe(heard)
  scope.remove('pick')
  scope.register('ask', 0, [])
  expect([folded(), scope.foldedEntries(), heard.mock.calls.length]).toEqual([['ask'], [], 2])
})
