/*
 * Runs the updater through an in-memory shell, whose library records its steps and fails on
 * demand, and checks the states that the bridge reports. Two tests go below that: one calls
 * `updateFailure` directly, the other runs the scheduler alone on fake timers. Tests that change
 * the clock or a spy restore it in `onTestFinished`.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { UpdateCheckOutcome } from '#shared/desktop/update-state.ts'
import { startMemoryShell } from '../../tests/support/memory-shell.ts'
import { DesktopUpdateCheckScheduler } from './check-scheduler.ts'
import { DesktopUpdatePreparationError, updateFailure } from './update-failure.ts'

const MINUTE = 60_000

async function start(os: NodeJS.Platform) {
  const started = await startMemoryShell(os)
  const { bridge, world } = started
  const status = async () => (await bridge.updates.state())?.status
  // Changing `version` before this check has ended could let it find 2.0.0 already.
  await expect.poll(status).toEqual({ type: 'up-to-date' }) // the check at the start
  world.updates.version = '2.0.0'
  await bridge.updates.check()
  return { ...started, status, library: world.updates }
}

test('a release is found, downloaded, and installed only once Windows has let the application quit', async () => {
  const { bridge, world, library, status } = await start('win32')
  const seen: unknown[] = []
  bridge.updates.onState((state) => seen.push(state.status))
  // Only the first save is rejected; the second returns undefined and succeeds. `A timeout` would
  // read as `network`, so the `save` code below shows that the error's class is tested before the
  // network words.
  bridge.onPrepareClose(vi.fn().mockRejectedValueOnce(new Error('A timeout')))
  await bridge.updates.download()
  expect(seen).toEqual([
    { type: 'downloading', version: '2.0.0', percent: 50 },
    { type: 'ready', version: '2.0.0' },
  ])
  expect((await bridge.updates.state())?.availableRelease).toEqual({ version: '2.0.0', notes: 'New things' })
  expect(library.installsOnQuit).toBe(false)

  await bridge.updates.install()
  expect(await status()).toMatchObject({ phase: 'prepare', code: 'save', retry: 'install', version: '2.0.0' })
  // Recording `will-quit` in the library's own list makes the order visible: `quit` must come
  // before `install`.
  world.application.once('will-quit', () => library.steps.push('quit'))
  await bridge.updates.install()
  expect(library.steps.slice(-2)).toEqual(['quit', 'install'])
})

test.each(['installer', 'shutdown'])('after a failure of the %s the services run again', async (code) => {
  const { bridge, library, status, shell } = await start('linux')
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {})
  onTestFinished(() => logged.mockRestore())
  const cancelled = vi.fn()
  bridge.onPrepareClose(async () => {})
  bridge.onCancelClose(cancelled)
  await bridge.updates.download()
  if (code === 'installer') library.failure = new Error('It would not run')
  else shell.games.push({ close: vi.fn().mockRejectedValueOnce(new Error('Stuck')) })
  await bridge.updates.install()
  // Generation 2 means that the runtime was started again after the failed install, not merely
  // left running.
  await expect.poll(() => bridge.runtimeService.state()).toMatchObject({ status: 'ready', generation: 2 })
  expect([await status(), cancelled.mock.calls.length]).toMatchObject([{ code, retry: 'install' }, 1])
})

test('automatic updates download by themselves, and what macOS has staged stays', async () => {
  const { bridge, library, status, shell } = await start('darwin')
  library.failure = new Error('getaddrinfo failed')
  // The failed check returns `failed` but doesn't replace the release already on offer.
  expect([await shell.updates.updater?.check(true), await status()]).toMatchObject([
    'failed',
    { type: 'available' },
  ])
  library.failure = undefined
  await bridge.updates.setAutomatic(true)
  await expect.poll(status).toMatchObject({ type: 'ready' })
  expect([library.installsOnQuit, await bridge.updates.check()]).toEqual([true, 'skipped'])
  // `signature` in the message gives `verification`, and the retry `download` shows that the
  // failure is filed under the download phase, though the release was already `ready`.
  library.emit('staging-failed', new Error('Bad signature'))
  expect([library.installsOnQuit, await status()]).toMatchObject([
    false,
    { code: 'verification', retry: 'download' },
  ])
})

test('a release that was found long ago is looked for again first', async () => {
  const { bridge, library } = await start('linux')
  // Only `Date` is moved here; timers keep running for real, as fake ones were not switched on.
  vi.setSystemTime(Date.now() + 40 * MINUTE)
  onTestFinished(() => void vi.useRealTimers())
  library.version = '2.0.1'
  await bridge.updates.download()
  expect(library.steps.slice(-2)).toEqual(['check', 'download 2.0.1'])
})

test.each([
  [new Error('EACCES'), 'download', { code: 'permission', retry: 'download' }],
  [
    new Error('net::ERR_CERT_DATE_INVALID'),
    'check',
    { code: 'network', title: 'Could not check for updates' },
  ],
  [
    new DesktopUpdatePreparationError('save', 'AppTranslocation'),
    'prepare',
    { code: 'location', retry: 'install' },
  ],
  [
    'At https://a.test/b?key=1 now\0',
    'download',
    { code: 'unknown', detail: 'At https://a.test/b?[redacted] now' },
  ],
] as const)('%s is told in plain words', (error, phase, expected) => {
  expect(updateFailure(error, phase)).toMatchObject(expected)
})

test('failed checks are retried soon, twice, and focus checks only after half an hour', async () => {
  vi.useFakeTimers({ now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const minutes: number[] = []
  // `push` returns the new length, so calls one to three fail and later ones succeed.
  const check = async (): Promise<UpdateCheckOutcome> =>
    minutes.push(Date.now() / MINUTE) > 3 ? 'checked' : 'failed'
  const scheduler = new DesktopUpdateCheckScheduler({ check })
  scheduler.start()
  // The failures at 0 and 1 are retried at 1 and 6; after the third, the next check waits 240
  // minutes, until 246. Focus at 256 is 10 minutes later and is ignored; focus at 277 is 31
  // minutes later and checks.
  for (const wait of [256, 21]) {
    await vi.advanceTimersByTimeAsync(wait * MINUTE)
    scheduler.onFocus()
  }
  scheduler.stop()
  await vi.advanceTimersByTimeAsync(1000 * MINUTE)
  expect(minutes).toEqual([0, 1, 6, 246, 277])
})
