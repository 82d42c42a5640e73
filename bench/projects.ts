/*
 * Creates many projects and a workspace of 20,000 small files, times the two lists and an export,
 * and watches the memory of a second export with one huge file. The rows are measured one after
 * another, so they do not compete for the machine. The file list and the first export share one
 * workspace, which is why the export's row can speak of "it". Times are medians of seven runs.
 */
import { execFile } from 'node:child_process'
import { mkdir, mkdtemp, open, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { mapConcurrent } from '../daemon/core/map-concurrent.ts'
import { exportProjectArchive } from '../daemon/projects/project-archive/export.ts'
import { listWorkspaceFiles } from '../daemon/projects/workspace/listing.ts'
import { projectManager } from '../tests/support/project-manager.ts'
import type { Bench, Measurement } from './run.ts'
import { median, timed } from './support/timing.ts'

const PROJECTS = 500
const FOLDERS = 200
const FILES_IN_FOLDER = 100
const LARGE_FILE = 2 * 1024 ** 3
const RUNS = 7
const WORDS = 'const player jump ground gravity = > ( ) { } velocity score level enemy 12 0.5 return'.split(
  ' ',
)

/** Lists as the interface asks for them, and the export beside the `zip` program at its usual level. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    const project = await largeProject(join(folder, 'game'))
    return [
      await listProjects(join(folder, 'data')),
      await listFiles(project.workspacePath),
      await exportFiles(project, join(folder, 'reference.zip')),
      await exportLargeFile(join(folder, 'large')),
    ]
  } finally {
    await rm(folder, { recursive: true })
  }
}
export default bench

async function listProjects(dataDirectory: string): Promise<Measurement> {
  const projects = projectManager(dataDirectory)
  await mapConcurrent(Array.from({ length: PROJECTS }), 16, () => projects.create())
  const ours = await medianTime(async () => JSON.stringify(projects.list()))
  return { what: `Listing ${PROJECTS} projects`, ours, limit: 100 }
}

async function listFiles(workspace: string): Promise<Measurement> {
  // An untimed first listing, so that the cost of a first look at the folder stays out of the
  // median.
  await listWorkspaceFiles(workspace)
  const ours = await medianTime(async () => JSON.stringify(await listWorkspaceFiles(workspace)))
  const what = `Listing a workspace of ${FOLDERS * FILES_IN_FOLDER} files`
  return { what, ours, limit: 100 }
}

async function exportFiles(project: ProjectRecord, archive: string): Promise<Measurement> {
  const zip = async () => {
    // `zip` updates an archive that exists, so without this the later runs would do other work
    // than the first. The archive lies outside the workspace and is not packed into itself.
    await rm(archive, { force: true })
    await promisify(execFile)('zip', ['-qr6', archive, '.'], { cwd: project.workspacePath })
  }
  const ours = await medianTime(async () => void (await exportProjectArchive(project)).archive.destroy())
  return { what: 'Exporting it', ours, reference: await medianTime(zip), referenceName: 'zip -6', limit: 1.5 }
}

async function exportLargeFile(workspacePath: string): Promise<Measurement> {
  await mkdir(workspacePath)
  const file = await open(join(workspacePath, 'world.txt'), 'wx')
  // Lengthening the empty file makes 2 GiB of zeros without writing them.
  await file.truncate(LARGE_FILE)
  await file.close()

  const before = process.memoryUsage().rss
  let most = before
  // Samples the resident memory about every 20 ms, as far as the export leaves the event loop
  // free. Peaks between two samples are missed.
  const watch = setInterval(() => (most = Math.max(most, process.memoryUsage().rss)), 20)
  ;(await exportProjectArchive(recordOf(workspacePath))).archive.destroy()
  clearInterval(watch)
  return {
    what: 'Memory for exporting 2 GB',
    ours: (most - before) / 1024 ** 2,
    limit: 100,
    unit: 'MB',
  }
}

async function largeProject(workspace: string): Promise<ProjectRecord> {
  for (let folder = 0; folder < FOLDERS; folder++) {
    const path = join(workspace, `level-${folder}`)
    await mkdir(path, { recursive: true })
    // Each file gets its own seed: file 7 in folder 3 has 307.
    await Promise.all(
      Array.from({ length: FILES_IN_FOLDER }, (_, file) =>
        writeFile(join(path, `part-${file}.ts`), code(folder * FILES_IN_FOLDER + file)),
      ),
    )
  }
  return recordOf(workspace)
}

/** 2 KB that differ from file to file, the same in every run. */
function code(seed: number) {
  // Starts at 1 or more, since 0 would stay 0 for good. Seed 0 goes to 48,271, whose remainder by
  // the 18 words is 13, `level`. The products stay below 2^53 and so are exact.
  let state = seed + 1
  return Array.from({ length: 400 }, () => {
    state = (state * 48_271) % 2_147_483_647
    return WORDS[state % WORDS.length]
  }).join(' ')
}

/**
 * Fills just these four fields; the cast hides from the type checker that others are absent.
 */
function recordOf(workspacePath: string) {
  return { name: 'Game', type: 'web-game', workspacePath, workspaceAvailable: true } as ProjectRecord
}

async function medianTime(work: () => Promise<unknown>) {
  const times: number[] = []
  for (let run = 0; run < RUNS; run++) times.push(await timed(work))
  return median(times)
}
