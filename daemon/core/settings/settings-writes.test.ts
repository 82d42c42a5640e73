/*
 * Checks the order in which SettingsWrites runs changes and that it refuses re-entry, using plain
 * objects as stores since only their identity counts.
 */
import { expect, test } from 'vitest'
import { SettingsWrites } from './settings-writes.ts'

test('operations run in call order, and one store may await another', async () => {
  const writes = new SettingsWrites()
  const [keys, models] = [{}, {}]
  const log: string[] = []
  const nested = Promise.withResolvers<void>()
  const first = writes.run(keys, async () => {
    log.push('keys')
    // Deliberately not awaited: the operation fails while this change still runs, and `second`
    // must wait for it all the same.
    void writes.run(models, () => nested.promise.then(() => log.push('models, nested')))
    throw new Error('failed early')
  })
  const second = writes.run(models, () => log.push('models'))

  await expect(first).rejects.toThrow('failed early')
  nested.resolve()
  await second
  expect(log).toEqual(['keys', 'models, nested', 'models'])
})

test('a store can not be entered twice in one operation', async () => {
  const writes = new SettingsWrites()
  const store = {}
  await expect(writes.run(store, () => writes.run(store, () => 1))).rejects.toThrow(
    'Settings store is already active in this operation',
  )
  // The refusal doesn't block later operations, and each starts with no active stores.
  expect(await writes.run(store, () => 2)).toBe(2)
})
