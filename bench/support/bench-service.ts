/*
 * Starts the service in a temporary folder and returns its address, a way to send requests, and
 * its disposal. What has to be undone is collected on a stack, which passes to the caller once
 * everything has started.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { startDaemon } from '../../desktop/service/start-daemon.ts'
import { isolatedEnvironment } from '../../tests/support/service-environment.ts'

/** The real service on a data folder of its own. Close it with `await using`. */
export async function startBenchService(variables?: NodeJS.ProcessEnv) {
  // If a later step throws, this undoes what was already set up.
  await using stack = new AsyncDisposableStack()
  const dataDirectory = await mkdtemp(join(tmpdir(), 'brivalto-bench-'))
  stack.defer(() => rm(dataDirectory, { recursive: true, force: true }))
  const daemon = await startDaemon({
    daemonEntry: fileURLToPath(new URL('../../daemon/main.mjs', import.meta.url)),
    token: 'bench',
    allowedOrigins: [],
    environment: stack.use(isolatedEnvironment(variables)).environment,
    dataDirectory,
    echo: false,
  })
  stack.defer(() => daemon.stop())
  // The method only applies with a body; without one the request is a GET.
  const send = async (path: string, body?: object, method = 'POST') => {
    const headers = { authorization: 'Bearer bench', 'content-type': 'application/json' }
    const response = await fetch(daemon.runtime.url + path, {
      headers,
      ...(body && { method, body: JSON.stringify(body) }),
    })
    if (!response.ok) throw new Error(`${path}: ${await response.text()}`)
    return response
  }
  // Moving empties "stack", so leaving the function undoes nothing. The caller's disposal runs in
  // reverse: daemon, environment, folder.
  const owned = stack.move()
  return { ...daemon.runtime, dataDirectory, send, [Symbol.asyncDispose]: () => owned.disposeAsync() }
}
