/*
 * Checks that callers asking for the same project, path and revision get one request and one
 * promise, and that a rejected read makes room for a new one. Releasing a handle of the failed
 * read must leave the newer entry alone.
 */
import { expect, test, vi } from 'vitest'
import { retainProjectFileUrl } from './shared-file-urls.ts'

test('viewers share one read, and a failed one is read again while others still show it', async () => {
  const fetch = vi.fn(async () => new Response('model'))
  vi.stubGlobal('fetch', fetch.mockRejectedValueOnce(new TypeError('no answer')))
  const failed = [retainProjectFileUrl('p', 'ship.glb', 1), retainProjectFileUrl('p', 'ship.glb', 1)]
  await expect(failed[1]!.result).rejects.toThrow()
  failed[0]!.release()

  const [first, second] = [retainProjectFileUrl('p', 'ship.glb', 1), retainProjectFileUrl('p', 'ship.glb', 1)]
  failed[1]!.release()
  expect(await first.result).toBe(await second.result)
  expect(retainProjectFileUrl('p', 'ship.glb', 1).result).toBe(first.result)
  expect(fetch).toHaveBeenCalledTimes(2)
})
