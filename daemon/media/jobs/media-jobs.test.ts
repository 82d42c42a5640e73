/*
 * Runs the job history against real temporary folders, since its rules concern links, file sizes
 * and file types that a mock would hide. Each test starts with its own workspace, fills it through
 * writeMediaJob or by hand, then compares what reading or pruning returns with what is left on
 * disk. The older single-file history is covered as well, both when it is refused and when it is
 * moved.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readdir, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { MediaJob } from '#shared/media/media-job.ts'
import { canvasFolder } from '../../../tests/support/canvas/canvas-store.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { pruneMediaJobs, readMediaJobs, writeMediaJob } from './media-jobs.ts'

const context = { projectId: 'p', boardId: 'main', nodeId: 'n' }
const job = (id: string, fields: object = {}): MediaJob => ({
  id,
  toolId: 'generate-image',
  createdAt: '2026-01-01',
  status: 'succeeded',
  context,
  ...fields,
})

test('jobs are read newest first, and a foreign file stops nothing but the inspection', async () => {
  const workspace = await temporaryFolder()
  // Already in the expected order: c has the latest date, while a and b share one and fall back to
  // ascending ids.
  const jobs = [job('c', { createdAt: '2026-02-01' }), job('a'), job('b')]
  for (const each of jobs) await writeMediaJob(workspace, each)
  const path = (name: string) => join(workspace, '.brivalto/jobs', name)
  // The id inside would give other.json, and a job whose id doesn't match its file name is
  // skipped.
  await writeFile(path('renamed.json'), JSON.stringify(job('other')))
  await writeFile(
    path('deep.json'),
    `${JSON.stringify(job('deep')).slice(0, -1)},"run":${'['.repeat(1e5)}${']'.repeat(1e5)}}`,
  )
  await writeFile(path('huge.json'), '')
  // Grows the file to 1 GiB without writing that much, far above the 16 MiB that a job file may
  // have.
  await truncate(path('huge.json'), 2 ** 30)
  await writeFile(join(workspace, 'outside'), JSON.stringify(job('link')))
  await symlink(join(workspace, 'outside'), path('link.json'))
  if (process.platform !== 'win32') execFileSync('mkfifo', [path('pipe.json')])

  expect(await readMediaJobs(workspace)).toEqual(jobs)
})

test('a linked folder is refused', async () => {
  const workspace = await temporaryFolder()
  await mkdir(join(workspace, 'elsewhere'))
  await symlink(join(workspace, 'elsewhere'), join(workspace, '.brivalto'))
  await expect(readMediaJobs(workspace)).rejects.toThrow('.brivalto/jobs must be a folder, not a link')
  await expect(writeMediaJob(workspace, job('a'))).rejects.toThrow('must be a folder, not a link')
})

test('only the oldest unsuccessful jobs are forgotten', async () => {
  const workspace = await temporaryFolder()
  const jobs = [...Array.from({ length: 81 }, (_, at) => job(`f${at}`, { status: 'failed' })), job('made')]
  // Puts f79, f80 and made on disk. With 80 unsuccessful jobs kept, f0 to f79 stay and only f80,
  // at index 80, is dropped.
  for (const each of jobs.slice(-3)) await writeMediaJob(workspace, each)
  expect(await pruneMediaJobs(workspace, jobs)).toEqual(jobs.toSpliced(80, 1))
  expect(await readdir(join(workspace, '.brivalto/jobs'))).toEqual(['f79.json', 'made.json'])
})

test("an older history moves into the folder once, and one that isn't understood stays", async () => {
  const { workspace, write, path } = canvasFolder(await temporaryFolder())
  // The schema takes resuming only as true or absent, so false stands for a history that isn't
  // understood.
  await write('jobs.json', [job('a', { resuming: false })])
  await expect(readMediaJobs(workspace)).rejects.toThrow('canvas/jobs.json is from another version')
  await write('jobs.json', '[')
  await expect(readMediaJobs(workspace)).rejects.toThrow(
    "canvas/jobs.json can't be read, so it is left as it is: ",
  )

  await writeMediaJob(workspace, job('a'))
  const music = job('b', { toolId: 'generate-music', input: { prompt: 'A theme' }, resuming: true })
  // The folder already has a succeeded job a, which wins over the failed one here. Job b moves
  // without its input and resuming fields.
  await write('jobs.json', [job('a', { status: 'failed' }), music])
  expect(await readMediaJobs(workspace)).toEqual([job('a'), job('b', { toolId: 'generate-audio' })])
  expect(existsSync(path('jobs.json'))).toBe(false)
})
