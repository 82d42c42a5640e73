import { expect, onTestFinished, test, vi } from 'vitest'
import { createProject } from './create-project.ts'

test('a new project has its panels before anybody opens it', async () => {
  const setItem = vi.fn()
  vi.stubGlobal('localStorage', { setItem })
  vi.stubGlobal('fetch', async () => Response.json({ id: 'p', type: 'general' }))
  onTestFinished(() => void vi.unstubAllGlobals())
  await createProject({ name: 'Orbit' })
  expect(setItem).toHaveBeenCalledWith('brivalto-workspace-layout:p', expect.any(String))
})
