import { expect, test, vi } from 'vitest'
import { AssetSourceCache } from './asset-source-cache.ts'

const BROWSE = { projectId: 'p', source: 'a/b:c', query: '' }

function setUp() {
  const search = vi.fn(async () => ({ items: [], next: 'more' }))
  return { search, cache: new AssetSourceCache(search) }
}

test.each([
  { query: '', seconds: undefined, after: 590, cached: true },
  { query: '', seconds: undefined, after: 600, cached: false },
  { query: '', seconds: 0, after: 0, cached: false },
  { query: 'hero', seconds: 60, after: 0, cached: false },
])(
  '"$query" kept for $seconds s is cached after $after s: $cached',
  async ({ query, seconds, after, cached }) => {
    const { cache, search } = setUp()
    const request = { ...BROWSE, query }
    await Promise.all([cache.fetch(request, seconds), cache.fetch(request, seconds)])
    expect(search).toHaveBeenCalledOnce()
    expect(cache.read(request, Date.now() + after * 1000) !== undefined).toBe(cached)
  },
)

test('the least recently used of 21 pages is dropped', async () => {
  const { cache } = setUp()
  const page = (at: number) => ({ ...BROWSE, collection: String(at) })
  for (let at = 0; at < 20; at++) await cache.fetch(page(at))
  cache.read(page(0))
  await cache.fetch(page(20))
  expect([0, 1, 2, 20].map((at) => cache.read(page(at)) !== undefined)).toEqual([true, false, true, true])
})

test('a source that is no longer listed leaves nothing, even from a search in flight', async () => {
  const { cache } = setUp()
  cache.choose('p', BROWSE.source, 'image')
  cache.choose('other', BROWSE.source, 'audio')
  const search = cache.fetch(BROWSE)
  cache.prune('p', new Set())
  await search
  expect(cache.read(BROWSE)).toBeUndefined()
  expect([cache.choice('p', BROWSE.source), cache.choice('other', BROWSE.source)]).toEqual([
    undefined,
    'audio',
  ])
})
