import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, onTestFailed, onTestFinished } from 'vitest'
import {
  routeAddress,
  type AnyRouteInput,
  type Route,
  type RouteAnswer,
  type RouteArguments,
} from '#shared/api.ts'
import { startDaemon, type ServiceLog, type StartDaemonOptions } from '../../desktop/service/start-daemon.ts'
import { isolatedEnvironment } from './service-environment.ts'
import { temporaryFolder } from './temporary-folder.ts'

export const DAEMON_ENTRY = fileURLToPath(new URL('../../daemon/main.mjs', import.meta.url))

export interface TestService {
  url: string
  token: string
  dataDirectory: string
  /** A request with the service's token; a body that isn't text or bytes is sent as JSON. */
  request(
    path: string,
    options?: { method?: string; body?: unknown; headers?: Record<string, string>; signal?: AbortSignal },
  ): Promise<Response>
  /** The answer to a request that must succeed. */
  ask: <Answer>(path: string, body?: unknown, method?: string) => Promise<Answer>
  /** Like `ask`, for a route as it is declared. */
  call: <R extends Route>(route: R, ...input: RouteArguments<R>) => Promise<RouteAnswer<R>>
  stop(): Promise<void>
}

interface ServiceProcess extends TestService {
  /** Ends the process at once, as a crash would. */
  kill(): Promise<void>
}

/** The real service in a process of its own on a free port. It ends with the test; `environment` adds variables. */
export async function startTestService(options: Partial<StartDaemonOptions> = {}): Promise<ServiceProcess> {
  const dataDirectory = options.dataDirectory ?? (await temporaryFolder())
  const { log = logShownOnFailure() } = options
  let pid = NaN
  const line = (text: string) => {
    pid = Number(/starting \(pid (\d+)/.exec(text)?.[1] ?? pid)
    log.line(text)
  }
  const settings: StartDaemonOptions = {
    daemonEntry: DAEMON_ENTRY,
    // Its own, so that a service on a port that this one failed to get never passes for it.
    token: randomUUID(),
    allowedOrigins: [],
    healthTimeoutMs: 30_000,
    echo: false,
    // Installing the preinstalled Skills takes a while, and few tests need them.
    preinstalledPluginsDirectory: join(dataDirectory, 'none'),
    ...options,
    log: { line, stream: () => log.stream() },
    environment: testEnvironment(options.environment),
    dataDirectory,
  }
  const daemon = await startDaemon(settings)
    .then(async (started) => {
      const { url, token } = started.runtime
      const answer = await fetch(`${url}/health`, { headers: { authorization: `Bearer ${token}` } })
      if ((await answer.text()) === '{"status":"ok"}') return started
      await started.stop()
      throw new Error('EADDRINUSE') // a server that answers whatever it is asked
    })
    .catch((error: Error) => {
      // Beside many other tests, one of them may take the free port before the service listens on it.
      if (error.message.includes('EADDRINUSE')) return startDaemon(settings)
      throw error
    })
  onTestFinished(() => daemon.stop())
  const kill = () => {
    process.kill(pid, 'SIGKILL')
    return daemon.stop()
  }
  return { ...serviceClient(daemon.runtime), dataDirectory, stop: () => daemon.stop(), kill }
}

/** The requests of a `TestService`, for a service that listens at this address. */
export function serviceClient({ url, token }: { url: string; token: string }) {
  const request: TestService['request'] = (path, { method, body, headers, signal } = {}) => {
    const isRaw = body === undefined || typeof body === 'string' || body instanceof Uint8Array
    return fetch(url + path, {
      signal,
      method: method ?? (body === undefined ? 'GET' : 'POST'),
      headers: {
        authorization: `Bearer ${token}`,
        ...(!isRaw && { 'content-type': 'application/json' }),
        ...headers,
      },
      ...(body !== undefined && {
        body: isRaw ? (body as string | Uint8Array<ArrayBuffer>) : JSON.stringify(body),
      }),
    })
  }
  const ask = async <Answer>(path: string, body?: unknown, method?: string) => {
    const response = await request(path, { body, method })
    const text = await response.text()
    expect(response.status, `${path}: ${text}`).toBeLessThan(300)
    return (text ? JSON.parse(text) : undefined) as Answer
  }
  const call: TestService['call'] = (route, ...[given]) => {
    const input = (given ?? {}) as AnyRouteInput
    const { method, path } = routeAddress(route, input)
    return ask(path, input.body, method)
  }
  return { url, token, request, ask, call }
}

/** The `env` of a service that a test spawns itself: `isolatedEnvironment`, removed with the test. */
export function testEnvironment(variables?: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const isolated = isolatedEnvironment(variables)
  onTestFinished(() => isolated[Symbol.dispose]())
  return isolated.environment
}

/** Collects what a service prints, and prints it only when the test fails. */
export function logShownOnFailure(): ServiceLog {
  const chunks: Uint8Array[] = []
  const write = (chunk: Uint8Array) => void chunks.push(chunk)
  onTestFailed(({ task }) => {
    console.error(`Service log of "${task.name}":\n${Buffer.concat(chunks).toString()}`)
  })
  return { line: (text) => write(Buffer.from(`${text}\n`)), stream: () => ({ write, flush() {} }) }
}
