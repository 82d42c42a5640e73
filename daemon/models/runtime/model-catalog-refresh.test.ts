import { expect, test, vi } from 'vitest'
import { ModelCatalogRefresh } from './model-catalog-refresh.ts'

const FAILURE = 'Model catalog refresh failed. Existing models are still available.'
const MINUTE = 60_000

type Runtime = Parameters<ModelCatalogRefresh['refresh']>[0]

/** A runtime whose refreshes are answered by the test, one after the other. */
function setUp(options: { isOffline?: boolean } = {}) {
  const calls: { force?: boolean; signal?: AbortSignal; answer: (errors?: string[]) => void }[] = []
  const provider = (id: string) => ({ id, refreshModels: id === 'static' ? undefined : () => {} })
  const runtime = {
    getProviders: () => [provider('openai'), provider('static'), provider('off')],
    getProvider: provider,
    hasConfiguredAuth: () => true,
    refresh: ({ force, signal }: { force?: boolean; signal?: AbortSignal }) =>
      new Promise((resolve) => {
        const answer = (errors: string[] = []) =>
          resolve({ aborted: false, errors: new Map(errors.map((error) => ['id', new Error(error)])) })
        calls.push({ force, signal, answer })
      }),
  } as unknown as Runtime
  let now = 0
  const refresh = new ModelCatalogRefresh({
    isEnabled: (id) => id !== 'off',
    isOffline: false,
    now: () => now,
    ...options,
  })
  return { calls, runtime, refresh, pass: (time: number) => (now += time) }
}

test('callers share a refresh, and the next one waits its time', async () => {
  const { calls, runtime, refresh, pass } = setUp()
  expect(refresh.schedule(runtime)).toEqual(['openai'])
  const shared = refresh.refresh(runtime, 'openai')
  calls[0]!.answer()
  await shared
  expect(refresh.refreshing('openai')).toBe(false)
  pass(MINUTE - 1)
  await refresh.refresh(runtime, 'openai')
  expect(calls).toHaveLength(1)
  pass(1)
  expect(refresh.schedule(runtime, ['openai'])).toEqual(['openai'])
  expect(calls).toHaveLength(2)
})

test("OpenRouter's own list is asked for every four hours", async () => {
  const { calls, runtime, refresh, pass } = setUp()
  const first = refresh.refresh(runtime, 'openrouter')
  calls[0]!.answer()
  await first
  pass(4 * 60 * MINUTE - 1)
  expect(refresh.schedule(runtime, ['openrouter'])).toEqual([])
  pass(1)
  expect(refresh.schedule(runtime, ['openrouter'])).toEqual(['openrouter'])
})

test('a refresh by hand follows an automatic one and tells its own outcome', async () => {
  const { calls, runtime, refresh } = setUp()
  refresh.schedule(runtime, ['openai'])
  const byHand = refresh.refresh(runtime, 'openai', true)
  calls[0]!.answer()
  await vi.waitFor(() => expect(calls).toHaveLength(2))
  calls[1]!.answer(['connect https://secret@host'])
  await expect(byHand).rejects.toThrow(FAILURE)
  expect(calls.map(({ force }) => force)).toEqual([false, true])
})

test('a changed connection ends the refresh and allows the next at once', async () => {
  const { calls, runtime, refresh } = setUp()
  const first = refresh.refresh(runtime, 'openai')
  refresh.invalidate('openai')
  expect(refresh.refreshing('openai')).toBe(false)
  await expect(first).rejects.toThrow(FAILURE)
  expect(calls[0]!.signal?.aborted).toBe(true)
  expect(refresh.schedule(runtime, ['openai'])).toEqual(['openai'])
  refresh.close()
  expect(refresh.schedule(runtime)).toEqual([])
})

test('nothing is asked offline, of a provider that is off, or of one without a list', async () => {
  const offline = setUp({ isOffline: true })
  await offline.refresh.refresh(offline.runtime, 'openai', true)
  expect(offline.refresh.schedule(offline.runtime)).toEqual([])
  const { calls, runtime, refresh } = setUp()
  await refresh.refresh(runtime, 'off', true)
  await refresh.refresh(runtime, 'static', true)
  expect([...calls, ...offline.calls]).toEqual([])
})
