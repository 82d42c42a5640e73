/*
 * Writes one package of random files into a temporary folder and times its indexing there. The
 * first run is kept apart from the nine after it, whose median is set beside that of `sha256sum`
 * over the same files. An event loop monitor runs during the indexing, and the folder is removed
 * even when a run fails.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { promisify } from 'node:util'
import { indexPluginPackage } from '../daemon/plugins/packages/index.ts'
import { writePlugin } from '../tests/plugins/plugin-folders.ts'
import type { Bench } from './run.ts'
import { median, timed } from './support/timing.ts'

/** With their 10 folders and the manifest, just within both of a package's limits. */
const FILES = 4988
/**
 * 4,988 files of 10,500 bytes make 52,374,000 bytes, 54,800 fewer than 50 MiB.
 */
const FILE_BYTES = 10_500
const RUNS = 9

/** Indexing the largest package that is allowed. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    const names = Array.from({ length: FILES }, (_, index) => `${index % 10}/${index}.bin`)
    await writePlugin(folder, {
      files: Object.fromEntries(names.map((name) => [name, randomBytes(FILE_BYTES)])),
    })
    // A refused package could end early and look fast, so it fails the benchmark instead.
    const index = async () => {
      if (!(await indexPluginPackage(folder)).ok) throw new Error('The measured package is not valid.')
    }

    const loop = monitorEventLoopDelay({ resolution: 1 })
    loop.enable()
    const first = await timed(index)
    const [ours, theirs]: [number[], number[]] = [[], []]
    for (let run = 0; run < RUNS; run++) ours.push(await timed(index))
    // Stopped before `sha256sum` runs, so that `loop.max` covers the indexing alone, the first run
    // included.
    loop.disable()
    for (let run = 0; run < RUNS; run++) {
      theirs.push(await timed(() => promisify(execFile)('sha256sum', names, { cwd: folder })))
    }

    const against = { reference: median(theirs), referenceName: 'sha256sum' }
    return [
      {
        what: 'Indexing a plugin package of 5,000 files and 50 MiB',
        ours: median(ours),
        ...against,
        limit: 1.5,
      },
      { what: 'The same while the thread starts and loads the checks', ours: first, ...against },
      { what: 'The longest that a request waits meanwhile', ours: loop.max / 1e6, limit: 50 },
    ]
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
export default bench
