/*
 * Measures two uses of a plugin's file route: reading a 200 MB file, for the memory that the
 * service needs, and saving a small file in a project of 20,000 files. The kit plugin is switched
 * on for every project and reports a process id, whose resident memory is then sampled during the
 * read. Saves alternate with checkpoints of the same workspace, which serve as the reference.
 */
import { execFile } from 'node:child_process'
import { mkdir, mkdtempDisposable, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { CheckpointStore } from '../daemon/history/checkpoint-store/index.ts'
import { panelPlugin } from '../tests/plugins/panel-plugin.ts'
import { writePlugin } from '../tests/plugins/plugin-folders.ts'
import type { Bench } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { median, timed } from './support/timing.ts'

const FOLDERS = 1000
const FILES_PER_FOLDER = 20
const RUNS = 9
/** A file modified within the last two seconds is always re-read. */
const BETWEEN_SAVES = 2100
const MB = 1024 * 1024
/**
 * The command runs in the plugin's host, so its parent's id tells the benchmark which process to
 * watch.
 */
const KIT = panelPlugin(
  {
    capabilities: { 'project.files': 'write' },
    contributes: {
      commands: [{ id: 'pid', title: 'Pid', run: { native: 'pid', changesFiles: false } }],
    },
  },
  `context.registerCommand('pid', () => process.ppid)`,
)

/** A page's save and a large read through the real service. */
const bench: Bench = async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'brivalto-bench-'))
  await writePlugin(join(folder.path, 'plugins/kit'), KIT)
  await using service = await startBenchService({
    BRIVALTO_BUNDLED_PLUGINS_DIR: join(folder.path, 'plugins'),
  })
  await service.send('/plugin-store/acme/kit/every-project', { on: true }, 'PUT')
  const { id, workspacePath } = (await (
    await service.send('/projects', { name: 'Game' })
  ).json()) as ProjectRecord
  const content = `/projects/${id}/plugin-files/acme/kit/content?path=`

  // First, while the service has no spare memory left over from checkpoints.
  await writeFile(join(workspacePath, 'large.bin'), Buffer.alloc(200 * MB, 1))
  const ran = await service.send(`/projects/${id}/plugin-commands`, { command: 'acme/kit:pid' })
  const { result: pid } = (await ran.json()) as { result: number }
  // The chunks are thrown away as they arrive, so the 200 MB are never gathered on this side.
  const read = async () => (await service.send(`${content}large.bin`)).body!.pipeTo(new WritableStream())
  const grown = await memoryGrowth(pid, read)
  // The large file must be gone before the saves, or the checkpoints would have to take it in.
  await rm(join(workspacePath, 'large.bin'))

  await writeGame(workspacePath)
  // The current time as the body gives each save new content, so the checkpoint after it has one
  // changed file to record.
  async function save() {
    const headers = { authorization: `Bearer ${service.token}`, 'content-type': 'application/octet-stream' }
    const response = await fetch(`${service.url}${content}level.json`, {
      method: 'PUT',
      headers,
      body: `${Date.now()}`,
    })
    if (!response.ok) throw new Error(await response.text())
  }
  const checkpoints = new CheckpointStore()
  const checkpoint = () => checkpoints.snapshot({ workspacePath, storagePath: folder.path })
  const [saves, references]: [number[], number[]] = [[], []]
  // The first two rounds are left out of the medians, as they carry the first look at 20,000
  // files. Eleven rounds leave nine samples.
  for (let run = 0; run < RUNS + 2; run++) {
    await delay(BETWEEN_SAVES)
    saves.push(await timed(save))
    // The checkpoint needs this pause too, or it would meet the file just saved within the two
    // seconds.
    await delay(BETWEEN_SAVES)
    references.push(await timed(checkpoint))
  }

  // The checkpoint store has to finish its work before the folder that holds its storage is
  // removed.
  await checkpoints.settled({ workspacePath, storagePath: folder.path })

  return [
    {
      what: "A page's save in a project of 20,000 files",
      ours: median(saves.slice(2)),
      reference: median(references.slice(2)),
      referenceName: 'a checkpoint of one changed file',
      limit: 2.5,
    },
    { what: "The service's memory for a page's read of 200 MB", ours: grown / MB, unit: 'MB', limit: 32 },
  ]
}
export default bench

/**
 * Writes 1,000 folders of 20 files under 40 areas: level 41 goes to `area 1/level 41`. The files
 * of one folder are written together and the folders one after another, which keeps few files open
 * at once.
 */
async function writeGame(workspace: string) {
  for (let level = 0; level < FOLDERS; level++) {
    const folder = join(workspace, `area ${level % 40}`, `level ${level}`)
    await mkdir(folder, { recursive: true })
    const write = (_: unknown, part: number) =>
      writeFile(join(folder, `part-${part}.ts`), `// ${level} ${part}\n`)
    await Promise.all(Array.from({ length: FILES_PER_FOLDER }, write))
  }
}

/** The most that a process's resident memory grows during `work`, in bytes. */
async function memoryGrowth(pid: number, work: () => Promise<unknown>) {
  // `ps` gives the resident size in units of 1024 bytes.
  const resident = async () =>
    Number((await promisify(execFile)('ps', ['-o', 'rss=', '-p', `${pid}`])).stdout) * 1024
  const before = await resident()
  let peak = before
  const done = work().then(() => true)
  // `done` gives true and the delay gives false, so the loop samples about every 5 ms until the
  // work ends. Work that fails rejects the race and so ends the measurement.
  while (!(await Promise.race([done, delay(5, false)]))) peak = Math.max(peak, await resident())
  // One more sample covers work that ended before the loop took any.
  return Math.max(peak, await resident()) - before
}
