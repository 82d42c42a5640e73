import { readdir } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { untilAborted } from '../../core/until-aborted.ts'
import { GenerationShutdown, type MediaTaskJournal } from './media-task-journal/index.ts'
import { MediaTaskReuse } from './media-task-reuse.ts'

const valid = async () => true

async function setUp() {
  const folder = await temporaryFolder()
  let rigs = 0
  const create = (journal: MediaTaskJournal) =>
    journal.submit('rig', 'scope', 1, async () => ({ rig: ++rigs }))
  return { folder, reuse: new MediaTaskReuse(folder), create }
}

test('callers of one scope share one creation, also after a restart', async () => {
  const { folder, reuse, create } = await setUp()
  const [one, other] = await Promise.all([
    reuse.use({ a: [1, 2], b: { c: 1, d: 2 } }, valid, create),
    reuse.use({ b: { d: 2, c: 1 }, a: [1, 2] }, valid, create),
  ])
  expect([one, other]).toEqual([{ rig: 1 }, { rig: 1 }])
  expect(one).not.toBe(other)
  const restarted = new MediaTaskReuse(folder)
  expect(await restarted.use({ a: [1, 2], b: { c: 1, d: 2 } }, valid, create)).toEqual({ rig: 1 })
  expect(await restarted.use({ a: [2, 1], b: { c: 1, d: 2 } }, valid, create)).toEqual({ rig: 2 })
})

test('only a confirmed expiry pays again', async () => {
  const { reuse, create } = await setUp()
  await reuse.use('fox', valid, create)
  await expect(reuse.use('fox', async () => 'maybe', create)).rejects.toThrow('must confirm valid or expired')
  await expect(reuse.use('fox', () => Promise.reject(new Error('Offline')), create)).rejects.toThrow(
    'Offline',
  )
  expect(await reuse.use('fox', valid, create)).toEqual({ rig: 1 })
  expect(await reuse.use('fox', async () => false, create)).toEqual({ rig: 2 })
})

test("a caller's cancel doesn't end the creation", async () => {
  const { reuse, create } = await setUp()
  const waiter = new AbortController()
  const waiting = reuse.use('fox', valid, create, waiter.signal)
  waiter.abort(new Error('Stopped'))
  await expect(waiting).rejects.toThrow('Stopped')
  expect(await reuse.use('fox', valid, create)).toEqual({ rig: 1 })
})

test('a creation that fails before it paid leaves nothing', async () => {
  const { folder, reuse } = await setUp()
  await expect(reuse.use('fox', valid, async () => 'x'.repeat(16_383))).rejects.toThrow(
    'must fit in 16 KB of JSON',
  )
  expect(await readdir(folder)).toEqual([])
})

test('a shutdown keeps the paid steps for the next start', async () => {
  const { folder, reuse, create } = await setUp()
  const paid = vi.fn()
  const using = reuse.use('fox', valid, async (journal, signal) => {
    paid(await create(journal))
    return untilAborted(new Promise(() => {}), signal)
  })
  await expect.poll(() => paid).toHaveBeenCalled()
  await Promise.all([expect(using).rejects.toThrow(GenerationShutdown), reuse.close()])
  await expect(reuse.use('fox', valid, create)).rejects.toThrow(GenerationShutdown)
  expect(await new MediaTaskReuse(folder).use('fox', valid, create)).toEqual({ rig: 1 })
})
