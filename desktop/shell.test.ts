/*
 * Runs the desktop shell on an in-memory platform and checks what a quit, a crash or a damaged
 * file leaves behind. `startMemoryShell` hands back the fake `world` with its dialogs, windows,
 * tray and processes, and the `bridge` through which a page would call the shell. A test acts
 * through one and reads the result from the other. Quits run on after the call that asks for them,
 * so tests wait for an event such as `will-quit` before they look at the outcome.
 */
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startMemoryShell } from '../tests/support/memory-shell.ts'
import { GpuCrashCounter } from './preferences/gpu-fallback.ts'
import { packagedEnvironment } from './service/packaged.ts'
import { RendererCloseRequest } from './windows/close-request.ts'

test('a quit waits for the save and for an open editor, and a restart relaunches', async () => {
  const { world, bridge, serve, shell } = await startMemoryShell('linux')
  const { application } = world
  const cancelled: unknown[] = []
  // Only the first save fails; later calls return undefined. The first round therefore stops at
  // the save, and the second gets as far as the editor check.
  const save = vi.fn().mockRejectedValueOnce(new Error('Disk full'))
  bridge.onPrepareClose(save)
  bridge.onCancelClose((reason) => cancelled.push(reason))
  // The listener is registered before the restarts are asked for, so a quick refusal isn't missed.
  // Two restarts per round still give one save each, which is why the count below is 2 and not 4.
  const refusedQuit = () =>
    Promise.all([once(application, 'quit-cancelled'), bridge.restartApp(), bridge.restartApp()])

  await refusedQuit()
  await serve({ editor: 'Scene editor' })
  await refusedQuit()
  expect([cancelled, save.mock.calls.length, application.relaunches]).toEqual([
    ['Disk full', undefined],
    2,
    false,
  ])
  expect(world.dialogs).toMatchObject([{ type: 'info', detail: 'Scene editor' }])
  // The service still answers, so neither refused quit got as far as stopping it.
  expect(await bridge.runtimeService.restart()).toMatchObject({ generation: 1 })

  await serve({})
  await Promise.all([once(application, 'will-quit'), bridge.restartApp()])
  expect([application.relaunches, shell.daemon?.state().status]).toEqual([true, 'stopped'])
})

test('a quit closes the window at once, and ends the process only after the services', async () => {
  const { world, window, serve, shell } = await startMemoryShell('linux')
  await serve({})
  const status = () => shell.daemon?.state().status
  // The status is read when each event fires, not at the end, where both would say `stopped`.
  const closed = once(window, 'closed').then(status)
  const ended = once(world.application, 'will-quit').then(status)
  world.application.quit()
  expect([await closed, await ended]).toEqual(['ready', 'stopped'])
})

test('started again while it quits, it comes back', async () => {
  const { world, bridge, serve } = await startMemoryShell('linux')
  await serve({})
  // The activation arrives while the quit is pending, so it turns that quit into a relaunch
  // instead of showing the window.
  bridge.onPrepareClose(async () => void world.application.emit('activated'))
  world.application.quit()
  await once(world.application, 'will-quit')
  expect(world.application.relaunches).toBe(true)
})

test('a page that never answers has its close cancelled', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const cancel = vi.fn()
  const close = new RendererCloseRequest(() => {}, cancel)
  const asked = close.request()
  // An answer with an unknown number must not settle the request, whose own number is 1, as the
  // cancel call below shows.
  close.complete(7)
  vi.advanceTimersByTime(30_000)
  await expect(asked).rejects.toThrow('Saving took too long.')
  expect(cancel).toHaveBeenCalledExactlyOnceWith(1, expect.stringContaining('still open'))
})

test('with background running the window hides behind a tray, whose Exit still saves', async () => {
  const { world, window, bridge, folder } = await startMemoryShell('win32', {
    'background-running.json': '{"version":1,"enabled":false,"later":1}',
  })
  const save = vi.fn()
  bridge.onPrepareClose(save)
  await bridge.backgroundRunning.set(true)
  // The unknown `later` key survives the rewrite; only `enabled` changes.
  expect(await readFile(join(folder, 'background-running.json'), 'utf8')).toBe(
    '{"version":1,"enabled":true,"later":1}\n',
  )
  await bridge.windowControls.close()
  // Closing only hides: the page lives on and nothing has been saved yet.
  expect([window.isVisible, window.page.isClosed, save.mock.calls]).toEqual([false, false, []])
  // Turning the preference off must bring the window back, since the tray that could reopen it
  // goes away.
  await bridge.backgroundRunning.set(false)
  expect([window.isVisible, world.tray?.isDestroyed]).toEqual([true, true])

  await bridge.backgroundRunning.set(true)
  await bridge.windowMenu.setLabels({ quit: '退出' })
  // A label that wasn't sent falls back to English, here the one for opening.
  expect(world.tray?.menu.map(({ label }) => label)).toEqual(['Open Brivalto', '退出'])
  world.tray?.menu[1]?.click?.()
  await once(world.application, 'will-quit')
  expect([save.mock.calls.length, world.tray?.isDestroyed]).toEqual([1, true])
})

test('on macOS it stays without a window, and the dock opens one again', async () => {
  const { world, window, bridge } = await startMemoryShell('darwin')
  // The second request adds no second `stay awake`, and `may sleep` follows without anybody asking
  // for it through the bridge.
  await Promise.all([bridge.setKeepAwake(true), bridge.setKeepAwake(true)])
  window.frame.requestClose()
  await once(window, 'closed')
  world.application.emit('activated')
  world.application.emit('activated')
  // Two activations open one new window. The first entry is the closed window, so a third entry
  // would mean that both had opened one.
  await expect.poll(() => world.windows.map(({ isFocused }) => isFocused)).toEqual([false, true])
  expect([world.application.exitCode, world.done]).toEqual([undefined, ['stay awake', 'may sleep']])
  expect(window.options).toMatchObject({
    x: 64,
    y: 48,
    width: 1152,
    height: 704,
    minWidth: 960,
    minHeight: 640,
  })
})

test('damaged preferences are off, refuse changes and stay as they are', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => warn.mockRestore())
  // The values say on, so a reader that ignored the version would show up at once.
  const later = '{"version":2,"enabled":true,"disabled":true}'
  const { bridge, folder } = await startMemoryShell('darwin', {
    'usage-data.json': later,
    'background-running.json': later,
    'gpu-fallback.json': '{',
  })
  expect(await bridge.updateUsageData(true, true)).toBe(false)
  await expect(bridge.updateUsageData(true, false)).rejects.toThrow('Unsupported usage data preference')
  await expect(bridge.backgroundRunning.get()).rejects.toThrow('Unsupported background-running preference')
  expect(await bridge.gpuFallback.get()).toEqual({ disabled: false })
  expect(await readFile(join(folder, 'usage-data.json'), 'utf8')).toBe(later)
  expect(warn.mock.calls[0]?.[0]).toBe('Background running is unavailable')
})

test('a GPU that keeps crashing relaunches once, with software rendering', async () => {
  const { world, bridge, folder } = await startMemoryShell('linux')
  const crashesAt = (...seconds: number[]) => {
    const times = seconds.map((second) => 1e9 + second * 1000)
    // The cases share one file but not a counter. Gaps of 50 seconds add up to a third crash
    // although they span 100, while a gap of 70 starts over. The last case is false in spite of
    // its short gaps, because the file already holds the result of the second.
    const counter = new GpuCrashCounter(join(folder, 'other.json'), () => times.shift()!)
    return seconds.map(() => counter.recordGpuCrash()).at(-1)
  }
  expect([crashesAt(0, 70, 80), crashesAt(0, 50, 100), crashesAt(0, 1, 2)]).toEqual([false, true, false])

  // The clean exit doesn't count, so these are two crashes and `oom` below is the third.
  for (const reason of ['crashed', 'clean-exit', 'crashed'])
    world.processes.emit('gone', { type: 'GPU', reason })
  expect(world.application.relaunches).toBe(false)
  world.processes.emit('gone', { type: 'GPU', reason: 'oom' })
  await once(world.application, 'will-quit')
  expect([world.application.relaunches, await bridge.gpuFallback.get()]).toEqual([true, { disabled: true }])
})

test('a package’s addresses give way to the environment’s', async () => {
  const config = {
    gameServiceUrl: 'https://games.test',
    cloudApiUrl: '',
    publishApiUrl: 'https://publish.test',
  }
  const { folder } = await startMemoryShell('linux', { 'desktop-config.json': JSON.stringify(config) })
  expect(packagedEnvironment({}, folder)).toEqual({
    BRIVALTO_GAME_SERVICE_URL: 'https://games.test',
    CLOUD_API_URL: 'https://publish.test',
  })
  // These names differ from the ones filled in above, yet together they keep both packaged
  // addresses out.
  const own = { MULTIPLAYER_PUBLISH_SERVER_URL: 'a', PUBLISH_API_URL: 'b' }
  expect(packagedEnvironment(own, folder)).toEqual(own)
})
