import { expect, test } from 'vitest'
import type { Asset } from './asset.ts'
import { sortAssets } from './sort-assets.ts'

const ASSETS: Asset[] = [
  { path: 'z/hero10.png', size: 1, modifiedAt: '2024-01-02' },
  { path: 'undated-b.png', size: 3 },
  { path: 'z/Hero2.png', size: 3, createdAt: '2024-01-01', modifiedAt: '2024-01-09' },
  { path: 'undated-a.png', size: 2, modifiedAt: 'never' },
].map((asset) => ({ ...asset, projectId: 'p', mediaType: 'image' }))

test.each([
  ['newest', 'z/hero10 z/Hero2 undated-a undated-b'],
  ['oldest', 'z/Hero2 z/hero10 undated-a undated-b'],
  ['largest', 'undated-b z/Hero2 undated-a z/hero10'],
  ['smallest', 'z/hero10 undated-a undated-b z/Hero2'],
  ['name', 'z/Hero2 z/hero10 undated-a undated-b'],
] as const)('%s: %s', (order, names) => {
  expect(sortAssets(ASSETS, order).map(({ path }) => path.slice(0, -4))).toEqual(names.split(' '))
})
