/*
 * Generates a game of 100 MB in a child process, which runs this same module, and packs it here.
 * The first packing is watched for memory and event loop delay; later ones are timed, and the
 * fastest of three is set beside the fastest of `zip`. That order matters, because a packing
 * before the watched one could leave memory behind and raise the starting value.
 */
import { execFile } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { promisify } from 'node:util'
import { createGameArchive } from '../daemon/publish/artifact/archive.ts'
import { PublishMediaOptimizer } from '../daemon/publish/artifact/media-optimizer.ts'
import type { Bench } from './run.ts'

const MB = 1024 ** 2
const ROUNDS = 3
const run = promisify(execFile)

/** Packs a game of 100 MB as publishing does, beside the `zip` program at the same level. */
const bench: Bench = async () => {
  await using stack = new AsyncDisposableStack()
  const folder = stack.adopt(await mkdtemp(join(tmpdir(), 'brivalto-bench-')), (path) =>
    rm(path, { recursive: true }),
  )
  const game = join(folder, 'game')
  // In a process of its own, so that this one's memory is untouched when the packing starts.
  await run(process.execPath, [import.meta.filename, game])

  const before = process.memoryUsage.rss()
  let most = before
  const watch = setInterval(() => (most = Math.max(most, process.memoryUsage.rss())), 10)
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await pack(game)
  delay.disable()
  clearInterval(watch)

  const ours = await fastest(() => pack(game))
  // An archive per round, outside the game's folder, so `zip` starts a new one each time.
  const reference = await fastest(async (round) =>
    run('zip', ['-qr6', join(folder, `${round}.zip`), '.'], { cwd: game }),
  )
  return [
    { what: 'Packing a game of 100 MB, 20 MB of it PNG', ours, reference, referenceName: 'zip -6', limit: 1 },
    { what: 'Memory for packing it', ours: (most - before) / MB, limit: 64, unit: 'MB' },
    { what: 'Longest wait of a request meanwhile', ours: delay.max / 1e6, limit: 50 },
  ]
}
export default bench

// True in the child process that `bench` starts, where this argument is the folder to fill. A mere
// import writes nothing.
if (import.meta.main) await writeGame(process.argv[2]!)

async function pack(game: string) {
  const media = new PublishMediaOptimizer()
  await (await createGameArchive(game, { dataDirectory: dirname(game), media })).dispose()
  await media.close()
}

async function fastest(work: (round: number) => Promise<unknown>) {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const start = performance.now()
    await work(round)
    times.push(performance.now() - start)
  }
  return Math.min(...times)
}

/** 20 MB of painted textures, 40 MB of music, and 40 MB of meshes and levels. */
async function writeGame(folder: string) {
  const { default: sharp } = await import('sharp')
  await mkdir(folder)
  // Adds up the PNG sizes as written, so the total passes 20 MB by less than one texture.
  for (let bytes = 0, number = 0; bytes < 20 * MB; number++) {
    const raw = { width: 256, height: 256, channels: 3 } as const
    // Noise stretched to four times its width leaves neighbouring pixels alike, which noise at
    // full size would not.
    const texture = sharp(randomBytes(256 * 256 * 3), { raw }).resize(1024, 1024)
    bytes += (await texture.png({ adaptiveFiltering: true }).toFile(join(folder, `texture-${number}.png`)))
      .size
  }
  for (let number = 0; number < 10; number++) {
    await writeFile(join(folder, `track-${number}.ogg`), randomBytes(4 * MB))
    // 524,288 floats of 4 bytes make 2 MB, so ten meshes are 20 MB. Rounding to steps of 1/64 lets
    // values repeat.
    const vertices = Float32Array.from(
      { length: MB / 2 },
      (_, index) => Math.round(Math.sin(index / 50 + number) * 4000) / 64,
    )
    await writeFile(join(folder, `mesh-${number}.bin`), vertices)
    // 65,536 tiles of at most 29 characters stay under 2 MB, and the spaces from `padEnd` bring
    // each level to exactly that size.
    const tiles = Array.from(randomBytes(MB / 16), (kind, x) => ({ x, kind: `tile-${kind % 24}` }))
    await writeFile(join(folder, `level-${number}.json`), JSON.stringify(tiles).padEnd(2 * MB))
  }
}
