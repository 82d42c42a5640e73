/*
 * Runs the consent module against a stubbed storage and a stubbed desktop bridge, and checks which
 * choice it reports and which it stores. `start` puts both stubs in place, loads the module anew
 * and waits for its first sync.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'

afterEach(() => vi.unstubAllGlobals())

/** A fresh start of the interface. `shell` is the choice that the shell has kept, or fails. */
async function start({ stored, shell }: { stored?: string; shell?: boolean | Error }) {
  const storage = new Map(stored ? [['brivalto:usage-data', stored]] : [])
  const asked: unknown[] = []
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => storage.get(key) ?? null,
    setItem: (key: string, value: string) => storage.set(key, value),
  })
  // When initializing, a choice the shell has kept wins over the one offered: `false` answers an
  // offered `true`. Later updates just echo the new value.
  const updateUsageData = async (enabled: boolean, initialize: boolean) => {
    asked.push([enabled, initialize])
    if (shell instanceof Error) throw shell
    return initialize ? (shell ?? enabled) : enabled
  }
  vi.stubGlobal('brivaltoDesktop', { updateUsageData } as DesktopBridge)
  vi.resetModules()
  const consent = await import('./consent.ts')
  await consent.syncUsageDataConsent()
  return { ...consent, asked, stored: () => storage.get('brivalto:usage-data') }
}

// In the last case consent reads as false while the stored `on` stays, so a failed answer doesn't
// erase the choice.
test.each([
  { name: 'a first start hands over the choice', stored: 'off', after: [false, 'off'] },
  { name: 'the shell’s own choice wins', stored: 'on', shell: false, after: [false, 'off'] },
  { name: 'without an answer nothing is told', stored: 'on', shell: new Error('gone'), after: [false, 'on'] },
])('$name', async ({ after, ...kept }) => {
  const { readUsageDataConsent, stored } = await start(kept)
  expect([readUsageDataConsent(), stored()]).toEqual(after)
})

test('a change is kept in both places', async () => {
  const { readUsageDataConsent, setUsageDataConsent, stored, asked } = await start({ shell: true })
  await setUsageDataConsent(false)
  expect([readUsageDataConsent(), stored()]).toEqual([false, 'off'])
  // The first call is the sync in `start`, which offers `true` when nothing is stored; the second
  // is the change.
  expect(asked).toEqual([
    [true, true],
    [false, false],
  ])
})
