import { fork, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm } from 'node:fs/promises'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Model } from '@earendil-works/pi-ai'
import type { RuntimeEventBus } from '#shared/core/events.ts'
import { EventStreams } from '../daemon/core/http/event-stream.ts'
import { createHttpServer } from '../daemon/core/http/http-server.ts'
import { startAgentFixture } from '../tests/support/agent-fixture.ts'
import type { Bench } from './run.ts'

/** How soon the text that a model writes reaches whoever follows the conversation. */
const bench: Bench = async () => {
  const [alone, crowded] = [await deltaDelays(1), await deltaDelays(20)]
  return [
    {
      what: 'A piece of text reaches an open event stream',
      ours: alone[Math.floor(alone.length * 0.95)]!,
      reference: 10,
      referenceName: 'promised limit',
    },
    {
      what: 'The slowest piece while 20 conversations run',
      ours: crowded.at(-1)!,
      reference: 50,
      referenceName: 'promised limit',
    },
  ]
}
export default bench

/** Of every piece, the quickest first. */
async function deltaDelays(conversations: number): Promise<number[]> {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  const model = fork(fileURLToPath(new URL('support/timed-model.ts', import.meta.url)))
  try {
    const { baseUrl } = await answer<{ baseUrl: string }>(model)
    await using agents = await startAgentFixture(folder, { session: { model: timedModel(baseUrl) } })
    await run(agents, 1) // the first run loads the agent framework's providers
    await using events = await followEvents(agents.events)
    model.send({ events: events.url, answers: conversations })
    await answer(model)
    const measured = answer<{ delays: number[] }>(model)
    await run(agents, conversations)
    return (await measured).delays.toSorted((a, b) => a - b)
  } finally {
    model.kill()
    await rm(folder, { recursive: true, force: true })
  }
}

async function answer<T>(model: ChildProcess): Promise<T> {
  const [message] = (await once(model, 'message')) as [T]
  return message
}

async function run(
  { agents, conversations, project }: Awaited<ReturnType<typeof startAgentFixture>>,
  count: number,
) {
  const started = await Promise.all(Array.from({ length: count }, () => conversations.create(project)))
  await Promise.all(
    started.map((stored) => agents.prompt(project, stored, { prompt: 'Tell me the time' }).result),
  )
}

async function followEvents(bus: RuntimeEventBus) {
  const server = createHttpServer()
  const streams = new EventStreams()
  server.get('/events', (request, reply) => {
    const stream = streams.open(request, reply)
    stream.keepOpen(
      bus.subscribeAll((event) => stream.send({ id: event.id, event: event.type, data: event })),
    )
  })
  await server.listen({ port: 0, host: '127.0.0.1' })
  return {
    url: `http://127.0.0.1:${(server.server.address() as AddressInfo).port}/events`,
    async [Symbol.asyncDispose]() {
      streams.closeAll()
      await server.close()
    },
  }
}

function timedModel(baseUrl: string): Model<'openai-completions'> {
  return {
    id: 'timed',
    name: 'Timed',
    api: 'openai-completions',
    provider: 'test',
    baseUrl,
    reasoning: false,
    input: ['text'],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow: 100_000,
    maxTokens: 4096,
  }
}
