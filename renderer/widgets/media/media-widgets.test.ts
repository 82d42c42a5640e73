import { expect, onTestFinished, test, vi } from 'vitest'
import type { CloudConnectionState, CloudQuota } from '#shared/media/model3d/cloud-models.ts'
import type { Asset } from './assets/asset.ts'
import { filterAssets, type AssetFilters } from './assets/filter-assets.ts'
import { cloudQuotaText } from './cloud-quota-view.tsx'
import { queueModelLoad } from './models3d/model-load-queue.ts'
import { ThumbnailReader } from './thumbnail-reader.tsx'
import { clampTrim, formatTrimTime, isWholeVideo, moveEdge, trimmedVideoFile } from './video-trim/trim.ts'

test('one model loads at a time, one that plays by itself goes first, and none holds up the others for ever', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const started: string[] = []
  const load = (name: string, priority?: boolean) => queueModelLoad(() => started.push(name), priority)
  const [a, b] = [load('a'), load('b')]
  load('c')
  load('d', true)
  b() // it never started, so it frees nothing
  expect(started).toEqual(['a'])
  a()
  a()
  expect(started).toEqual(['a', 'd'])
  vi.advanceTimersByTime(20_000)
  expect(started).toEqual(['a', 'd', 'c'])
})

test('a reader reads four pictures at a time and keeps the small ones', async () => {
  const reader = new ThumbnailReader()
  const { signal } = new AbortController()
  const slow = Array.from({ length: 4 }, () => Promise.withResolvers<Blob>())
  const reads = slow.map(({ promise }, at) => reader.read(`slow ${at}`, signal, () => promise))
  const load = vi.fn(async () => new Blob(['x']))
  const leaving = new AbortController()
  const left = reader.read('left', leaving.signal, load)
  const fifth = reader.read('fifth', signal, load)
  leaving.abort(new Error('Gone'))
  await expect(left).rejects.toThrow('Gone')
  expect(load).not.toHaveBeenCalled()
  slow[0]!.reject(new Error('No'))
  await expect(reads[0]).rejects.toThrow('No')
  await fifth
  expect(load).toHaveBeenCalledTimes(1)
  slow.slice(1).forEach(({ resolve }) => resolve(new Blob()))
  await Promise.all(reads.slice(1))

  const isKept = async (key: string) => {
    const again = vi.fn(async () => new Blob(['y']))
    await reader.read(key, signal, again)
    return again.mock.calls.length === 0
  }
  const readSize = (key: string, size: number) =>
    reader.read(key, signal, async () => new Blob([new Uint8Array(size)]))
  await readSize('largest', 262_144)
  await readSize('too large', 262_145)
  expect(await Promise.all(['fifth', 'largest', 'too large', 'slow 1'].map(isKept))).toEqual([
    true,
    true,
    false,
    false,
  ])
  for (let at = 0; at < 95; at++) await readSize(String(at), 1)
  expect(await isKept('94')).toBe(true)
  expect(await isKept('fifth')).toBe(false) // the least recently used of 97 and more
})

const asset = (fields: Partial<Asset>): Asset => ({
  projectId: 'p',
  path: 'art/hill.png',
  mediaType: 'image',
  size: 1,
  ...fields,
})
const now = new Date(2026, 4, 4, 0, 30).getTime()
const hoursAgo = (hours: number) => new Date(now - hours * 3_600_000).toISOString()

test.each<{ query?: string; filters?: AssetFilters; found: string[] }>([
  { query: ' HILL ', found: ['a', 'b', 'c', 'd'] },
  { query: 'tide', found: ['b'] },
  { query: 'dusk', found: ['a'] },
  { filters: { origin: 'workspace' }, found: ['b', 'c', 'd'] },
  { filters: { purpose: 'reference' }, found: ['c'] },
  { filters: { period: 'today' }, found: ['a'] },
  { filters: { period: 'week' }, found: ['a', 'b'] },
])('$query $filters → $found', ({ query = '', filters, found }) => {
  const assets = [
    asset({ assetId: 'a', origin: 'generated', prompt: 'A hill at Dusk', createdAt: hoursAgo(0.4) }),
    asset({ assetId: 'b', projectName: 'Tidekeeper', modifiedAt: hoursAgo(1) }),
    asset({ assetId: 'c', purpose: 'reference', createdAt: hoursAgo(400) }),
    asset({ assetId: 'd', createdAt: 'unknown' }),
  ]
  expect(filterAssets(assets, 'all', query, filters, now).map(({ assetId }) => assetId)).toEqual(found)
})

test('a trim keeps at least a tenth of a second, inside the video', () => {
  const trim = { start: 2, end: 5 }
  expect(moveEdge(trim, 'start', 9, 10)).toEqual({ start: 4.9, end: 5 })
  expect(moveEdge(trim, 'end', 0, 10)).toEqual({ start: 2, end: 2.1 })
  expect(moveEdge(trim, 'end', 11, 10)).toEqual({ start: 2, end: 10 })
  expect(clampTrim({ start: -1, end: 0 }, 10)).toEqual({ start: 0, end: 0.1 })
  expect([0.004, 0.006].map((start) => isWholeVideo({ start, end: 9.996 }, 10))).toEqual([true, false])
  expect([75.25, 59.96, -1].map(formatTrimTime)).toEqual(['1:15.3', '1:00.0', '0:00.0'])
})

test('a trimmed video is named after its source', () => {
  const named = (type: string, source: string) => trimmedVideoFile(new Blob([], { type }), source).file.name
  expect(named('video/webm', 'intro.take.mov')).toBe('intro.take (trimmed).webm')
  expect(named('video/mp4', '.mov')).toBe('video (trimmed).mp4')
})

const credits = (remaining: number | null, limit: number | null = 10): CloudQuota => ({
  provider: 'cloud',
  availability: 'ready',
  unit: 'credits',
  personal: { remaining, limit, reserved: 0, resetsAt: '2026-05-05' },
})

test.each<[CloudConnectionState | undefined, string]>([
  [undefined, 'Sign in for a free daily allowance'],
  [{ availability: 'unavailable', message: 'Back at noon' }, 'Back at noon'],
  [{ availability: 'ready', quota: credits(null) }, 'The allowance can’t be shown right now.'],
  [{ availability: 'ready', quota: credits(2.5) }, '2.5 / 10 credits left today'],
  [{ availability: 'personal_exhausted', quota: credits(0, null) }, '0 credits left today'],
])('%j → %s', (connection, text) => {
  expect(cloudQuotaText(connection)).toBe(text)
})
