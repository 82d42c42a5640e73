/*
 * Measures the service's plugin market from outside, by starting the daemon against plugin hosts
 * run by this process. It covers the first listing of a large index, adding a large package while
 * other requests go on, a save in a development folder, and a start while the market stays silent.
 * `startService` gives each measurement its daemon and a small client. Data directories are reused
 * within a measurement where a later start has to find what an earlier one stored.
 */
import { execFile } from 'node:child_process'
import { createHash, randomBytes } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import type { PluginSource } from '#shared/plugins/market/sources.ts'
import type { IndexedVersion } from '../daemon/plugins/market/listing/market-index.ts'
import { startDaemon } from '../desktop/service/start-daemon.ts'
import { INDEX_URL, startPluginHosts } from '../tests/plugins/market/plugin-hosts.ts'
import { writePlugin } from '../tests/plugins/plugin-folders.ts'
import { isolatedEnvironment } from '../tests/support/service-environment.ts'
import type { Bench, Measurement } from './run.ts'
import { median, timed } from './support/timing.ts'

const ENTRY = fileURLToPath(new URL('../daemon/main.mjs', import.meta.url))
const RUNS = 5
const run = promisify(execFile)

type Hosts = Awaited<ReturnType<typeof startPluginHosts>>
type Service = Awaited<ReturnType<typeof startService>>

/** The real service against a market that it reaches over TLS, through a proxy in this process. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  // The hosts are disposed when the `try` block is left, so the folder is removed after they have
  // closed.
  try {
    await using hosts = await startPluginHosts(folder)
    // The measurements run in order, and the silent market has to be last: it replaces the answers
    // of the shared hosts and does not restore them.
    return [
      await firstListing(hosts, join(folder, 'listing')),
      ...(await adding(hosts, join(folder, 'adding'))),
      await silentMarket(hosts, join(folder, 'start')),
    ]
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
export default bench

/** After a start, from the copy on disk. 2,000 plugins with 10 versions each. */
async function firstListing(hosts: Hosts, dataDirectory: string): Promise<Measurement> {
  const url = 'https://market.test/large/index.json'
  const versions = Array.from({ length: 20_000 }, (_, number) => indexedVersion(number))
  let text = ''
  // The callback fills the index in place and also keeps its JSON, so the reference parses the
  // text that the market was given.
  await hosts.change((index) => (text = JSON.stringify(Object.assign(index, { versions }))), 'large')
  await writeFile(`${dataDirectory}.json`, text)
  // In a new process, as the service's parsing is.
  const parse = `const text = fs.readFileSync(process.argv[1], 'utf8'), start = performance.now()
    JSON.parse(text), console.log(String(performance.now() - start))`

  const [ours, theirs]: [number[], number[]] = [[], []]
  // One round more than `RUNS`: six starts give five listing times and six parsing times.
  for (let round = 0; round <= RUNS; round++) {
    await using service = await startService(hosts, dataDirectory, url)
    // An untimed request first, so that the listing does not pay for the service's first answer.
    await service.ask('/plugin-store/plugins')
    // Reads the whole body but does not parse it, since parsing here would be this client's work.
    const time = await timed(() => service.send('/plugin-market').then((response) => response.arrayBuffer()))
    if (round > 0) ours.push(time) // the first round downloads the copy
    theirs.push(Number((await run(process.execPath, ['-e', parse, `${dataDirectory}.json`])).stdout))
  }
  const what = 'First listing of an index with 20,000 versions'
  return { what, ours: median(ours), reference: median(theirs), referenceName: 'JSON.parse', limit: 3 }
}

/**
 * The number alone settles the id and version: 4321 gives `maker-321/kit` at `1.2.0`. The numbers
 * 0 to 19,999 thus give 2,000 ids with versions `1.0.0` to `1.9.0`, without duplicates.
 */
function indexedVersion(number: number): IndexedVersion {
  const [id, version] = [`maker-${number % 2000}/kit`, `1.${Math.floor(number / 2000)}.0`]
  const sha256 = createHash('sha256').update(String(number)).digest('hex')
  const url = `https://market.test/large/releases/${sha256}.zip`
  return {
    repository: id,
    tag: `v${version}`,
    commit: sha256.slice(0, 40),
    version,
    publishedAt: new Date(1.7e12 + number * 1e6).toISOString(),
    release: {
      id,
      version,
      url,
      size: 9000,
      sha256,
      key: 'market',
      signature: randomBytes(64).toString('base64'),
    },
    plugin: {
      id,
      displayName: { en: `Kit ${number % 2000}`, 'zh-CN': `工具 ${number % 2000}` },
      description: { en: 'Draws rooms, corridors and whole levels.', 'zh-CN': '绘制房间、走廊和整个关卡。' },
      grants: ['native'],
      adds: { tools: 2, skills: 1 },
      categories: ['design'],
      api: '^2.0.0',
      icon: `assets/${sha256}.png`,
    },
  }
}

async function adding(hosts: Hosts, dataDirectory: string): Promise<Measurement[]> {
  // Half of each file is random, so that it packs as code and pictures do.
  const content = () => Buffer.concat([randomBytes(52_000), Buffer.from(randomBytes(26_000).toString('hex'))])
  const files = Object.fromEntries(
    Array.from({ length: 500 }, (_, number) => [`${number % 10}/${number}`, content()]),
  )
  const { release } = await hosts.publish({ files })
  const archive = join(hosts.out('main'), 'releases', basename(release.url))
  // Opens a new stream for each request, as every round downloads the archive again.
  hosts.answers.set(release.url, (response) => createReadStream(archive).pipe(response))
  await using service = await startService(hosts, dataDirectory)
  const source = { type: 'market', id: 'acme/kit', version: '1.0.0' } as const
  // Installing needs the digest that the inspection returns. One inspection serves all rounds,
  // because the release stays the same.
  const { digest } = await service.ask('/plugin-sources/inspect', { source })

  const [ours, theirs, waits]: [number[], number[], number[]] = [[], [], []]
  for (let round = 0; round < RUNS; round++) {
    let isAdding = true
    // Not awaited here, so that the loop below can send requests during the installation.
    // `finally` ends that loop after a failure too, and the error appears where `add` is awaited.
    const add = timed(() => service.ask('/plugin-sources/install', { source, digest })).finally(
      () => (isAdding = false),
    )
    // Sends one status request at a time, at least 10 ms apart. The pause is outside `timed`, so
    // it does not count as waiting.
    while (isAdding)
      waits.push((await Promise.all([timed(() => service.ask('/plugin-store/status')), delay(10)]))[0])
    ours.push(await add)
    // Without the removal the next round would find the package already installed.
    await service.send('/plugin-store/acme/kit/1.0.0', { method: 'DELETE' })
    // A new target for each round, as `unzip` would stop to ask about files that exist.
    const target = `${dataDirectory}-${round}`
    theirs.push(
      await timed(() => run('unzip', ['-q', archive, '-d', target]).then(() => run('sha256sum', [archive]))),
    )
  }
  return [
    {
      what: 'Adding a package of 50 MiB from the market, with its download',
      ours: median(ours),
      reference: median(theirs),
      referenceName: 'unzip and sha256sum',
      limit: 2,
    },
    { what: 'The longest that a request waits meanwhile', ours: Math.max(...waits), limit: 100 },
    await saving(service, `${dataDirectory}-developed`),
  ]
}

/**
 * Adds a development folder, then changes its main file and waits until the store gives the plugin
 * another revision. The revision is read from the first plugin in the list, so this relies on the
 * caller having removed its own package.
 */
async function saving(service: Service, path: string): Promise<Measurement> {
  await writePlugin(path, { native: 'export function activate() {}' })
  await add(service, { type: 'directory', path, development: true })
  const revision = async () => (await service.ask('/plugin-store/plugins'))[0].revision
  const times: number[] = []
  for (let round = 0; round < RUNS; round++) {
    await delay(700) // lets the previous refresh end
    const before = await revision()
    // The round's number in the comment makes the content differ each time. Asking again every 5
    // ms adds at most about that pause and one request to the result.
    const save = async () => {
      await writeFile(join(path, 'main.js'), `export function activate() {} // ${round}`)
      while ((await revision()) === before) await delay(5)
    }
    times.push(await timed(save))
  }
  return { what: 'A save in a development folder, until it is in force', ours: median(times), limit: 600 }
}

async function silentMarket(hosts: Hosts, dataDirectory: string): Promise<Measurement> {
  await hosts.publish({ manifest: { id: 'acme/small' } })
  // This service installs a plugin from the market and stops at the end of the block, so the
  // measured starts find an installed market plugin in the same directory.
  {
    await using service = await startService(hosts, dataDirectory)
    await add(service, { type: 'market', id: 'acme/small', version: '1.0.0' })
  }
  // The handler never ends the response, so a request to the market stays open without an answer
  // or an error.
  hosts.answers.set('*', () => {})
  const [silent, off]: [number[], number[]] = [[], []]
  for (let round = 0; round < 2 * RUNS; round++) {
    // The two cases take turns within a round, so a change in the machine's load reaches both.
    // Each service is stopped before the next starts, as they share a data directory.
    for (const [times, url] of [
      [silent, INDEX_URL],
      [off, ''],
    ] as const) {
      await using service = await startService(hosts, dataDirectory, url)
      times.push(service.startTime)
    }
  }
  // The fastest of ten starts is compared, because other load on the machine can only lengthen a
  // start.
  return {
    what: 'Start with a market that never answers',
    ours: Math.min(...silent),
    reference: Math.min(...off),
    referenceName: 'start with no market',
    limit: 1.1,
  }
}

/**
 * Inspects a source and installs it with the digest from that answer, which ties the installation
 * to what was inspected.
 */
async function add(service: Service, source: PluginSource) {
  const { digest } = await service.ask('/plugin-sources/inspect', { source })
  await service.ask('/plugin-sources/install', { source, digest })
}

/**
 * Starts a daemon on the given directory and returns its start time with a client for it. The
 * directory may already hold data from an earlier start. An empty `indexUrl` is how `silentMarket`
 * starts a service with no market.
 */
async function startService(hosts: Hosts, dataDirectory: string, indexUrl = INDEX_URL) {
  await mkdir(dataDirectory, { recursive: true })
  await hosts.trust(dataDirectory)
  const { environment } = await hosts.serviceOptions(dataDirectory)
  const isolated = isolatedEnvironment({ ...environment, BRIVALTO_PLUGIN_INDEX_URL: indexUrl })
  // The clock starts after the directory, the trust and the environment are ready, so `startTime`
  // covers the daemon alone.
  const started = performance.now()
  const options = { token: 'bench', allowedOrigins: [], echo: false, environment: isolated.environment }
  const daemon = await startDaemon({ daemonEntry: ENTRY, dataDirectory, ...options })
  const send = async (path: string, { method, body }: { method?: string; body?: object } = {}) => {
    const headers = { authorization: 'Bearer bench', ...(body && { 'content-type': 'application/json' }) }
    // Without a body `JSON.stringify` gives undefined, and `fetch` then sends none.
    const response = await fetch(daemon.runtime.url + path, { method, headers, body: JSON.stringify(body) })
    if (!response.ok) throw new Error(`${path}: ${await response.text()}`)
    return response
  }
  return {
    startTime: performance.now() - started,
    send,
    // A body makes the request a POST, and without one `fetch` falls back to GET.
    ask: async (path: string, body?: object) =>
      JSON.parse(await (await send(path, { method: body && 'POST', body })).text()),
    async [Symbol.asyncDispose]() {
      // The daemon has to stop before the environment it runs in is disposed.
      await daemon.stop()
      isolated[Symbol.dispose]()
    },
  }
}
