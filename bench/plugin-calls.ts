/*
 * Times a native plugin command through the service, once as the first call in a new project and
 * then repeatedly in one project. A bare Node child that echoes messages gives the cost of
 * starting a process and of one message round trip. Listing the commands gives the cost of the
 * route, which is subtracted from both results.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempDisposable, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { writePlugin } from '../tests/plugins/plugin-folders.ts'
import type { Bench } from './run.ts'
import { startBenchService } from './support/bench-service.ts'
import { median, timed } from './support/timing.ts'

const STARTS = 11
const CALLS = 300
/**
 * The command returns a constant, so the time is that of the path to it and back.
 */
const ECHO = {
  manifest: {
    contributes: { commands: [{ id: 'echo', title: 'Echo', run: { native: 'echo', changesFiles: false } }] },
  },
  native: `export const activate = (context) => context.registerCommand('echo', () => 'echo')`,
}

/** A plugin's command through the real service, beside an empty Node child with a channel. */
const bench: Bench = async () => {
  await using folder = await mkdtempDisposable(join(tmpdir(), 'brivalto-bench-'))
  const emptyChild = join(folder.path, 'child.mjs')
  await writeFile(
    emptyChild,
    `process.on('message', (message) => process.send(message)); process.send('ready')`,
  )
  await writePlugin(join(folder.path, 'plugins/kit'), ECHO)
  await using service = await startBenchService({
    BRIVALTO_BUNDLED_PLUGINS_DIR: join(folder.path, 'plugins'),
  })
  const ask = async (path: string, body?: object, method?: string) =>
    (await service.send(path, body, method)).text()
  await ask('/plugin-store/acme/kit/every-project', { on: true }, 'PUT')

  // Every project has a host of its own, so each gives a first call.
  const [first, starts]: [number[], number[]] = [[], []]
  let commands = ''
  // Reads `commands` at the time of the call, so it goes to the project created last.
  const call = () => ask(commands, { command: 'acme/kit:echo' })
  for (let run = 0; run < STARTS; run++) {
    const { id } = JSON.parse(await ask('/projects', { name: `Game ${run}` }))
    commands = `/projects/${id}/plugin-commands`
    // Listing first keeps the work of finding a new project's plugins out of the first call's
    // time.
    await ask(commands)
    first.push(await timed(call))
    const startedAt = performance.now()
    // Without the empty `execArgv` the child would inherit this process's Node flags, which could
    // change its start. Its first message, `ready`, ends the measured time.
    const child = fork(emptyChild, { execArgv: [] })
    await once(child, 'message')
    starts.push(performance.now() - startedAt)
    // The open channel is what keeps the child alive, so disconnecting lets it exit before the
    // next run.
    child.disconnect()
    await once(child, 'exit')
  }

  const child = fork(emptyChild, { execArgv: [] })
  await once(child, 'message')
  const [later, echoes, requests]: [number[], number[], number[]] = [[], [], []]
  for (let run = 0; run < CALLS; run++) {
    // The three kinds alternate within a run, so a slow spell of the machine touches them alike.
    later.push(await timed(call))
    requests.push(await timed(() => ask(commands)))
    // `once` starts listening in the same synchronous step as the send, so the echo cannot arrive
    // unheard.
    echoes.push(await timed(() => (child.send('echo'), once(child, 'message'))))
  }
  child.disconnect()

  // Listing the commands does all that the route does besides the call: HTTP, and finding the project's plugins.
  const request = median(requests)
  // With medians of 3 ms for a call, 1.8 ms for a listing and 0.2 ms for an echo, the later call
  // is reported as 1 ms.
  return [
    {
      what: "A plugin's first call, which starts its host",
      ours: median(first) - request,
      reference: median(starts),
      referenceName: 'start of an empty Node child',
      limit: 2,
    },
    {
      what: "A later call, beyond that child's echo and the route's own work",
      ours: median(later) - request - median(echoes),
      limit: 2,
    },
  ]
}
export default bench
