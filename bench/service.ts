/*
 * Times how soon the service and a one-line HTTP server give their first answer, reads the memory
 * each then holds, and measures how fast one event reaches many open streams. The two servers are
 * child processes started in turn on the same port, so one has to be closed before the next can
 * listen. The event measurement needs neither of them: it builds a server, an event bus and
 * streams inside this process, on a port that the system picks.
 */
import { spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { EventStreams } from '../daemon/core/http/event-stream.ts'
import { createHttpServer } from '../daemon/core/http/http-server.ts'
import { RuntimeEventBus } from '../shared/core/events.ts'
import { isolatedEnvironment } from '../tests/support/service-environment.ts'
import type { Measurement } from './run.ts'
import { median } from './support/timing.ts'

const ENTRY = fileURLToPath(new URL('../daemon/main.mjs', import.meta.url))
/**
 * It answers every path with status 200, so the poll of "/health" succeeds here too.
 */
const BAREST_SERVER = `require('node:http').createServer((_, response) => response.end('{}')).listen(PORT, '127.0.0.1')`
const RUNS = 5
const STREAMS = 50
const EVENTS = 200

/** The service's start time and memory, against a minimal server. */
export default async function measureService(): Promise<Measurement[]> {
  // The number, from 45000 to 45999, is fixed beforehand because both the child and the poll must
  // know it.
  const port = 45_000 + Math.floor(Math.random() * 1000)
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  using isolated = isolatedEnvironment({
    DAEMON_PORT: String(port),
    BRIVALTO_DATA_DIR: folder,
    BRIVALTO_DAEMON_TOKEN: 'bench',
  })
  try {
    const ours = await startRepeatedly(
      () => spawn(process.execPath, [ENTRY], { env: isolated.environment }),
      port,
    )
    const barest = await startRepeatedly(
      () => spawn(process.execPath, ['-e', BAREST_SERVER.replace('PORT', String(port))]),
      port,
    )
    return [
      { what: 'Start to the first answer', ours: ours.start, limit: 1000 },
      {
        what: 'Start to the first answer',
        ours: ours.start,
        reference: barest.start,
        referenceName: 'barest server',
        limit: 3,
      },
      { what: 'Memory when idle', ours: ours.memory, limit: 130, unit: 'MB' },
      {
        what: 'Memory when idle',
        ours: ours.memory,
        reference: barest.memory,
        referenceName: 'barest server',
        unit: 'MB',
      },
      await measureFanOut(),
    ]
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

async function startRepeatedly(start: () => ChildProcess, port: number) {
  const times: number[] = []
  let memory = 0
  // Six starts give five times, since run 0 is left out; the memory is that of the last start.
  for (let run = 0; run <= RUNS; run++) {
    const started = performance.now()
    const service = start()
    while (!(await answers(port))) await new Promise((resolve) => setTimeout(resolve, 5))
    // The first start builds and compiles.
    if (run > 0) times.push(performance.now() - started)
    // A second of rest, so that the memory is read after the work of starting and not during it.
    await new Promise((resolve) => setTimeout(resolve, 1000))
    memory = await residentMegabytes(service.pid!)
    service.kill()
    // The next start listens on the same port, so this process must be gone first.
    await once(service, 'close')
  }
  return { start: median(times), memory }
}

function answers(port: number) {
  const options = { port, host: '127.0.0.1', path: '/health', headers: { authorization: 'Bearer bench' } }
  // A refused connection resolves to false instead of rejecting, which lets the caller simply ask
  // again. Reading the body to its end with "resume" frees the connection.
  return new Promise<boolean>((resolve) => {
    get(options, (response) => resolve(response.resume().statusCode === 200)).on('error', () =>
      resolve(false),
    )
  })
}

async function residentMegabytes(pid: number) {
  // The kernel gives this figure in kB, so 90000 becomes 90 MB. Needs Linux.
  const status = await readFile(`/proc/${pid}/status`, 'utf8')
  return Number(/VmRSS:\s+(\d+)/.exec(status)?.[1]) / 1000
}

/** From publishing an event until the last of many open streams has it. */
async function measureFanOut(): Promise<Measurement> {
  const events = new RuntimeEventBus()
  const streams = new EventStreams()
  const server = createHttpServer()
  server.get('/events', async (request, reply) => {
    const stream = streams.open(request, reply)
    stream.keepOpen(
      events.subscribe('p', (event) => stream.send({ id: event.id, event: event.type, data: event })),
    )
    return reply
  })
  await server.listen({ port: 0, host: '127.0.0.1' })
  const { port } = server.server.address() as AddressInfo

  let arrived = 0
  let complete = () => {}
  await Promise.all(
    Array.from({ length: STREAMS }, async () => {
      const [response] = await once(get({ port, host: '127.0.0.1', path: '/events' }), 'response')
      response.on('data', (chunk: Buffer) => {
        // Only chunks with an event's id count, so other output on a stream is ignored. The
        // fiftieth arrival ends the round.
        if (chunk.includes('id: ') && ++arrived === STREAMS) complete()
      })
    }),
  )
  const times: number[] = []
  for (let count = 0; count < EVENTS; count++) {
    arrived = 0
    // Set before publishing, so that the last arrival finds this round's "complete". Waiting for
    // all streams before the next event is what allows "arrived" to start from 0 again.
    const all = new Promise<void>((resolve) => (complete = resolve))
    const published = performance.now()
    events.publish('p', 'item.agentMessage.delta', { itemId: 'i', delta: 'word' })
    await all
    times.push(performance.now() - published)
  }
  // Streams that stay open would hold up the closing of the server.
  streams.closeAll()
  await server.close()
  return {
    what: `An event reaches ${STREAMS} streams`,
    ours: median(times),
    limit: 5,
  }
}
