import { expect, test } from 'vitest'
import { WindowClaims, type ClaimFailure } from './window-claims.ts'

function openClaims(windows: number) {
  const given: string[] = []
  const claims = new WindowClaims<string, number>({
    windows: () => windows,
    cancel: (_projectId, id) => given.push(id),
    error: (kind: ClaimFailure, message) => new Error(`${kind}: ${message}`),
  })
  const ask = (startMs = 1000, signal?: AbortSignal) => {
    const published = Promise.withResolvers<string>()
    const result = claims.request('p', 'detail', {
      publish: published.resolve,
      startMs,
      unclaimed: 'Nobody.',
      signal,
    })
    result.catch(() => {})
    return { id: published.promise, result }
  }
  return { claims, ask, given }
}

test('one window does the work', async () => {
  const { claims, ask, given } = openClaims(2)
  const { id, result } = ask()
  const request = await id
  expect(claims.claim('other', request, 100, '')).toBe(false)
  expect(claims.resolve('p', request, 1)).toBe(false)
  expect([claims.claim('p', request, 100, ''), claims.claim('p', request, 100, '')]).toEqual([true, false])
  expect([claims.decline('p', request, 'busy'), claims.claimed('p')]).toEqual([true, ['detail']])
  expect(claims.resolve('p', request, 7)).toBe(true)
  expect([await result, claims.decline('p', request, 'late'), given]).toEqual([7, false, []])
})

test('a request that no window takes fails with the reason, and the windows hear it', async () => {
  const { claims, ask, given } = openClaims(2)
  const declined = ask()
  for (let window = 0; window < 2; window++) claims.decline('p', await declined.id, 'No page.')
  await expect(declined.result).rejects.toThrow('declined: No page.')
  await expect(ask(1).result).rejects.toThrow('unclaimed: Nobody.')
  const slow = ask()
  claims.claim('p', await slow.id, 1, 'Too slow.')
  await expect(slow.result).rejects.toThrow('timeout: Too slow.')
  const abort = new AbortController()
  const left = ask(1000, abort.signal)
  abort.abort()
  await expect(left.result).rejects.toThrow('cancelled: Cancelled')
  expect(given).toHaveLength(4)
})
