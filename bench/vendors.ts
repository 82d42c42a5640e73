import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { moveVendorSettings } from '../daemon/app/vendor-settings.ts'
import { KeyProtection } from '../daemon/core/settings/key-protection.ts'
import { MAX_MODEL_BYTES } from '../daemon/media/model3d/model3d.ts'
import { parseChunkedResponse } from '../daemon/media/vendors/audio/speech-stream.ts'
import type { ToolRequest } from '../daemon/tools/runner/tool-request.ts'
import { largeGlb } from '../tests/support/media/glb.ts'
import {
  startVendorServer,
  VENDOR_KEY,
  type VendorServer,
} from '../tests/support/media/vendor-server/index.ts'
import { FILES, speechStream } from '../tests/support/media/vendor-server/protocols.ts'
import { startRunnerProcess } from '../tests/support/media/vendor-server/runner-process.ts'
import type { Bench, Measurement } from './run.ts'
import { timed } from './support/timing.ts'

const MIB = 2 ** 20
const RUNS = 5
const OTHER_FILES = 200
const CHUNK_BYTES = 64 * 1024
const WAITING_TASKS = 20
const WAIT_MS = 20_000
const REQUEST: ToolRequest = {
  operation: 'text',
  prompt: 'A fox',
  images: [],
  texture: false,
  model: { provider: 'meshy', id: 'meshy-7.1' },
}

type Runner = Awaited<ReturnType<typeof startRunnerProcess>>

const bench: Bench = async () => [
  await startWithoutKeys(),
  await speech('in pieces of 4 KiB', 4096),
  await speech('as one line', Infinity),
  ...(await withRunner(largeModel)),
  ...(await withRunner(waitingTasks)),
]
export default bench

/** What the move of vendors' settings to their plugins adds to the start of a service that has none. */
async function startWithoutKeys(): Promise<Measurement> {
  const dataDirectory = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    for (let file = 0; file < OTHER_FILES; file++)
      await writeFile(join(dataDirectory, `file-${file}.json`), '{}')
    const keyProtection = new KeyProtection(dataDirectory)
    const needs = { dataDirectory, keyProtection, reviewedReleases: [], safeMode: false }
    return {
      what: 'Looking for vendor settings to move, at a start without any',
      ours: await timed(() => moveVendorSettings(needs)),
      limit: 10,
    }
  } finally {
    await rm(dataDirectory, { recursive: true })
  }
}

async function speech(form: string, pieceBytes: number): Promise<Measurement> {
  const stream = speechStream(Buffer.alloc(32 * MIB, 'speech'), pieceBytes)
  const chunks = Array.from({ length: Math.ceil(stream.length / CHUNK_BYTES) }, (_, index) =>
    stream.subarray(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES),
  )
  const answer = () => new Response(ReadableStream.from(chunks))
  const plain = async () => {
    const lines = Buffer.from(await answer().arrayBuffer())
      .toString()
      .split('\n')
    return Buffer.concat(lines.map((line) => Buffer.from(JSON.parse(line).data ?? '', 'base64')))
  }
  return {
    what: `32 MiB of streamed speech ${form}`,
    ...(await sideBySide(
      () => timed(() => parseChunkedResponse(answer())),
      () => timed(plain),
    )),
    referenceName: 'parsing and decoding its lines',
    limit: 1.5,
  }
}

async function largeModel(runner: Runner, vendors: VendorServer): Promise<Measurement[]> {
  let jobs = 0
  let doneAt = 0
  vendors.beforeAnswer(({ line }) => line.startsWith('GET /openapi/') && (doneAt = performance.now()))
  const generate = async () => {
    await runner.call('generate', 'image-to-3d', REQUEST, `job-${++jobs}`)
    return performance.now() - doneAt
  }
  await generate() // a small model loads the libraries
  vendors.results.model = await largeGlb(MAX_MODEL_BYTES)
  const { rss } = await runner.call('usage')
  await generate()
  const { peakRss } = await runner.call('usage')
  return [
    {
      what: 'A 100 MiB model from "done" to the saved asset',
      ...(await sideBySide(generate, () => timed(() => runner.call('download', `${FILES}/model/large`)))),
      referenceName: 'downloading it to a file',
      limit: 2,
    },
    { what: 'Further memory for that model', ours: (peakRss - rss) / MIB, unit: 'MiB', limit: 300 },
  ]
}

async function waitingTasks(runner: Runner, vendors: VendorServer): Promise<Measurement[]> {
  for (let task = 1; task <= WAITING_TASKS; task++) {
    vendors.answer(
      `GET /openapi/v2/tasks/task-${task}`,
      ...Array.from({ length: 100 }, () => ({ status: 'IN_PROGRESS' })),
    )
    runner.call('generate', 'image-to-3d', REQUEST, `job-${task}`).catch(() => {}) // ends with the process
  }
  await delay(WAIT_MS) // V8 collects the garbage of the start meanwhile, which takes 300 ms
  const { cpu: before } = await runner.call('usage')
  await delay(WAIT_MS)
  const { cpu: after } = await runner.call('usage')
  const busyMs = (after.user + after.system - before.user - before.system) / 1000
  return [{ what: '20 waiting Meshy tasks', ours: (100 * busyMs) / WAIT_MS, unit: '% of a core', limit: 1 }]
}

async function withRunner(measure: (runner: Runner, vendors: VendorServer) => Promise<Measurement[]>) {
  const dataDirectory = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    await using vendors = await startVendorServer()
    await using runner = await startRunnerProcess(dataDirectory, vendors)
    await runner.call('connect', VENDOR_KEY)
    return await measure(runner, vendors)
  } finally {
    await rm(dataDirectory, { recursive: true, force: true })
  }
}

/** The best time of each, taken in turns. */
async function sideBySide(ours: () => Promise<number>, reference: () => Promise<number>) {
  const best = { ours: Infinity, reference: Infinity }
  for (let run = 0; run < RUNS; run++) {
    best.ours = Math.min(best.ours, await ours())
    best.reference = Math.min(best.reference, await reference())
  }
  return best
}
