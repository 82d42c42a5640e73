// The generation history of a project: one file for each job, in the project's own folder, so that it travels with it.
import { constants } from 'node:buffer'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import Type from 'typebox'
import { errorMessage } from '#shared/core/error-message.ts'
import { jsonCheck } from '#shared/core/json-check.ts'
import { migrateLegacyAudioJob } from '#shared/media/audio/audio-legacy.ts'
import { MEDIA_JOB_STATUSES, type MediaJob } from '#shared/media/media-job.ts'
import { MEDIA_JOBS_DIRECTORY } from '#shared/projects/project-layout.ts'
import { writeFileAtomic } from '../../core/files/atomic-file.ts'
import { readFileBounded } from '../../core/files/bounded-read.ts'
import { entryStatus, makeRealFolder } from '../../core/files/real-folder.ts'
import { mapConcurrent } from '../../core/map-concurrent.ts'
import { CanvasError, readCanvasFile, removeCanvasFile } from '../../projects/canvas-files.ts'

/** How many failed and cancelled jobs are kept. A job that succeeded made something, and is never forgotten. */
const UNSUCCESSFUL_KEPT = 80
/** Well above the longest prompt that a board can hold, which a record may repeat. */
const MAX_JOB_BYTES = 16 * 1024 * 1024
const MAX_OPEN_FILES = 16
const OLDER_HISTORY = 'jobs.json'
const MAX_OLDER_JOBS = 1000

const required = {
  id: Type.String({ pattern: '^[a-zA-Z0-9-]{1,120}$' }),
  toolId: Type.String(),
  createdAt: Type.String(),
  status: Type.Enum(MEDIA_JOB_STATUSES),
}
const checkJob = jsonCheck(
  Type.Object({ ...required, context: Type.Optional(Type.Object({ nodeId: Type.String() })) }),
)
const checkOlderHistory = jsonCheck(
  Type.Array(
    Type.Object({
      ...required,
      context: Type.Object({ boardId: Type.String(), nodeId: Type.String() }),
      input: Type.Optional(Type.Unknown()),
      resuming: Type.Optional(Type.Literal(true)),
    }),
    { maxItems: MAX_OLDER_JOBS },
  ),
)

/** Newest first. A file that isn't a job is skipped and left as it is. */
export async function readMediaJobs(workspace: string): Promise<MediaJob[]> {
  await moveOlderHistory(workspace)
  return newestFirst(await readJobFiles(workspace))
}

export async function writeMediaJob(workspace: string, job: MediaJob): Promise<void> {
  const path = join(await makeJobsFolder(workspace), fileName(job))
  await writeFileAtomic(path, `${JSON.stringify(job)}\n`, { mode: 0o666 })
}

/** Takes the jobs newest first, and returns them without those that it forgot. */
export async function pruneMediaJobs(workspace: string, jobs: readonly MediaJob[]): Promise<MediaJob[]> {
  const unsuccessful = jobs.filter(({ status }) => status === 'failed' || status === 'cancelled')
  const dropped = new Set(unsuccessful.slice(UNSUCCESSFUL_KEPT))
  // A file that can't be removed is listed again after a restart, and goes then.
  const folder = dropped.size > 0 && (await findJobsFolder(workspace).catch(() => undefined))
  if (folder) await Promise.allSettled([...dropped].map((job) => rm(join(folder, fileName(job)))))
  return jobs.filter((job) => !dropped.has(job))
}

async function readJobFiles(workspace: string) {
  const folder = await findJobsFolder(workspace)
  if (!folder) return []
  const names = (await readdir(folder)).filter((name) => name.endsWith('.json'))
  const jobs = await mapConcurrent(names, MAX_OPEN_FILES, async (name) => {
    const job = await readJob(join(folder, name)).catch(() => undefined)
    return job && fileName(job) === name ? [job] : []
  })
  return jobs.flat()
}

async function readJob(path: string) {
  const bytes = await readFileBounded(path, MAX_JOB_BYTES, { followLinks: false })
  // Cloning fails for JSON that is nested too deeply to be sent to a client later.
  return checkJob(structuredClone(JSON.parse(bytes.toString()))).value as MediaJob | undefined
}

function newestFirst(jobs: MediaJob[]) {
  const compare = (one: string, other: string) => Number(one > other) - Number(one < other)
  return jobs.sort((one, other) => compare(other.createdAt, one.createdAt) || compare(one.id, other.id))
}

/** Older versions kept all jobs in one file of the canvas folder. */
async function moveOlderHistory(workspace: string) {
  const older = await readOlderHistory(workspace)
  if (!older) return
  const present = new Set(await readdir(await makeJobsFolder(workspace)))
  for (const { input: _input, resuming: _resuming, ...job } of older)
    if (!present.has(fileName(job))) await writeMediaJob(workspace, migrateLegacyAudioJob(job) as MediaJob)
  await removeCanvasFile(workspace, OLDER_HISTORY)
}

async function readOlderHistory(workspace: string) {
  // The older history carries pictures inline, so the only limit is the longest string there can be.
  const value = await readCanvasFile(workspace, OLDER_HISTORY, constants.MAX_STRING_LENGTH)
    .then((text): unknown => (text === undefined ? undefined : JSON.parse(text)))
    .catch((cause: unknown) => {
      throw new CanvasError(
        `canvas/jobs.json can't be read, so it is left as it is: ${errorMessage(cause)}`,
        409,
      )
    })
  if (value === undefined) return undefined
  const { value: jobs } = checkOlderHistory(value)
  if (!jobs)
    throw new CanvasError(
      'canvas/jobs.json is from another version of Brivalto or damaged, so it is left as it is.',
      409,
    )
  return jobs
}

async function findJobsFolder(workspace: string) {
  let folder = workspace
  for (const name of MEDIA_JOBS_DIRECTORY.split('/')) {
    folder = join(folder, name)
    const status = await entryStatus(folder)
    if (!status) return undefined
    if (!status.isDirectory()) throw notAFolder()
  }
  return folder
}

async function makeJobsFolder(workspace: string) {
  let folder = workspace
  for (const name of MEDIA_JOBS_DIRECTORY.split('/')) {
    folder = join(folder, name)
    if (!(await makeRealFolder(folder))) throw notAFolder()
  }
  return folder
}

function notAFolder() {
  return new CanvasError(`${MEDIA_JOBS_DIRECTORY} must be a folder, not a link`, 409)
}

function fileName({ id }: { id: string }) {
  return `${id}.json`
}
