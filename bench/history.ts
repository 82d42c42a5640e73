/*
 * Times how CheckpointStore takes snapshots, counts changed lines and undoes a turn in a generated
 * project, with git on the same files as reference for the snapshots. The first checkpoints each
 * get a new store and empty storage. Everything after them shares one store and one storage
 * folder, so each step builds on the snapshots and file changes before it and the order cannot be
 * changed freely. The paths from writeGame let the loops pick which files to modify.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { appendFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as delay } from 'node:timers/promises'
import { promisify } from 'node:util'
import { CheckpointStore } from '../daemon/history/checkpoint-store/index.ts'
import type { Bench } from './run.ts'
import { median, timed } from './support/timing.ts'

const FILES = 20_000
const FILES_PER_FOLDER = 20
/** One file in ten is an asset, which hardly compresses; together they make 300 MB. */
const ASSET_BYTES = 120_000
/**
 * A lower limit, as source stops after the word that reaches it. 18,000 sources make about 60 MB
 * beside 240 MB of assets.
 */
const SOURCE_BYTES = 3_300
const FIRST_RUNS = 3
const RUNS = 9
/** The pause between two turns. A file modified within the last two seconds is always re-read. */
const BETWEEN_TURNS = 2_100

const run = promisify(execFile)

/** Checkpoints of a large project beside git on the same files. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    const workspacePath = join(folder, 'game')
    const files = await writeGame(workspacePath)
    const git = (...args: string[]) => run('git', ['-C', workspacePath, ...args])

    const first = { ours: [] as number[], git: [] as number[] }
    // One histogram gathers all first runs. It is enabled just around our snapshots, so git and
    // the clearing up do not count. It records nanoseconds, hence the division by 1e6 in the
    // result.
    const loop = monitorEventLoopDelay({ resolution: 1 })
    for (let index = 0; index < FIRST_RUNS; index++) {
      // Without its old repository git has to hash and store all files again, as our store does
      // with empty storage. The repository of the last round stays and serves the later git
      // commands.
      await rm(join(workspacePath, '.git'), { recursive: true, force: true })
      await git('init', '--quiet')
      first.git.push(await timed(() => git('add', '-A')))
      const storagePath = join(folder, `first ${index}`)
      await mkdir(storagePath)
      loop.enable()
      first.ours.push(await timed(() => new CheckpointStore().snapshot({ workspacePath, storagePath })))
      loop.disable()
      await rm(storagePath, { recursive: true })
    }

    // From here on the store is kept, so later snapshots can profit from what earlier ones left
    // behind.
    const checkpoints = new CheckpointStore()
    const snapshot = () => checkpoints.snapshot({ workspacePath, storagePath: folder })
    await snapshot()
    await snapshot()
    const changed = { ours: [] as number[], git: [] as number[] }
    const unchanged = { ours: [] as number[], git: [] as number[] }
    for (let index = 0; index < RUNS; index++) {
      await delay(BETWEEN_TURNS)
      // Round 0 takes files 0, 1999, 3998 and so on up to 17,991, and the next round starts one
      // further. The ten indexes end in ten different digits, so each round changes one asset and
      // nine sources.
      for (let file = 0; file < 10; file++) await appendFile(files[(file * 1999 + index) % FILES]!, 'changed')
      changed.ours.push(await timed(snapshot))
      // Staging alone records no state of the whole project. The tree that write-tree stores is
      // the counterpart of a snapshot.
      changed.git.push(await timed(() => git('add', '-A').then(() => git('write-tree'))))
      await delay(BETWEEN_TURNS)
      await snapshot()
      await snapshot() // waits for the cache that the first one writes in the background
      unchanged.ours.push(await timed(snapshot))
      unchanged.git.push(await timed(() => git('status', '--short')))
    }

    const before = await snapshot()
    // Indexes 1, 11, 21 up to 4,991 skip the multiples of ten, which are assets, so all 500 files
    // are text with lines to count.
    for (let index = 0; index < 500; index++) await appendFile(files[index * 10 + 1]!, 'changed')
    const after = await snapshot()
    const counting = await timed(() =>
      checkpoints.summarize({ workspacePath, storagePath: folder }, before, after),
    )
    const project = { workspacePath, storagePath: folder }
    await addFiles(join(workspacePath, 'turn'), 3_000, () => source(1))
    const turnEnd = await snapshot()
    // The turn starts at the snapshot named after, which was taken before the 3,000 files were
    // added, and ends at turnEnd.
    const undoing = await timed(() => checkpoints.undo(project, { before: after, after: turnEnd }))
    // New random bytes for each picture, 192 MiB in all, so neither compression nor equal content
    // makes the work smaller.
    await addFiles(join(workspacePath, 'art'), 24, () => randomBytes(8 * 1024 * 1024))
    const pictures = await timed(snapshot)
    return [
      {
        what: 'First checkpoint of 20,000 files (300 MB)',
        ours: median(first.ours),
        reference: median(first.git),
        referenceName: 'git add -A',
      },
      {
        what: 'How long a request waits meanwhile (99 % of all)',
        ours: loop.percentile(99) / 1e6,
        limit: 50,
      },
      {
        what: 'A checkpoint after 10 files changed',
        ours: median(changed.ours),
        reference: median(changed.git),
        referenceName: 'git add -A && git write-tree',
      },
      {
        what: 'A checkpoint with nothing changed',
        ours: median(unchanged.ours),
        reference: median(unchanged.git),
        referenceName: 'git status',
      },
      { what: 'Counting the changed lines of 500 files', ours: counting, limit: 1_000 },
      { what: 'Undoing a turn that added 3,000 files', ours: undoing, limit: 3_000 },
      { what: 'A checkpoint after 24 new pictures of 8 MB', ours: pictures, limit: 2_000 },
    ]
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
export default bench

/**
 * Returns the paths in the order of their index. The callers rely on this: a path at a multiple of
 * ten is an asset.
 */
async function writeGame(folder: string): Promise<string[]> {
  const files: string[] = []
  for (let index = 0; index < FILES; index++) {
    // File 825 belongs to level 41, which lies in area 1. There are 1,000 levels, 25 in each of 40
    // areas.
    const number = Math.floor(index / FILES_PER_FOLDER)
    const parent = join(folder, `area ${number % 40}`, `level ${number}`)
    // Files are written one after another, so making the folder at its first file is enough for
    // the other 19.
    if (index % FILES_PER_FOLDER === 0) await mkdir(parent, { recursive: true })
    const isAsset = index % 10 === 0
    const path = join(parent, isAsset ? `sprite-${index}.png` : `part-${index}.ts`)
    await writeFile(path, isAsset ? randomBytes(ASSET_BYTES) : source(index))
    files.push(path)
  }
  return files
}

/**
 * The folder must not exist yet and its parent must, since mkdir is not recursive here. The
 * content function is called anew for each file.
 */
async function addFiles(folder: string, count: number, content: () => string | Buffer) {
  await mkdir(folder)
  for (let index = 0; index < count; index++) await writeFile(join(folder, `new ${index}`), content())
}

function source(seed: number): string {
  const words = [
    'const',
    'player',
    'enemy',
    'update',
    '(velocity)',
    '=>',
    'scene',
    'return',
    'position',
    '\n',
  ]
  let text = `// Part ${seed}\n`
  // A multiplicative random generator, so the same seed gives the same text. It starts at seed + 1
  // because a value of zero would stay zero. Products stay below 2^53 and are therefore exact.
  // Seed 0 runs through 1, 48271 and 182605794, which pick "player", "player" and "(velocity)".
  for (let value = seed + 1; text.length < SOURCE_BYTES; value = (value * 48271) % 2147483647) {
    text += `${words[value % words.length]} `
  }
  return text
}
