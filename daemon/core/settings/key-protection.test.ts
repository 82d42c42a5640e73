/*
 * Checks which master key KeyProtection uses, with real temporary folders and a fake credential
 * store that can be locked. In the first two tests sealed text passes to a new instance, which has
 * no master key in memory and must read it again.
 */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { KeyProtection } from './key-protection.ts'

function lockableStore() {
  const store = {
    isLocked: false,
    entry: undefined as string | undefined,
    read: async () => (store.isLocked ? Promise.reject(new Error('Locked')) : store.entry),
    write: async (secret: string) => void (store.entry = secret),
  }
  return store
}

test('keys that are protected at once open after a restart, with nothing in the data folder', async () => {
  const folder = await temporaryFolder()
  const store = lockableStore()
  const keys = new KeyProtection(folder, store)
  // Both calls start while the store is empty, yet they must share one master key, or one of the
  // texts wouldn't open below.
  const stored = await Promise.all(['first-key', 'second-key'].map((key) => keys.protect(key)))

  const restarted = new KeyProtection(folder, store)
  expect(stored.join()).not.toContain('-key')
  expect(await Promise.all(stored.map((each) => restarted.open(each)))).toEqual(['first-key', 'second-key'])
  expect(await readdir(folder)).toEqual([])
})

test('while the store is locked its keys stay closed and new ones use a private file; both open later', async () => {
  const folder = await temporaryFolder()
  const store = lockableStore()
  const before = await new KeyProtection(folder, store).protect('old-key')

  store.isLocked = true
  // Has to be a new instance: the earlier one keeps the master key in memory and would open the
  // text despite the lock.
  const keys = new KeyProtection(folder, store)
  expect(await keys.open(before)).toBeUndefined()
  const meanwhile = await keys.protect('new-key')
  if (process.platform !== 'win32')
    expect((await stat(join(folder, 'key-protection.key'))).mode & 0o777).toBe(0o600)

  store.isLocked = false
  // A failed read isn't remembered, so the same instance asks the store again.
  expect([await keys.open(before), await keys.open(meanwhile)]).toEqual(['old-key', 'new-key'])
})

test("plain text is the key itself; a cut text or another folder's doesn't open", async () => {
  const keys = new KeyProtection(await temporaryFolder())
  const stored = await keys.protect('own-key')
  const foreign = await new KeyProtection(await temporaryFolder()).protect('own-key')
  // Four characters less are three bytes less, so the authentication tag no longer matches.
  const opened = ['plain-key', stored.slice(0, -4), 'protected:v1:file:', foreign].map((each) =>
    keys.open(each),
  )
  expect(await Promise.all(opened)).toEqual(['plain-key', undefined, undefined, undefined])
})
