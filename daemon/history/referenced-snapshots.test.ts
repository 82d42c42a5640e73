/*
 * Runs one hand-made conversation file through `referencedSnapshots` twice, without and then with
 * a time limit, so the same lines show what is collected and what the limit drops.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { CHECKPOINT_ENTRY, TURN_END_ENTRY } from './checkpoint-extension.ts'
import { referencedSnapshots } from './referenced-snapshots.ts'

const [A, B, C, D] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(40))

test('the snapshots that conversations name', async () => {
  const folder = await temporaryFolder()
  expect(await referencedSnapshots(join(folder, 'missing'))).toEqual(new Set())
  const old = '2026-01-01T00:00:00.000Z'
  const recent = '2026-03-01T00:00:00.000Z'
  const at = (timestamp: string, id: string, customType: string, data: object) =>
    JSON.stringify({ id, type: 'custom', customType, data: { version: 1, ...data }, timestamp })
  const end = at(recent, '2', TURN_END_ENTRY, { checkpoint: '1', commit: B, files: 0 })
  await mkdir(join(folder, 'archived'))
  // The run of 200,000 characters spans several 64 KiB reads, so the entries after it are found
  // only if pieces are joined back into lines.
  await writeFile(
    join(folder, 'archived/one.jsonl'),
    [
      JSON.stringify({ type: 'message', id: 'm', message: { role: 'user', content: `"brivalto-" ${D}` } }),
      at(old, '1', CHECKPOINT_ENTRY, { commit: A }),
      '{"type":"custom","customType":"brivalto-cut off',
      'x'.repeat(200_000),
      end,
      end,
      at(old, 'never ended', CHECKPOINT_ENTRY, { commit: D }),
      JSON.stringify({ type: 'custom', customType: 'brivalto-later', data: { deep: [{ id: C }] } }),
    ].join('\n'),
  )
  expect(await referencedSnapshots(folder)).toEqual(new Set([A, B, C, D]))

  const turns = vi.fn()
  const before = Date.parse('2026-02-01T00:00:00.000Z')
  // The entries that name A and D date from January and drop out. C's entry has no timestamp, so
  // it stays.
  expect(await referencedSnapshots(folder, { before, turns })).toEqual(new Set([B, C]))
  // The end is written twice but reported once, because the first report forgets checkpoint 1.
  expect(turns.mock.calls).toEqual([[Date.parse(old), '1']])
})
