import { expect, onTestFinished, test } from 'vitest'
import type { DesktopBridge } from '#shared/desktop/bridge.ts'
import { RunWatcher } from './run-watcher.ts'

test('each run that ends is told once, and the computer may sleep after the last', () => {
  const told: unknown[] = []
  const setKeepAwake = async (on: boolean) => void told.push(on)
  globalThis.brivaltoDesktop = { setKeepAwake } as DesktopBridge
  onTestFinished(() => {
    globalThis.brivaltoDesktop = undefined
  })
  const runs = new RunWatcher((projectId, name) => told.push([projectId, name]))
  const receive = (...ids: string[]) =>
    runs.receive({
      activity: ids.map((projectId) => ({ projectId, status: 'running' })),
      names: [{ id: 'a', name: 'Leap', nameSource: 'manual' }],
    })
  receive('a', 'b')
  receive('b')
  receive()
  receive()
  runs.close()
  expect(told).toEqual([true, ['a', 'Leap'], ['b', undefined], false])
})
