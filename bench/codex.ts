/*
 * Measures how late the text of a tool reaches a client while one or many conversations run, and
 * how many tool processes five of them need. The fake tool is driven from this process and sends
 * the current time as its text. The text passes through the service and comes back on an event
 * stream, where its age is computed. Both ends read the same clock, so the difference is the
 * delay.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { readEventStream } from '../renderer/client/event-stream.ts'
import { installFakeCodex, type FakeCodex } from '../tests/outside-agents/codex/fake-codex.ts'
import type { Measurement } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { median } from './support/timing.ts'

const CONVERSATIONS = 20
const RUNS = 5
/**
 * 200 pieces 10 ms apart make a turn of at least two seconds, long enough for the conversations to
 * overlap.
 */
const PIECES = 200
const PIECE_INTERVAL = 10

type Service = Awaited<ReturnType<typeof startBenchService>>
/** Runs a turn, and resolves to the delay of each of its text deltas. */
type Talk = () => Promise<number[]>

/** Conversations on a fake Codex. The delays include the fake's own hop, from this process to the tool's. */
export default async function bench(): Promise<Measurement[]> {
  // Cleans up in reverse order: first the service stops, then the fake closes, and last the folder
  // that holds it is removed.
  await using stack = new AsyncDisposableStack()
  const bin = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  stack.defer(() => rm(bin, { recursive: true }))
  const codex = await installFakeCodex(bin)
  stack.defer(() => codex.close())
  const service = stack.use(await startBenchService({ BRIVALTO_AGENT_PATH: bin }))
  await service.send('/agent-runtimes/codex-cli', { enabled: true }, 'PATCH')
  const talks: Talk[] = []
  while (talks.length < CONVERSATIONS) talks.push(await openConversation(service))

  // The delays of this round are not used. It starts the tool for five conversations, so that its
  // processes can be counted before the others talk, and the next round does not include that
  // start.
  await deltaDelays(codex, talks.slice(0, 5))
  const processes = codex.servers.filter(({ isRunning }) => isRunning).length
  const alone = await deltaDelays(codex, talks.slice(0, 1))
  const slowest: number[] = []
  // The delays are sorted, so the last is the worst of 4,000: 20 conversations with 200 pieces
  // each.
  for (let run = 0; run < RUNS; run++) slowest.push((await deltaDelays(codex, talks)).at(-1)!)
  return [
    {
      what: "A tool's text reaches an open event stream",
      ours: alone[Math.floor(alone.length * 0.95)]!,
      limit: 10,
    },
    {
      what: `The slowest piece while ${CONVERSATIONS} Codex conversations run`,
      ours: median(slowest), // machine load can delay any single run
      limit: 50,
    },
    { what: 'Five Codex conversations use', ours: processes, unit: 'processes', limit: 1 },
  ]
}

/**
 * Gives each conversation its own project and event stream. `create` returns the path of what it
 * made, so the conversation's path extends that of its project. The stream is opened before the
 * first turn and serves all later ones.
 */
async function openConversation({ send }: Service): Promise<Talk> {
  const create = async (path: string, body: object) =>
    `${path}/${((await (await send(path, body)).json()) as { id: string }).id}`
  const project = await create('/projects', { name: 'Game' })
  const conversation = await create(`${project}/conversations`, {
    model: { provider: 'codex-cli', id: 'sol' },
  })
  const delays: number[] = []
  let finished = Promise.withResolvers<number[]>()
  const onFrame = (frame: string) => {
    // Matches only text that starts with a number and a space, as `tellTime` writes it. If several
    // pieces arrive joined in one delta, the first and oldest time counts.
    const sentAt = /"delta":"([\d.]+) "/.exec(frame)?.[1]
    if (sentAt) delays.push(performance.now() - Number(sentAt))
    // `splice(0)` hands over the delays and empties the list, so the next turn starts from
    // nothing.
    if (frame.includes('"agent.completed"')) finished.resolve(delays.splice(0))
    if (frame.includes('"agent.error"')) finished.reject(new Error(frame))
  }
  const { body } = await send(`${project}/events`)
  readEventStream(body!, onFrame, new AbortController().signal).catch(() => {}) // ends with the service
  return async () => {
    // Replaced before the request is sent, as the turn could end before its answer arrives.
    // `onFrame` reads the variable anew for each frame and so settles the promise of the current
    // turn.
    finished = Promise.withResolvers()
    await send(`${conversation}/turns`, { prompt: 'Tell me the time' })
    return finished.promise
  }
}

/** The sorted delays of all text deltas while these conversations run a turn at once. */
async function deltaDelays(codex: FakeCodex, talks: Talk[]): Promise<number[]> {
  // `tellTime` is called first, so that it is already waiting when the turn starts. With several
  // conversations it does not matter who gets which turn, since each of them is told the same
  // number of pieces.
  const delays = await Promise.all(
    talks.map(async (talk) => (await Promise.all([tellTime(codex), talk()]))[1]),
  )
  return delays.flat().toSorted((a, b) => a - b)
}

async function tellTime(codex: FakeCodex) {
  const turn = await codex.nextTurn()
  for (let piece = 0; piece < PIECES; piece++) {
    turn.say(`${performance.now().toFixed(2)} `)
    await delay(PIECE_INTERVAL)
  }
  turn.end()
}
