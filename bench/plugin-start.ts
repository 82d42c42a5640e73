/*
 * Times the start of the daemon over two data directories, one filled with plugins and one empty,
 * and counts the processes it has begun by then. The plugins are written straight into the store
 * before a daemon runs there. Both directories get an untimed start first and then take turns,
 * with a fresh daemon for each start. The children are read from `/proc`, so this needs Linux.
 */
import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { PluginIndex } from '../daemon/plugins/packages/plugin-index.ts'
import { PluginGrants } from '../daemon/plugins/runtime/store/grants.ts'
import { startDaemon } from '../desktop/service/start-daemon.ts'
import { skillText, writePlugin } from '../tests/plugins/plugin-folders.ts'
import { isolatedEnvironment } from '../tests/support/service-environment.ts'
import type { Bench } from './run.ts'

const ENTRY = fileURLToPath(new URL('../daemon/main.mjs', import.meta.url))
const PLUGINS = 200
const RUNS = 11

/** The service's start with many plugins installed and on in every project, against its start with none. */
const bench: Bench = async () => {
  const folder = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  try {
    const [many, none] = [join(folder, 'many'), join(folder, 'none')]
    await Promise.all([installPlugins(join(many, 'plugin-store')), mkdir(none)])
    await start(many) // builds and compiles
    await start(none)
    const runs = []
    // Alternating, so that a change of the machine's load reaches both.
    for (let run = 0; run < RUNS; run++) runs.push({ many: await start(many), none: await start(none) })
    // Other load on the machine lengthens a start, so the shortest is the nearest to its real
    // cost.
    const fastest = (times: number[]) => Math.min(...times)
    return [
      {
        what: `Start with ${PLUGINS} plugins, until they are loaded`,
        ours: fastest(runs.map((run) => run.many.time)),
        reference: fastest(runs.map((run) => run.none.time)),
        referenceName: 'start with none',
        limit: 1.15,
      },
      {
        what: 'Processes that this start begins',
        ours: Math.max(...runs.map((run) => run.many.children)),
        limit: 0,
        unit: 'count',
      },
    ]
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}
export default bench

async function installPlugins(store: string) {
  const index = new PluginIndex(join(store, 'index.json'))
  const grants = new PluginGrants(join(store, 'grants.json'))
  const tools = ['make', 'check', 'export'].map((name) => ({
    name,
    description: 'A tool.',
    input: './input.json',
  }))
  for (let number = 0; number < PLUGINS; number++) {
    const id = `acme/kit-${number}`
    // The slash in the id makes a folder of its own, as in `packages/acme/kit-7/1.0.0`.
    const root = await writePlugin(join(store, 'packages', id, '1.0.0'), {
      native: 'export function activate() {}',
      manifest: { id, contributes: { tools, skills: './skills', hooks: ['turn.completed'] } },
      files: {
        'input.json': { type: 'object', properties: { size: { type: 'integer', description: 'In tiles.' } } },
        [`skills/skill-${number}/SKILL.md`]: skillText(`skill-${number}`),
      },
    })
    // A plugin left out would make the start cheaper unnoticed.
    if (!(await index.add(root)).ok) throw new Error(`${id} is not a valid plugin`)
    await grants.consent(id, ['native'])
    await grants.setEveryProject(id, true)
  }
}

/**
 * Gives the time until the route answers and the number of processes the service has then. The
 * `finally` block stops the daemon before `isolated` is disposed of at the end of the function.
 */
async function start(dataDirectory: string) {
  using isolated = isolatedEnvironment()
  const started = performance.now()
  const daemon = await startDaemon({
    daemonEntry: ENTRY,
    dataDirectory,
    token: 'bench',
    allowedOrigins: [],
    echo: false,
    environment: isolated.environment,
  })
  try {
    // This route waits for the plugins, which load in the background.
    await fetch(`${daemon.runtime.url}/plugin-themes`, { headers: { authorization: 'Bearer bench' } })
    const time = performance.now() - started
    // Takes the first child of this process for the service, so no older child may still run when
    // a start is measured.
    const [service] = await childrenOf(process.pid)
    return { time, children: (await childrenOf(service!)).length }
  } finally {
    await daemon.stop()
  }
}

/**
 * The kernel puts a space after each id, so a list of two splits into three pieces and the empty
 * one is dropped. An empty file gives an empty list.
 */
async function childrenOf(pid: number | string) {
  return (await readFile(`/proc/${pid}/task/${pid}/children`, 'utf8')).split(' ').filter(Boolean)
}
