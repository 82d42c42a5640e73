/*
 * Checks that a folder whose own socket path would be too long can still be locked once, and that
 * a second attempt gets nothing but knocks at the first.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { takeInstanceLock } from './instance-lock.ts'

test('a folder too deep for a socket is locked also where the runtime folder can’t be used', async () => {
  const parent = await temporaryFolder()
  vi.stubEnv('XDG_RUNTIME_DIR', join(parent, 'missing'))
  onTestFinished(() => void vi.unstubAllEnvs())
  // The repeated word alone fills 100 bytes, so the full path is past the limit.
  const folder = join(parent, 'deep'.repeat(25))
  const knocked = Promise.withResolvers<void>()
  const release = await takeInstanceLock(folder, knocked.resolve)
  onTestFinished(() => release?.())
  expect(await takeInstanceLock(folder, () => {})).toBeUndefined()
  await knocked.promise
})
