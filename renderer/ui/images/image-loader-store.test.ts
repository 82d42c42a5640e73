/*
 * Drives the image store through subscribe, load and read, with loaders that succeed, fail or
 * answer late, and checks which object URL stays on show. The last test compares blobs directly.
 */
import { expect, test, vi } from 'vitest'
import { ImageLoaderStore, LOADING_IMAGE, blobsEqual } from './image-loader-store.ts'

vi.stubGlobal(
  'Image',
  class {
    src = ''
    async decode() {}
  },
)
const revoke = vi.spyOn(URL, 'revokeObjectURL')
const picture = (text: string) => async () => new Blob([text], { type: 'image/png' })
/**
 * Needs a subscriber on 'a': an unknown key reads as loading for ever.
 */
const settled = (store: ImageLoaderStore) => vi.waitFor(() => expect(store.read('a').loading).toBe(false))

test('users of a key share an image, and a new revision takes its place without a gap', async () => {
  const store = new ImageLoaderStore()
  const loader = vi.fn(picture('one'))
  const leave = [store.subscribe('a', () => {}), store.subscribe('a', () => {})]
  store.load('a', 1, loader)
  store.load('a', 1, loader)
  await settled(store)
  expect(loader).toHaveBeenCalledTimes(1)
  const { url } = store.read('a')

  store.load('a', 2, picture('one'))
  expect(store.read('a')).toEqual({ url, loading: true })
  await settled(store)
  expect(store.read('a').url).toBe(url) // the same bytes keep their address

  const slow = Promise.withResolvers<Blob>()
  store.load('a', 3, () => slow.promise)
  // Revision 4 aborts revision 3, so the late bytes are dropped although their loader still
  // resolves.
  store.load('a', 4, picture('two'))
  slow.resolve(new Blob(['late']))
  await settled(store)
  expect(store.read('a').url).not.toBe(url)
  expect(revoke).toHaveBeenLastCalledWith(url)

  for (const end of leave) end()
  const back = store.subscribe('a', () => {})
  await Promise.resolve()
  expect(store.read('a').url).toBeDefined() // remounted within one task
  back()
  await Promise.resolve()
  expect(store.read('a')).toBe(LOADING_IMAGE)
})

test('what is gone leaves, what only failed stays on show', async () => {
  const store = new ImageLoaderStore()
  store.subscribe('a', () => {})
  store.load('a', 1, picture('one'))
  await settled(store)
  const { url } = store.read('a')

  const fail = (status?: number) => () => Promise.reject(Object.assign(new Error('No'), { status }))
  store.load('a', 2, fail())
  await settled(store)
  expect(store.read('a')).toEqual({ url, error: 'No', loading: false })
  // Revision 2 was already asked for, so without `force` this call would do nothing.
  store.load('a', 2, fail(404), true)
  await settled(store)
  expect(store.read('a')).toEqual({ error: 'No', loading: false })
  store.load('a', 3, async () => undefined)
  await settled(store)
  expect(store.read('a')).toEqual({ loading: false })
})

test('blobs differ by a single byte, and a cancelled comparison finds nothing equal', async () => {
  // At 300,001 bytes the blobs exceed one slice of 262,144, so the differing last byte is found
  // only in the second round.
  const [a, b] = [1, 2].map((last) => new Blob([new Uint8Array(300_000), new Uint8Array([last])]))
  const { signal } = new AbortController()
  expect(await blobsEqual(a!, b!, signal)).toBe(false)
  // `slice()` makes a new Blob, which gets past the identity shortcut and has the bytes compared.
  expect(await blobsEqual(a!, a!.slice(), signal)).toBe(true)
  expect(await blobsEqual(a!, a!.slice(), AbortSignal.abort())).toBe(false)
})
