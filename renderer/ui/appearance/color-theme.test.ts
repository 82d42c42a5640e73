import { expect, onTestFinished, test, vi } from 'vitest'
import { setPluginEveryProject } from '../../client/requests/plugin-store.ts'
import { followPluginThemes } from './color-theme.ts'

test('the colours of a plugin that is switched off everywhere go with it', async () => {
  const stored = new Map([['brivalto:plugin-theme', JSON.stringify({ id: 'a/b:night', plugin: 'a/b' })]])
  const fetch = vi.fn(async (_url: string) => Response.json([]))
  vi.stubGlobal('fetch', fetch)
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  })
  vi.stubGlobal('document', { documentElement: { dataset: {} }, getElementById: () => null })
  onTestFinished(followPluginThemes())

  await setPluginEveryProject('a/b', true)
  await vi.waitFor(() => expect(fetch.mock.lastCall?.[0]).toContain('/plugin-themes?locale=en'))
  expect(stored.size).toBe(1)
  await setPluginEveryProject('a/b', false)
  await vi.waitFor(() => expect(stored.size).toBe(0))
})
