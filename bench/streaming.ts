/*
 * Measures how long pieces of a model's text take to reach an open event stream: with one
 * conversation, with twenty at once, and while a large 3D model is being saved. A helper process
 * plays the model and reports the delays, and the service runs in another process. The helper must
 * have given its address before the service can be told of the provider, and must have answered
 * about the event streams before the first turn. Each measurement then starts turns over HTTP and
 * collects one report for each conversation.
 */
import type { ChildProcess } from 'node:child_process'
import { on, once } from 'node:events'
import { glob, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { ProjectRecord } from '#shared/projects/project-record.ts'
import { MAX_MODEL_BYTES } from '../daemon/media/model3d/model3d.ts'
import { startDaemon } from '../desktop/service/start-daemon.ts'
import { CLOUD_SESSION, serveCloud } from '../tests/support/media/cloud-server.ts'
import { largeGlb } from '../tests/support/media/glb.ts'
import { solidImage } from '../tests/support/media/sample-media.ts'
import { isolatedEnvironment } from '../tests/support/service-environment.ts'
import type { Bench } from './run.ts'
import { forkHelper } from './support/helper-program.ts'
import { median } from './support/timing.ts'

const TOKEN = 'bench'
const CONVERSATIONS = 20
const RUNS = 5
const MAX_TURNS_PER_MODEL = 30

/** How soon the text that a model writes reaches whoever follows the conversation. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  const model = forkHelper(new URL('support/timed-model.ts', import.meta.url))
  const [{ baseUrl }] = (await once(model, 'message')) as [{ baseUrl: string }]
  using cloud = await serveCloud()
  using isolated = isolatedEnvironment()
  // The service runs in its own process, as in production.
  const service = await startDaemon({
    daemonEntry: fileURLToPath(new URL('../daemon/main.mjs', import.meta.url)),
    token: TOKEN,
    dataDirectory: folder,
    allowedOrigins: [],
    environment: { ...isolated.environment, CLOUD_API_URL: cloud.url },
    echo: false,
  }).catch((error: unknown) => {
    // The "finally" below only covers what follows a successful start, so the helper has to be
    // ended here.
    model.kill()
    throw error
  })
  try {
    const { url } = service.runtime
    await post(`${url}/settings/models/providers/custom`, timedProvider(baseUrl))
    const projects: string[] = []
    for (let count = 0; count < CONVERSATIONS; count++)
      projects.push(`${url}/projects/${(await post(`${url}/projects`, { name: `Game ${count}` })).id}`)
    model.send({ streams: projects.map((project) => `${project}/events`), token: TOKEN })
    await once(model, 'message')

    await deltaDelays(model, projects.slice(0, 1)) // the first run loads the agent framework's providers
    const alone = await deltaDelays(model, projects.slice(0, 1))
    const slowest: number[] = []
    // The delays come sorted, so the last is the slowest. The median of five runs keeps one bad
    // run from deciding the result.
    for (let run = 0; run < RUNS; run++) slowest.push((await deltaDelays(model, projects)).at(-1)!)

    cloud.model = await largeGlb(MAX_MODEL_BYTES)
    await post(`${url}/cloud/session`, CLOUD_SESSION, 'PUT')
    const besideModel: number[] = []
    for (let run = 0; run < RUNS; run++) besideModel.push(await slowestBesideModel(model, url, projects[0]!))
    // The first row is the 95th percentile: of 200 sorted delays it takes the one at index 190.
    return [
      {
        what: 'A piece of text reaches an open event stream',
        ours: alone[Math.floor(alone.length * 0.95)]!,
        limit: 10,
      },
      {
        what: `The slowest piece while ${CONVERSATIONS} conversations run`,
        ours: median(slowest),
        limit: 50,
      },
      {
        what: 'The slowest piece while a 100 MiB model is downloaded, inspected and saved',
        ours: median(besideModel),
        limit: 50,
      },
    ]
  } finally {
    model.kill()
    // The service is stopped before its data folder is removed.
    await service.stop()
    await rm(folder, { recursive: true, force: true })
  }
}
export default bench

/** The sorted delays of all text deltas while a new conversation runs in each project. */
async function deltaDelays(model: ChildProcess, projects: string[]): Promise<number[]> {
  // Listening starts before any turn is posted, since "on" queues messages and a report that comes
  // early would otherwise be lost.
  const finished = on(model, 'message')
  await Promise.all(
    projects.map(async (project) => {
      const { id } = await post(`${project}/conversations`, {})
      await post(`${project}/conversations/${id}/turns`, { prompt: 'Tell me the time' })
    }),
  )
  const delays: number[] = []
  // One report is expected for each project. They are counted, not matched to projects, so their
  // order doesn't matter.
  for (let count = 0; count < projects.length; count++) {
    const { value } = (await finished.next()) as { value: [{ delays: number[] }] }
    delays.push(...value[0].delays)
  }
  // Removes the listener, which would otherwise stay on the helper after every call.
  await finished.return?.()
  return delays.toSorted((a, b) => a - b)
}

/** Streams text in `talking` until another project's agent has generated a 3D model. */
async function slowestBesideModel(model: ChildProcess, url: string, talking: string): Promise<number> {
  // A new project each time, so that the search for a saved file below can't find the one of an
  // earlier run.
  const { id, workspacePath } = await post<ProjectRecord>(`${url}/projects`, { name: 'Fox' })
  await writeFile(join(workspacePath, 'fox.png'), await solidImage(8, 8).png().toBuffer())
  const conversations = `${url}/projects/${id}/conversations`
  // This waits for the answer to the request, not for the 3D model, so the text below streams
  // while it is being made.
  await post(`${conversations}/${(await post(conversations, {})).id}/turns`, { prompt: 'Make a 3D model' })

  let slowest = 0
  // The number of turns is bounded, so a model that is never saved ends in an error instead of an
  // endless loop.
  for (let turn = 0; turn < MAX_TURNS_PER_MODEL; turn++) {
    slowest = Math.max(slowest, ...(await deltaDelays(model, [talking])))
    // Looked for after each turn, so the delays of the turn during which the file appeared are
    // included.
    const saved = await Array.fromAsync(glob('.brivalto/media/generated/*.glb', { cwd: workspacePath }))
    if (saved.length > 0) return slowest
  }
  throw new Error('The 3D model was not saved')
}

async function post<Answer = { id: string }>(url: string, body: object, method = 'POST'): Promise<Answer> {
  const headers = { authorization: `Bearer ${TOKEN}`, 'content-type': 'application/json' }
  const response = await fetch(url, { method, headers, body: JSON.stringify(body) })
  if (!response.ok) throw new Error(`${url} answered ${response.status}: ${await response.text()}`)
  // A 204 has no body, and parsing it as JSON would throw.
  return (response.status === 204 ? undefined : await response.json()) as Answer
}

function timedProvider(baseUrl: string) {
  const api = 'openai-completions'
  const limits = { contextWindow: 100_000, maxTokens: 4096 }
  const model = { id: 'timed', name: 'Timed', api, ...limits, reasoning: false, supportsImages: false }
  return { name: 'Timed', api, baseUrl, authentication: 'none', models: [model] }
}
