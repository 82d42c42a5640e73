/*
 * Loads a generated game over HTTP from three helper processes: the server under test, `sirv` on
 * the same folder, and a proxy in front of the first. Rounds of each pair alternate and give
 * medians for the small files, the large file and single requests. The proxy's memory is then read
 * before and after one more large file. The helpers are told to end before the folder is removed.
 */
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, open, rm, writeFile } from 'node:fs/promises'
import { Agent, get } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Bench } from './run.ts'
import { forkHelper } from './support/helper-program.ts'
import { median } from './support/timing.ts'

const FILES = 500
const CONNECTIONS = 8
const LARGE_MB = 512

/** How quickly a game's files reach its pages, and what the proxy in front of them costs. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  // The game is complete before a server starts, which matters for `sirv`, as it reads the folder
  // once.
  const paths = await writeGame(folder)
  const [ours, sirv] = [await startServer('ours', folder), await startServer('sirv', folder)]
  const proxy = await startServer('proxy', ours.url)
  try {
    const [small, reference] = await alternating(
      () => loadAll(ours.url, paths),
      () => loadAll(sirv.url, paths),
      24,
    )
    const [large, largeReference] = await alternating(
      () => load(ours.url, '/large.bin'),
      () => load(sirv.url, '/large.bin'),
    )
    const [direct, proxied] = await alternating(
      () => delay(ours.url, paths),
      () => delay(proxy.url, paths),
    )
    // This first load lets the proxy take the memory it keeps after such a file, so that the
    // growth measured below leaves it out.
    await load(proxy.url, '/large.bin')
    const before = await proxy.memory()
    await load(proxy.url, '/large.bin')
    const grown = Math.max((await proxy.memory()) - before, 0) / 2 ** 20
    return [
      {
        what: `${FILES} files of a plain game over ${CONNECTIONS} connections`,
        ours: small,
        reference,
        referenceName: 'sirv, which reads the folder once',
      },
      { what: `A file of ${LARGE_MB} MB`, ours: large, reference: largeReference, referenceName: 'sirv' },
      {
        what: 'What the preview proxy adds to a request',
        ours: proxied - direct,
        limit: 1,
      },
      {
        what: `Memory that the proxy takes for another file of ${LARGE_MB} MB`,
        ours: grown,
        limit: 32,
        unit: 'MB',
      },
    ]
  } finally {
    for (const { child } of [ours, sirv, proxy]) child.kill()
    await rm(folder, { recursive: true, force: true })
  }
}
export default bench

/** Scripts and images of the usual sizes, and one large file. */
async function writeGame(folder: string): Promise<string[]> {
  await mkdir(join(folder, 'assets'))
  const names = Array.from({ length: FILES }, (_, index) => `/assets/${index}.${index % 2 ? 'js' : 'png'}`)
  // Sizes run from 500 bytes to 74,000 (500 + 49 × 1,500) and repeat after 50 files, about 18.6 MB
  // in all.
  await Promise.all(
    names.map((name, index) => writeFile(join(folder, name), Buffer.alloc(500 + (index % 50) * 1500, 'x'))),
  )
  await using large = await open(join(folder, 'large.bin'), 'w')
  const piece = Buffer.alloc(2 ** 20, 'x')
  for (let written = 0; written < LARGE_MB; written++) await large.write(piece)
  return names
}

/**
 * `source` is the game's folder for the two servers and an address for the proxy. The first
 * message from the child is its own address.
 */
async function startServer(kind: 'ours' | 'sirv' | 'proxy', source: string) {
  const child = forkHelper(new URL('support/preview-server.ts', import.meta.url), [kind, source])
  const { url } = await answer<{ url: string }>(child)
  return {
    child,
    url,
    // `answer` takes whichever message comes next, so two of these calls must not overlap.
    async memory() {
      child.send('memory')
      return (await answer<{ memory: number }>(child)).memory
    },
  }
}

async function answer<T>(child: ChildProcess): Promise<T> {
  return ((await once(child, 'message')) as [T])[0]
}

/**
 * The median of several rounds for each side. They alternate, so that machine load affects both. The best round of each
 * would be a matter of luck: on a busy machine, its ratio for the small files was anything from 0.6 to 1.8.
 */
async function alternating(ours: () => Promise<number>, other: () => Promise<number>, count = 8) {
  const rounds: [number, number][] = []
  for (let round = 0; round < count; round++) rounds.push([await ours(), await other()])
  return [median(rounds.map(([time]) => time)), median(rounds.map(([, time]) => time))] as const
}

/**
 * The limit holds for each host and port, so each server gets up to eight connections, and further
 * requests wait in the agent.
 */
const agent = new Agent({ keepAlive: true, maxSockets: CONNECTIONS })

async function loadAll(url: string, paths: string[]) {
  const started = performance.now()
  await Promise.all(paths.map((path) => load(url, path)))
  return performance.now() - started
}

/** The median latency of one request on an idle server. */
async function delay(url: string, paths: string[]) {
  const times: number[] = []
  // One after another, so that no request waits for a free connection.
  for (const path of paths) times.push(await load(url, path))
  return median(times)
}

function load(url: string, path: string): Promise<number> {
  const started = performance.now()
  return new Promise((resolve, reject) => {
    get(url + path, { agent }, (response) => {
      // The body is thrown away as it arrives. Unread, it would never reach `end`, and the
      // connection would stay taken.
      response.resume().once('end', () => resolve(performance.now() - started))
    }).once('error', reject)
  })
}
