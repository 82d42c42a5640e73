/*
 * Checks which files count as the agent's when its calls are reported late. Files are written
 * around three reported calls between two turn snapshots, and the range computed for the agent is
 * compared with the names expected.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { AgentWork } from './agent-work.ts'
import { CheckpointStore } from './checkpoint-store/index.ts'

test('a call of an outside agent may have begun shortly before its report, and no earlier', async () => {
  const storagePath = await temporaryFolder()
  const workspacePath = join(storagePath, 'workspace')
  await mkdir(workspacePath)
  const project = { id: 'game', workspacePath, storagePath } as ProjectRecord
  const write = (name: string) => writeFile(join(workspacePath, name), name)
  const store = new CheckpointStore()
  const work = new AgentWork(store, () => true)
  const snapshot = () => work.turnSnapshot(project, () => store.snapshot(project))

  const before = await snapshot()
  await write('saved long before')
  // The clock runs a second ahead for this report, so the 500 ms allowed before it begin after the
  // file was saved.
  vi.spyOn(Date, 'now').mockReturnValueOnce(Date.now() + 1_000)
  await work.callStarts('game', '1', 'bash', true)
  await write('during')
  await work.callEnds('game', '1')
  await write('just before')
  // With the real clock, the file written a moment ago falls within those 500 ms.
  await work.callStarts('game', '2', 'bash', true)
  await work.callEnds('game', '2')
  await write('long before a report that comes with the end')
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 1_000)
  // The end overtakes the start's mark, so everything since the last mark is the agent's, whatever
  // its age.
  await Promise.all([work.callStarts('game', '3', 'bash', true), work.callEnds('game', '3')])
  await write('saved after')
  const after = await snapshot()

  const own = await work.rangeOf(project, { before, after })
  const changes = await store.diff(project, own.before, own.after)
  expect(changes.map(({ path }) => path)).toEqual([
    'during',
    'just before',
    'long before a report that comes with the end',
  ])
})
